// What the library writes: every kind of file goes the same way over what stands at its path.
#include "device/capture/files/imagefile.h"
#include "oslib/files.h"
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

namespace {

namespace fs = std::filesystem;

bool Replace(const fs::path &path) { return oslib::ReplaceFile(path, std::string(9000, 'x')); }

bool SavePicture(const fs::path &path)
{
    std::vector<uint8_t> pixels(9000);
    Image image;
    image.pixels = pixels.data();
    image.width = static_cast<int>(image.pitch = 100);
    image.height = 90;
    image.bitsPerPixel = 8;
    image.bytes = pixels.size();
    return Attempt([&] { imagefile::Save(image, imagefile::Type::Bmp, path); });
}

struct Written : testing::TestWithParam<bool (*)(const fs::path &)> {
    const fs::path folder = fs::path(testing::TempDir()) / ("vexofiles" + std::to_string(::getpid()));
    Written()
    {
        fs::create_directories(folder);
        fs::current_path(folder);
        std::ofstream("old") << "old";
    }
    ~Written() override { fs::remove_all(folder); }

    static auto Files() { return std::distance(fs::directory_iterator("."), {}); }
    static bool Write(const char *path) { return GetParam()(path); }
};
INSTANTIATE_TEST_SUITE_P(, Written, testing::Values(Replace, SavePicture));

TEST_P(Written, LeavesLinksDevicesAndRightsAsTheyWere)
{
    fs::create_directory("below");
    fs::create_symlink("../old", "below/link");
    fs::create_symlink("later", "dangling");
    ::chmod("old", 0640);
    const mode_t before = ::umask(077);
    EXPECT_TRUE(Write("below/link"));
    EXPECT_TRUE(Write("dangling"));
    ::umask(before);
    EXPECT_TRUE(fs::is_symlink("below/link") && fs::is_symlink("dangling"));
    EXPECT_GE(fs::file_size("old"), 9000);
    EXPECT_GE(fs::file_size("later"), 9000);
    EXPECT_EQ(fs::status("old").permissions(), fs::perms(0640));
    EXPECT_EQ(fs::status("later").permissions(), fs::perms(0600));

    fs::create_hard_link("old", "other");
    const int open = ::open("later", O_RDONLY);
    std::ofstream("old") << "old";
    std::ofstream("later") << "old";
    EXPECT_TRUE(Write("old"));
    EXPECT_TRUE(Write(("/dev/fd/" + std::to_string(open)).c_str()));
    EXPECT_GE(fs::file_size("other"), 9000);
    EXPECT_GE(::lseek(open, 0, SEEK_END), 9000);
    ::close(open);

    ASSERT_EQ(::mkfifo("pipe", 0600), 0);
    const int reader = ::open("pipe", O_RDONLY | O_NONBLOCK);
    EXPECT_TRUE(Write("pipe"));
    char bytes[9000];
    EXPECT_EQ(::read(reader, bytes, sizeof bytes), 9000);
    ::close(reader);
    EXPECT_TRUE(fs::is_fifo("pipe"));
    EXPECT_EQ(Files(), 6);
}

TEST_P(Written, KeepsTheOldFileWhenItFailsOrItsThreadIsCancelled)
{
    rlimit limit{};
    ::getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full{5000, limit.rlim_max};
    ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_FALSE(Write("old"));
    EXPECT_FALSE(Write("new"));
    ::setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(fs::file_size("old"), 3);
    EXPECT_EQ(Files(), 1);

    std::thread writer([] {
        ::pthread_cancel(::pthread_self()); // takes effect as soon as it may
        Write("old");
        ::pthread_testcancel();
    });
    writer.join();
    EXPECT_GE(fs::file_size("old"), 9000);
    EXPECT_EQ(Files(), 1);
}

TEST_P(Written, LeavesNothingWhenItsProcessIsKilled)
{
    if (::open(".", O_TMPFILE | O_WRONLY, 0600) < 0) GTEST_SKIP() << "This file system names every file";
    const auto writeHalf = [](const char *path) {
        for (const auto &[limit, bytes] : {std::pair(RLIMIT_CORE, 0), {RLIMIT_FSIZE, 5000}}) {
            const rlimit max{rlim_t(bytes), rlim_t(bytes)};
            ::setrlimit(limit, &max);
        }
        Write(path);
    };
    for (const char *path : {"old", "new"})
        EXPECT_EXIT(writeHalf(path), testing::KilledBySignal(SIGXFSZ), "");
    EXPECT_EQ(fs::file_size("old"), 3);
    EXPECT_EQ(Files(), 1);
}

} // namespace
