// What watching costs: 5 megapixels at 30 frames a second over the loopback interface, as processor time of
// the receiving thread, compared with that of receiving the same packets and throwing them away.
#include "devicedriver/multicast/assembler.h"
#include "devicedriver/multicast/listener.h"
#include "devicedriver/simulation/stream.h"
#include <benchmark/benchmark.h>
#include <unistd.h>

namespace {

using namespace multicast;

// Send plays a camera that streams to a multicast group, while the other side listens on the same
// group and address. Receive runs on the benchmark's thread with the sender on another, so that
// thread's processor clock leaves the sending out. It is called with and without an assembler, and
// the costs of the turns add up in two sums. In the idle case it is the benchmark's thread that
// sends, and its time is taken off that of the process.
constexpr Format format{2448, 2048, 2448, 1 << 8};
constexpr std::chrono::microseconds frameTime(33'333);
// The low 16 bits of the process number fill the two middle bytes of both addresses, so that two
// runs at once don't hear each other. Process 4660, for example, puts 18 and 52 there.
const uint32_t processBits = (static_cast<uint32_t>(::getpid()) & 0xFFFF) << 8;
const VxMulticastCamera key{oslib::Address(127, 0, 0, 9) | processBits,
                            oslib::Address(239, 0, 0, 9) | processBits, 1, VX_DAMAGED_DROP};

void Send(int frames)
{
    simulation::Stream stream;
    stream.describe = [] {
        VxDeviceInfo camera{};
        camera.ip.address = key.address;
        return camera;
    };
    stream.group = key.group;
    stream.on = true;
    stream.Begin();
    const std::vector<uint8_t> image(format.Bytes(), 100);
    FrameInformation frame{0, 0, 0, {}, format.width, format.lines, format.pitch, format.pixelTypeBit, 0, {}};
    // Waits for absolute times, so the time that sending takes doesn't add to the interval and the
    // pace stays at 30 a second.
    for (auto next = oslib::Clock::now(); frames--; std::this_thread::sleep_until(next += frameTime)) {
        frame.counter++;
        stream.Send(image, frame, frameTime);
    }
}

// As many slots as capture has, one after the other.
struct Slots : FrameSink {
    // The slot changes only with a delivery, so a frame that is dropped leaves its room to the
    // next one.
    std::span<uint8_t> Room() override { return slots[delivered % slots.size()]; }
    void Deliver(const FrameInformation &, Time) override { delivered++; }
    void OnLost() override {}
    void OnOtherFormat() override {}
    std::vector<std::vector<uint8_t>> slots{10, std::vector<uint8_t>(format.Bytes())};
    size_t delivered = 0;
};

double Milliseconds(clockid_t clock)
{
    timespec time;
    ::clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

struct Cost {
    double milliseconds = 0, packets = 0, calls = 0;
};

void Receive(int frames, Assembler *assembler, Cost &cost)
{
    oslib::UdpSocket socket;
    // Listening begins before the sender exists, so the first packets aren't missed.
    socket.Listen(key.group, streamPort, key.address);
    oslib::Inbox inbox;
    std::atomic<bool> sent = false;
    // Declared after all that it uses, so it is joined before the socket and the flag go.
    const std::jthread sender([&] {
        Send(frames);
        // Set before the wake-up, so that a receiver that returns with nothing sees that the
        // sending is over.
        sent = true;
        socket.Wake();
    });
    // The start is subtracted and the end added: from 5 to 17 ms adds 12 to the sum of earlier
    // turns.
    cost.milliseconds -= Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    for (bool more = true; more; cost.calls++) {
        const auto packets = socket.Receive(inbox, true);
        for (const oslib::Datagram &packet : packets)
            if (assembler) assembler->Take(packet.bytes);
        cost.packets += static_cast<double>(packets.size());
        // After the last frame the loop goes on until a call brings no packets, so those still
        // waiting are counted too.
        more = !sent || !packets.empty();
    }
    cost.milliseconds += Milliseconds(CLOCK_THREAD_CPUTIME_ID);
}

// Ten seconds of each, in turns.
void Watching(benchmark::State &state)
{
    constexpr int turns = 10, frames = 30;
    Slots slots;
    Cost bare, whole;
    for (auto _ : state)
        for (int turn = 0; turn < turns; turn++) {
            // A new assembler for each turn, as each call of Send starts its frame counter afresh.
            Assembler assembler(slots, key.mode, format);
            Receive(frames, nullptr, bare);
            Receive(frames, &assembler, whole);
        }
    state.counters["ms_a_frame"] = whole.milliseconds / (turns * frames);
    state.counters["to_bare"] = whole.milliseconds / bare.milliseconds;
    state.counters["packets_a_call"] = whole.packets / whole.calls;
    // Only the runs with an assembler deliver, so 300 frames are expected.
    state.counters["lost"] = turns * frames - static_cast<double>(slots.delivered);
}
BENCHMARK(Watching)->Iterations(1)->Unit(benchmark::kSecond);

// A camera that is open, but from which nobody captures: all of the process but the sender.
void WatchingIdly(benchmark::State &state)
{
    const auto camera = std::make_shared<Camera>(key, 1);
    camera->SetOpen(true);
    oslib::CEvent changed;
    const Listener listener([&] { return Cameras{{key.address, camera}}; }, changed);
    const auto others = [] {
        return Milliseconds(CLOCK_PROCESS_CPUTIME_ID) - Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    };
    const double before = others();
    const oslib::CCounter time;
    for (auto _ : state) Send(60);
    // Without this check, a listener that received nothing would look wonderfully cheap.
    if (!camera->GetReceived()) return state.SkipWithError("the camera wasn't heard");
    // 20 ms of processor time in 2000 ms is 1 percent.
    state.counters["percent"] = 100 * (others() - before) / static_cast<double>(time.ElapsedMs());
}
BENCHMARK(WatchingIdly)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
