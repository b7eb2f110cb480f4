// An application that passes anything to an open camera. Each record is just as long as it is said to be, so
// that the address sanitizer sees any step beyond it. --gtest_random_seed gives other calls, and many more.
#pragma once
#include "api/call.h"
#include <climits>
#include <deque>
#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <random>

// Makes up arguments for the calls of the library and feeds them to one open camera. Run gathers
// steps, shuffles them and runs them; a step draws its arguments only when it runs, so that it can
// build on what earlier steps left behind. Most steps go through Try, which compares the settings
// before and after a call. Records that a call accepted are kept in soundRecords, and a word of
// the latest in reported, and both flow back into later arguments. All choices come from one
// generator, so the order of draws decides what a run does. The camera must be open for as long as
// Run works.
class AnyArguments {
public:
    AnyArguments(uint32_t camera, const std::string &folder) : handle(camera), file(folder + "/any.ini") {}

    // Numbers are given as first and last of each run.
    struct Family {
        const char *name;
        int (*call)(uint32_t, uint32_t, void *, uint32_t);
        std::vector<std::pair<uint32_t, uint32_t>> numbers;
        // In bytes. Command tries them from the left and stops at the first that is accepted, so a
        // later size has its turn only where the earlier ones are refused.
        std::vector<uint32_t> sizes = {4};
    };
// Gives two arguments, the text and the function, which fill the first two members of a Family or
// the two parameters of with in Calls.
#define NAMED(function) #function, function
    std::vector<Family> families = {
        {NAMED(vx_DeviceFeature),
         {{1, 120}, {0x8000, 0x8008}},
         {4, 8, 12, 16, sizeof(VxExposureWindowLimits), 64 * sizeof(VxExposureWindow), 8192}},
        {NAMED(vx_AOI),
         {{1, 25}, {48, 51}, {80, 84}, {256, 256}, {512, 517}, {1024, 1031}, {2048, 2050}},
         {4, 8, 16, sizeof(VxAoiGrid), 8 * sizeof(VxStripe), sizeof(VxAlternatingArea)}},
        {NAMED(vx_Focus), {{0, VX_FOCUS_SET_CALLBACK - 1}, {0x8001, 0x8001}}, {4, 8, 16, 100}},
        {NAMED(vx_FaceDetection), {{0, 22}}, {4, sizeof(VxFaceList), sizeof(VxFaceList) + 100}},
        {NAMED(vx_Exposure), {{1, 23}}, {4, 8, 12, 24}},
        {NAMED(vx_Zoom), {{0, 6}}, {4, 8, 24}},
        {NAMED(vx_Sharpness), {{0, 6}}},
        {NAMED(vx_Saturation), {{0, 6}}},
        {NAMED(vx_ScenePreset), {{1, 4}}},
        {NAMED(vx_ImageStabilization), {{0, 3}}},
        {NAMED(vx_PixelClock), {{1, 6}}, {4, 12}},
        {NAMED(vx_Blacklevel), {{1, 8}}, {4, 12}},
        {NAMED(vx_ImageFormat), {{1, 8}}, {4, sizeof(VxImageFormat), sizeof(VxImageFormatList)}},
        {NAMED(vx_ColorTemperature), {{0, 13}}},
        {NAMED(vx_AutoParameter), {{1, 13}}},
        {NAMED(vx_Trigger), {{1, 16}}, {4, 12}},
        {NAMED(vx_IO), {{1, 36}}, {4, 8}},
        {NAMED(vx_HotPixel), {{0, 1}, {8, 8}, {VX_HOTPIXEL_GET_ADAPTIVE, VX_HOTPIXEL_FIND_CLUSTERS_AGAIN}}},
        {NAMED(vx_Sequencer), {{1, 6}, {10, 31}}, {4, 8, sizeof(VxSequencerPath)}},
        {NAMED(vx_CalibrateFPN), {{VX_FPN_HAS_TABLE, VX_FPN_CLEAR}}},
        {NAMED(vx_ParameterSet), {{1, 1}, {3, 3}, {5, 7}}},
        {NAMED(vx_Multicast), {{VX_MULTICAST_SET_GROUP, VX_MULTICAST_GET_SUPPORTED}}},
    };

    // In a pass, each command has its turn once and each other call a few times.
    void Run()
    {
        // The steps point into families, which therefore must not change while they exist; the
        // number is copied.
        std::vector<std::function<void()>> steps;
        for (int i = 0; i < 3; i++) std::ranges::move(Calls(), std::back_inserter(steps));
        for (const Family &family : families)
            for (const auto &[first, last] : family.numbers)
                for (uint32_t number = first; number <= last; number++)
                    steps.push_back([this, &family, number] { Command(family, number); });
        // Without a seed there is one pass, with the same calls each time.
        for (int pass = 0; pass < (seed ? 12 : 1); pass++) {
            std::ranges::shuffle(steps, random);
            for (const auto &step : steps) step();
            vx_StopLiveVideo(handle, VX_DONT_WAIT);
            // Whatever the pass has set, the camera must take its own settings once more. A value
            // that slipped in but can't be applied shows here.
            EXPECT_EQ(CodeOf([&] {
                          CameraApiLock camera(handle);
                          camera->Apply(camera->GetSettings());
                      }),
                      error::none);
            // Resets after passes 0, 3, 6 and 9 only, so that the passes between build on the
            // settings that others left.
            if (pass % 3 != 0) continue;
            EXPECT_EQ(vx_ResetToDefault(handle), 0);
        }
    }

private:
    using Record = std::vector<uint32_t>;

    // Run asks for this list three times, so each entry has three turns in a pass, with new
    // arguments in each.
    std::vector<std::function<void()>> Calls()
    {
        // The type of the function is kept in the parameter, since WithAny reads from it which
        // arguments to make.
        const auto with = [this](const char *name, auto function) -> std::function<void()> {
            return [=, this] { WithAny(name, function); };
        };
        return {with(NAMED(vx_SetSensorScaler)),
                with(NAMED(vx_GetSensorScalerInfo)),
                with(NAMED(vx_SetBinning)),
                with(NAMED(vx_SetSubSampling)),
                with(NAMED(vx_SetRopEffect)),
                with(NAMED(vx_SetImageAOI)),
                with(NAMED(vx_SetImagePos)),
                with(NAMED(vx_SetAOI)),
                with(NAMED(vx_SetExposureTime)),
                with(NAMED(vx_SetFrameRate)),
                with(NAMED(vx_SetPixelClock)),
                with(NAMED(vx_GetFrameTimeRange)),
                with(NAMED(vx_SetHardwareGain)),
                with(NAMED(vx_SetHWGainFactor)),
                with(NAMED(vx_SetGainBoost)),
                with(NAMED(vx_SetBlCompensation)),
                with(NAMED(vx_SetColorMode)),
                with(NAMED(vx_SetColorConverter)),
                with(NAMED(vx_SetHardwareGamma)),
                with(NAMED(vx_SetGamma)),
                with(NAMED(vx_SetSaturation)),
                with(NAMED(vx_SetWhiteBalance)),
                with(NAMED(vx_SetWhiteBalanceMultipliers)),
                with(NAMED(vx_SetExternalTrigger)),
                with(NAMED(vx_SetTriggerDelay)),
                with(NAMED(vx_ForceTrigger)),
                with(NAMED(vx_SetGlobalShutter)),
                with(NAMED(vx_SetFlashDelay)),
                with(NAMED(vx_GetGlobalFlashDelays)),
                with(NAMED(vx_SetSensorTestImage)),
                with(NAMED(vx_GetTestImageValueRange)),
                with(NAMED(vx_EnableHdr)),
                with(NAMED(vx_GetAutoInfo)),
                with(NAMED(vx_WriteTimingRegister)),
                with(NAMED(vx_SetExtendedRegister)),
                with(NAMED(vx_GetExtendedRegister)),
                with(NAMED(vx_GetRevisionInfo)),
                with(NAMED(vx_CameraStatus)),
                [this] {
                    for (int i = 0; i < 8; i++) Automatics();
                },
                [this] { Knees(); },
                [this] { Area(); },
                [this] {
                    // Saves and loads in one turn out of three.
                    if (!Below(3)) LoadSpoiledFile();
                },
                [this] { Capture(); }};
    }
#undef NAMED

    // Gives 0 to limit - 1. A limit of 0 would divide by zero, so callers first see to it that a
    // record has words.
    uint32_t Below(size_t limit) { return static_cast<uint32_t>(random() % limit); }
    // All candidates are worked out before one is picked, so a call uses up the same draws
    // whichever is taken.
    template <class Value> Value OneOf(std::initializer_list<Value> some)
    {
        return some.begin()[Below(some.size())];
    }
    uint32_t Word()
    {
        // Bounds where a sum, a product or a change of sign goes wrong: as int, ~0U is -1 and 1U
        // << 31 is the least value.
        const uint32_t extreme =
            OneOf<uint32_t>({~0U, ~1U, INT_MAX, INT_MAX - 3, 1U << 31, 1U << 30, 0xFFFF});
        // Eleven candidates, of which extreme fills two. The word from the last accepted answer
        // may be a count or a limit that fits this camera, which chance would hardly hit.
        return OneOf({0U, 1U, Below(5), Below(13), Below(130), 8 * Below(200), 1U << Below(17),
                      0x8000 + Below(16), extreme, extreme, reported});
    }
    double Real()
    {
        // Besides what isn't finite, 3e9 is too large for a signed 32-bit number and 1e19 for a
        // signed 64-bit one, and 5e-324 is the least positive double.
        const double extreme =
            OneOf<double>({NAN, INFINITY, -INFINITY, 1e308, -1e308, 5e-324, 3e9, 1e19, -1});
        return OneOf<double>(
            {0, 1, Below(400) / 100.0, Below(1000) / 10.0, double(Word()), extreme, extreme});
    }
    // Changes one word, or the pair of words that a double takes up. For at = 5 the double covers
    // words 4 and 5, as doubles in a record start at even words. Where the pair would pass the
    // end, as in a record of one word, a plain word is written instead. The index must lie within
    // the record.
    void Spoil(Record &record, size_t at, bool real)
    {
        const double value = Real();
        if (real && (at | 1) < record.size())
            std::memcpy(&record[at & ~1], &value, sizeof value);
        else
            record[at] = Word();
    }
    // Takes bytes and rounds down to whole words. Only the first 4 or 32 words are filled and the
    // rest stays zero, so that a long record isn't refused for noise in its far end alone.
    Record AnyRecord(size_t size)
    {
        Record record(size / 4);
        const bool real = !Below(3);
        for (size_t at = 0, end = Below(2) ? 4 : 32; at < std::min(record.size(), end); at++)
            Spoil(record, at, real);
        return record;
    }
    template <class Type> Type Any()
    {
        if constexpr (std::is_pointer_v<Type>) {
            // The 3 rounds up to whole words: a char gets 4 bytes, a double 8. sizeof doesn't
            // evaluate its operand, so no null pointer is followed.
            Record &record = pointedAt.emplace_back(AnyRecord(sizeof *Type() + 3));
            // Null in one case out of eight.
            return Below(8) ? reinterpret_cast<Type>(record.data()) : nullptr;
        } else if constexpr (std::is_floating_point_v<Type>) {
            return Real();
        } else {
            return static_cast<Type>(Word());
        }
    }

    std::shared_ptr<CDevice> Camera() const { return CLibrary::Instance().GetDevice(int(handle)); }
    // Nothing while pictures come: the automatics then change the settings at any time.
    std::optional<CDevice::Settings> Settings()
    {
        // The lock lasts for this statement only. live is renewed here even if nothing is
        // returned, so the next call knows whether capture has ended in between.
        const bool wasLive = std::exchange(live, CameraApiLock(int(handle))->capture.IsCaptureRunning());
        if (live) return {};
        if (wasLive) { // a step of the automatics for the last picture may still wait
            // Waits for a task put behind those already posted. The lock is taken only afterwards,
            // since a task that needs it could not finish while it is held here.
            std::promise<void> done;
            Camera()->tasks.Post([&] { done.set_value(); });
            done.get_future().wait();
        }
        CameraApiLock camera(static_cast<int>(handle));
        CDevice::Settings settings = camera->GetSettings();
        // Changed in the copy only, so that before and after agree in it.
        settings.sensor.module.lensPosition = 0; // a module's search may end at any time
        settings.sensor
            .measuring = {}; // a colour mode without white balance refuses its area, and ends the last
        return settings;
    }
    // Makes a call that must change nothing when it fails. Some calls answer with a value, so it is the last
    // error that shows a failure. Settings that hold a NaN differ from themselves and aren't compared.
    template <class Call> bool Try(const std::string &what, Call call)
    {
        // Printed and flushed before the call, so that the last line names the call if the process
        // dies in it.
        if (seed) std::printf("%s\n", what.c_str()), std::fflush(stdout);
        const auto before = Settings();
        KEM_RETURN_CODE &error = Camera()->lastError;
        // An error left by an earlier call would otherwise count as a failure of this one.
        error = error::none;
        const int result = call();
        // After a failure the settings must equal those before. After a success they are compared
        // with themselves, which fails just when the call has let a NaN in.
        if (const auto after = Settings(); before && after && before == before) {
            EXPECT_TRUE(after == (error ? before : after)) << what << " gave " << result;
        }
        return result == 0;
    }
    template <class... Types> void WithAny(std::string what, int (*function)(uint32_t, Types...))
    {
        // Braces fix the order of evaluation from left to right, so a seed gives the same
        // arguments with any compiler.
        const std::tuple<Types...> values{Any<Types>()...};
        Try(what + testing::PrintToString(values),
            [&] { return std::apply(std::bind_front(function, handle), values); });
        // Only now, as the values hold pointers into these records during the call.
        pointedAt.clear();
    }

    // A record that the camera has returned or taken before, spoiled in one place, gets further into the
    // library than one that is made up.
    void Command(const Family &family, uint32_t number)
    {
        for (uint32_t size : family.sizes) {
            // Found by family and size but not by number, so what one command returned is passed
            // to the others of its family.
            Record &sound = soundRecords[{family.name, size}];
            Record record = sound.empty() || Below(2) ? AnyRecord(size) : sound;
            if (Below(2)) Spoil(record, Below(std::min<size_t>(record.size(), 12)), !Below(3));
            // One in sixteen gets another length, from 0 to one word more than the size: for 8
            // bytes that is 0, 4, 8 or 12. The stated size goes with it.
            if (!Below(16)) record = AnyRecord(size = 4 * Below(size / 4 + 2));
            // Such a record holds a pointer to further areas. Made-up words there would send the
            // library to memory that belongs to nobody.
            if (family.call == vx_AOI && number >= VX_AOI_SET_LIST && size == sizeof(VxAoiList))
                PointAtAreas(record);
            void *data = Below(32) ? record.data() : nullptr;
            // Composed before the call, which may overwrite the record.
            const std::string what =
                family.name +
                testing::PrintToString(std::tuple(
                    number, size, !data,
                    std::vector(record.begin(), record.begin() + std::min<size_t>(record.size(), 8))));
            if (!Try(what, [&] { return family.call(handle, number, data, size); }) || record.empty())
                continue;
            // Holds what the camera wrote or took, as the call worked on this very record.
            soundRecords[{family.name, size}] = record;
            reported = record[Below(std::min<size_t>(record.size(), 3))];
            return;
        }
    }
    // Replaces the start of the record with a list whose count matches the memory behind it. The
    // caller has checked that the record is long enough.
    void PointAtAreas(Record &record)
    {
        uint32_t count = Below(10);
        if (Below(8)) vx_AOI(handle, VX_AOI_GET_LIST_COUNT, &count, sizeof count);
        // Kept in a member, because the record still points at it after this returns.
        areas = Record(count * sizeof(VxAoiEntry) / 4);
        VxAoiList list{count, 0, reinterpret_cast<VxAoiEntry *>(areas.data())};
        if (Below(4)) vx_AOI(handle, VX_AOI_GET_LIST_DEFAULT, &list, sizeof list);
        while (count && Below(2)) Spoil(areas, Below(std::min<size_t>(areas.size(), 20)), false);
        std::memcpy(record.data(), &list, sizeof list);
    }

    void Automatics()
    {
        // Codes 0x8000 to 0x803F or 0x8800 to 0x8817.
        const uint32_t code = Below(2) ? 0x8000 + Below(0x40) : 0x8800 + Below(0x18);
        double first = Real(), second = Real();
        Try("vx_SetAutoParameter" + testing::PrintToString(std::tuple(code, first, second)), [&] {
            return vx_SetAutoParameter(handle, int(code), Below(16) ? &first : nullptr,
                                       Below(8) ? &second : nullptr);
        });
    }
    void Knees()
    {
        Record record(sizeof(VxKneePoints) / 4);
        auto *points = reinterpret_cast<VxKneePoints *>(record.data());
        // Starts from the camera's own points, so that one changed place is all that is wrong with
        // them.
        vx_GetHdrKneepoints(handle, points, sizeof *points);
        Spoil(record, Below(10), Below(4));
        Try("vx_SetHdrKneepoints", [&] { return vx_SetHdrKneepoints(handle, points, sizeof *points); });
    }
    // Sets an area at the limits of what the camera takes.
    void Area()
    {
        VxSize min{}, max{};
        vx_AOI(handle, VX_AOI_GET_SIZE_MIN, &min, sizeof min);
        vx_AOI(handle, VX_AOI_GET_SIZE_MAX, &max, sizeof max);
        VxRect area{0, 0, OneOf({min.width, min.width, 320, max.width}),
                    OneOf({min.height, min.height, 240, max.height})};
        // Half of the areas move to the far corner: with a greatest width of 1920 and a width of
        // 320, x is 1600 and the right edge lies just on the limit.
        if (Below(2)) area.x = max.width - area.width, area.y = max.height - area.height;
        Try("area" + testing::PrintToString(std::tuple(area.x, area.y, area.width, area.height)),
            [&] { return vx_AOI(handle, VX_AOI_SET, &area, sizeof area); });
    }
    void LoadSpoiledFile()
    {
        std::string text, what = "file";
        if (vx_SaveParameters(handle, file.c_str()) != 0) return;
        // A text file has no zero character, so this reads it whole.
        std::getline(std::ifstream(file), text, '\0');
        for (int i = 0; i < 2 && text.find('=') != text.npos; i++) {
            const size_t at = text.find('=', Below(text.rfind('='))) + 1, line = text.rfind('\n', at - 1) + 1;
            const std::string key = text.substr(line, at - line);
            std::string value = Below(3) ? std::to_string(int(Word())) : std::to_string(Real());
            if (key == "Memory_MB=" || key == "Frames=") value = "4000000000"; // less might be had, and taken
            // Without a line end after the value the count is huge, and replace cuts it off at the
            // end of the text.
            text.replace(at, text.find('\n', at) - at, value);
            what += " " + key + value;
        }
        // The temporary stream closes at the end of the statement, so the file is complete before
        // it is loaded.
        std::ofstream(file) << text;
        Try(what, [&] { return vx_LoadParameters(handle, file.c_str()); });
    }
    // Live capture of small pictures, which goes on until the next call of this. The image memory just fits
    // the first of them.
    void Capture()
    {
        VxRect area{};
        uint32_t bits = 0;
        char *memory = nullptr;
        int32_t id = 0;
        // No settings means that capture runs. This call then only stops it, and the next one may
        // start it again.
        const bool wasLive = !Settings();
        vx_StopLiveVideo(handle, VX_DONT_WAIT);
        vx_AOI(handle, VX_AOI_GET, &area, sizeof area);
        // A query leaves the colour mode as it is and returns it.
        vx_RetrievePixelsizeFromColormode_b(handle, uint16_t(vx_SetColorMode(handle, VX_QUERY)), &bits);
        // Larger pictures would take too much time and memory: the limit is 76800 pixels, or
        // 307200 with a seed.
        if (wasLive || area.width * area.height > (seed ? 640 * 480 : 320 * 240)) return;
        if (vx_AllocImageMem(handle, area.width, area.height, int(bits), &memory, &id) != 0) return;
        vx_SetActiveImageMem(handle, memory, id);
        Try("live", [&] { return vx_CaptureVideo(handle, VX_DONT_WAIT); });
    }

    const uint32_t handle;
    const std::string file;
    // Zero unless the flag is given. It decides on the number of passes, the size of live pictures
    // and whether calls are printed.
    const int seed = GTEST_FLAG_GET(random_seed);
    // Members are initialized in the order of their declaration, so this must stay below handle
    // and seed.
    std::mt19937 random{handle + 256 * uint32_t(seed)};
    std::map<std::pair<std::string, uint32_t>, Record> soundRecords;
    // A deque, as adding at its end leaves the records already there in place while other
    // arguments point at them.
    std::deque<Record> pointedAt;
    Record areas;
    uint32_t reported = 0; // in the last answer
    // Whether capture ran when Settings last looked.
    bool live = false;
};
