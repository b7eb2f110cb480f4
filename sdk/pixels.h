// The pixel formats of both stand-ins, and how pictures are converted between them. The code is plain rather
// than fast. It shares nothing with the library, so that tests which compare the two find faults in either.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

namespace standin {

enum class Packing {
    None,   // a byte for each channel, or two
    Stream, // bit after bit, the lowest first
    Groups, // a byte for the upper bits of each pixel, then one that their lower bits share
    Word,   // three channels in 32 bits
};

struct PixelFormat {
    std::string_view name;
    uint32_t code;
    std::string_view order; // of the channels; of a mosaic its first two rows
    int channels, bits;
    Packing packing = Packing::None;

    bool IsMosaic() const { return channels == 1 && order.size() == 4; }
    int Largest() const { return (1 << bits) - 1; }
    size_t GroupSize() const { return 8 / (bits - 8); }
    size_t BytesOf(size_t pixels) const
    {
        if (packing == Packing::Stream) return (pixels * bits + 7) / 8;
        if (packing == Packing::Groups) return (pixels + GroupSize() - 1) / GroupSize() * (GroupSize() + 1);
        return pixels * (packing == Packing::Word ? 4 : channels * (bits > 8 ? 2 : 1));
    }
};

// clang-format off
inline constexpr PixelFormat pixelFormats[] = {
    {"Mono8",            0x01080001, "Y",    1,  8},
    {"Mono10",           0x01100003, "Y",    1, 10},
    {"Mono12",           0x01100005, "Y",    1, 12},
    {"Mono10g40ORVO",    0x4000000F, "Y",    1, 10, Packing::Groups},
    {"Mono12g24ORVO",    0x4000001F, "Y",    1, 12, Packing::Groups},
    {"BayerRG8",         0x01080009, "RGGB", 1,  8},
    {"BayerGR8",         0x01080008, "GRBG", 1,  8},
    {"BayerGB8",         0x0108000A, "GBRG", 1,  8},
    {"BayerBG8",         0x0108000B, "BGGR", 1,  8},
    {"BayerRG10",        0x0110000D, "RGGB", 1, 10},
    {"BayerGR10",        0x0110000C, "GRBG", 1, 10},
    {"BayerGB10",        0x0110000E, "GBRG", 1, 10},
    {"BayerBG10",        0x0110000F, "BGGR", 1, 10},
    {"BayerRG12",        0x01100011, "RGGB", 1, 12},
    {"BayerGR12",        0x01100010, "GRBG", 1, 12},
    {"BayerGB12",        0x01100012, "GBRG", 1, 12},
    {"BayerBG12",        0x01100013, "BGGR", 1, 12},
    {"BayerRG10p",       0x010A0058, "RGGB", 1, 10, Packing::Stream},
    {"BayerGR10p",       0x010A0056, "GRBG", 1, 10, Packing::Stream},
    {"BayerGB10p",       0x010A0054, "GBRG", 1, 10, Packing::Stream},
    {"BayerBG10p",       0x010A0052, "BGGR", 1, 10, Packing::Stream},
    {"BayerRG12p",       0x010C0059, "RGGB", 1, 12, Packing::Stream},
    {"BayerGR12p",       0x010C0057, "GRBG", 1, 12, Packing::Stream},
    {"BayerGB12p",       0x010C0055, "GBRG", 1, 12, Packing::Stream},
    {"BayerBG12p",       0x010C0053, "BGGR", 1, 12, Packing::Stream},
    {"BayerRG10g40ORVO", 0x40000001, "RGGB", 1, 10, Packing::Groups},
    {"BayerGR10g40ORVO", 0x40000003, "GRBG", 1, 10, Packing::Groups},
    {"BayerGB10g40ORVO", 0x40000002, "GBRG", 1, 10, Packing::Groups},
    {"BayerBG10g40ORVO", 0x40000004, "BGGR", 1, 10, Packing::Groups},
    {"BayerRG12g24ORVO", 0x40000011, "RGGB", 1, 12, Packing::Groups},
    {"BayerGR12g24ORVO", 0x40000013, "GRBG", 1, 12, Packing::Groups},
    {"BayerGB12g24ORVO", 0x40000012, "GBRG", 1, 12, Packing::Groups},
    {"BayerBG12g24ORVO", 0x40000014, "BGGR", 1, 12, Packing::Groups},
    {"RGB8",             0x02180014, "RGB",  3,  8},
    {"BGR8",             0x02180015, "BGR",  3,  8},
    {"RGB10",            0x02300018, "RGB",  3, 10},
    {"BGR10",            0x02300019, "BGR",  3, 10},
    {"RGB12",            0x0230001A, "RGB",  3, 12},
    {"BGR12",            0x0230001B, "BGR",  3, 12},
    {"RGBa8",            0x02200016, "RGBA", 4,  8},
    {"BGRa8",            0x02200017, "BGRA", 4,  8},
    {"RGBa10",           0x0240005F, "RGBA", 4, 10},
    {"BGRa10",           0x0240004C, "BGRA", 4, 10},
    {"RGBa12",           0x02400061, "RGBA", 4, 12},
    {"BGRa12",           0x0240004E, "BGRA", 4, 12},
    {"RGB10p32",         0x0220001D, "RGB",  3, 10, Packing::Word},
    {"BGR10p32",         0x0220001E, "BGR",  3, 10, Packing::Word},
};
// clang-format on

// By a name or a code; null: there is none.
template <class Key> const PixelFormat *FindFormat(const Key &key, auto column)
{
    const PixelFormat *found = std::ranges::find(pixelFormats, key, column);
    return found == std::end(pixelFormats) ? nullptr : found;
}

// A neighbour's column or row. Beyond an edge the opposite one stands in.
inline int Beside(int own, int way, int size)
{
    return own + way >= 0 && own + way < size ? own + way : std::clamp(own - way, 0, size - 1);
}

// Pixels that somebody else owns, without gaps between their lines.
struct Raster {
    using Pixel = std::array<int, 4>; // its channels
    using Color = std::array<int, 3>; // red, green, blue

    const PixelFormat *format;
    uint8_t *data;
    int width, height;

    size_t Bytes() const { return format->BytesOf(size_t(width) * height); }
    void ForEach(const auto &visit) const
    {
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) visit(x, y);
    }

    Pixel Read(int x, int y) const
    {
        Pixel pixel{};
        ForParts(x, y, [&](int channel, int lowest, size_t place, int count) {
            pixel[channel] |= (Around(place, count) >> place % 8 & ((1 << count) - 1)) << lowest;
        });
        return pixel;
    }
    void Write(int x, int y, const Pixel &pixel) const
    {
        ForParts(x, y, [&](int channel, int lowest, size_t place, int count) {
            const int mask = ((1 << count) - 1) << place % 8;
            const int both = (Around(place, count) & ~mask) | (pixel[channel] >> lowest << place % 8 & mask);
            data[place / 8] = uint8_t(both);
            if (mask > 0xFF) data[place / 8 + 1] = uint8_t(both >> 8);
        });
    }

    // What a pixel of a mosaic lacks is the mean of the neighbours that have it.
    Color ColorAt(int x, int y) const
    {
        const Pixel own = Read(x, y);
        if (format->channels > 1)
            return format->order[0] == 'R' ? Color{own[0], own[1], own[2]} : Color{own[2], own[1], own[0]};
        if (!format->IsMosaic()) return {own[0], own[0], own[0]};
        const int left = Beside(x, -1, width), right = Beside(x, 1, width);
        const int above = Beside(y, -1, height), below = Beside(y, 1, height);
        const auto both = [&](int row) { return Read(left, row)[0] + Read(right, row)[0]; };
        const int across = both(y), down = Read(x, above)[0] + Read(x, below)[0];
        if (FilterAt(x, y) == 'G')
            return FilterAt(x + 1, y) == 'R' ? Color{across / 2, own[0], down / 2}
                                             : Color{down / 2, own[0], across / 2};
        const int green = (across + down) / 4, corners = (both(above) + both(below)) / 4;
        return FilterAt(x, y) == 'R' ? Color{own[0], green, corners} : Color{corners, green, own[0]};
    }
    void SetColor(int x, int y, const Color &color) const
    {
        const auto [red, green, blue] = color;
        if (format->IsMosaic()) return Write(x, y, {color[std::string_view("RGB").find(FilterAt(x, y))]});
        if (format->channels == 1) return Write(x, y, {(77 * red + 150 * green + 29 * blue) / 256});
        const int opaque = format->Largest();
        Write(x, y,
              format->order[0] == 'R' ? Pixel{red, green, blue, opaque} : Pixel{blue, green, red, opaque});
    }

    // Into one of the same size.
    [[gnu::flatten]] void ConvertTo(const Raster &target) const
    {
        const bool sameFilters = format->channels == 1 && format->order == target.format->order;
        const auto rescaled = [&](int value) { return value << target.format->bits >> format->bits; };
        std::fill_n(target.data, target.Bytes(), 0);
        ForEach([&](int x, int y) {
            if (sameFilters) return target.Write(x, y, {rescaled(Read(x, y)[0])});
            const auto [red, green, blue] = ColorAt(x, y);
            target.SetColor(x, y, {rescaled(red), rescaled(green), rescaled(blue)});
        });
    }

private:
    char FilterAt(int x, int y) const { return format->order[(y & 1) * 2 + (x & 1)]; }
    int Around(size_t place, int count) const // the one or two bytes that hold these bits
    {
        return data[place / 8] | (place % 8 + count > 8 ? data[place / 8 + 1] << 8 : 0);
    }

    // Calls part(channel, its lowest bit, that bit's place in the memory, number of bits) for all of a pixel.
    void ForParts(int x, int y, const auto &part) const
    {
        const size_t n = size_t(y) * width + x;
        const int bits = format->bits, channels = format->channels;
        if (bits == 8) { // as below, but in a form that the compiler turns into plain bytes
            for (int channel = 0; channel < 4; channel++)
                if (channel == 0 || channel < channels) part(channel, 0, 8 * (n * channels + channel), 8);
            return;
        }
        if (format->packing == Packing::Groups) {
            const size_t size = format->GroupSize(), group = n / size * (size + 1);
            part(0, bits - 8, 8 * (group + n % size), 8);
            return part(0, 0, 8 * (group + size) + n % size * (bits - 8), bits - 8);
        }
        const int room = format->packing == Packing::None && bits > 8 ? 16 : bits;
        const size_t first = n * (format->packing == Packing::Word ? 32 : room * channels);
        for (int channel = 0; channel < channels; channel++) part(channel, 0, first + channel * room, bits);
    }
};

} // namespace standin
