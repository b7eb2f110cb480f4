// Records as bytes: to send, store or fill them as they lie in memory.
#pragma once
#include <cstddef>
#include <ranges>
#include <span>
#include <type_traits>

// Views are no records: their bytes are elsewhere.
template <class Type>
concept Record = std::is_trivially_copyable_v<Type> && !std::ranges::borrowed_range<Type>;

std::span<std::byte> BytesOf(Record auto &record) { return std::as_writable_bytes(std::span(&record, 1)); }
std::span<const std::byte> BytesOf(const Record auto &record) { return std::as_bytes(std::span(&record, 1)); }
