// Settings files and error codes.
#include "core/crc32.h"
#include "core/errors.h"
#include "core/settings.h"
#include "core/taskthread.h"
#include <climits>
#include <cstdlib>
#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <map>
#include <regex>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

TEST(Settings, KeepWhatTheyDoNotChange)
{
    // mkdtemp writes over the six X in place. The settings go to a subfolder that does not exist
    // yet, so the first write has to create it.
    std::string folder = ::testing::TempDir() + "vexoXXXXXX";
    ASSERT_TRUE(::mkdtemp(folder.data()));
    ::setenv("VEXO_CONFIG_DIR", (folder + "/new").c_str(), 1);

    EXPECT_FALSE(settings::ReadDword("Missing"));
    settings::WriteString("Name", "Ä b=c");
    const std::string file = folder + "/new/settings.ini";
    std::ofstream(file, std::ios::app)
        << "; a remark\nHex = 0x10 ; sixteen\nWrong = 12x\nLarge = 4294967296\n";
    settings::WriteDword("Number", 4294967295);

    EXPECT_EQ(settings::ReadString("Name"), "Ä b=c");
    EXPECT_EQ(settings::ReadDword("Number"), 4294967295);
    EXPECT_EQ(settings::ReadDword("Hex"), 16);
    // 12x is no whole number, and 4294967296 is one more than 32 bits hold; both read as missing.
    EXPECT_FALSE(settings::ReadDword("Wrong"));
    EXPECT_FALSE(settings::ReadDword("Large"));
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    EXPECT_NE(text.str().find("; a remark"), std::string::npos);

    settings::Write({{"Name", std::nullopt}});
    EXPECT_FALSE(settings::ReadString("Name"));
    EXPECT_EQ(settings::ReadDword("Hex"), 16);
    std::filesystem::remove_all(folder);
}

TEST(Settings, AreAllKeptWhenProcessesWriteThemAtTheSameTime)
{
    std::string folder = ::testing::TempDir() + "vexoXXXXXX";
    ASSERT_TRUE(::mkdtemp(folder.data()));
    ::setenv("VEXO_CONFIG_DIR", folder.c_str(), 1);
    constexpr int keys = 100;
    // Both processes change one file. If one wrote back contents read before the other's change,
    // that key would be lost and the count fall below 200.
    const auto write = [](const std::string &name) {
        for (int i = 0; i < keys; i++) settings::WriteDword((name + std::to_string(i)).c_str(), 1);
    };
    const pid_t child = ::fork();
    write(child ? "Parent" : "Child");
    // _exit ends the child at once, so it neither goes on with the test nor flushes buffers
    // inherited from the parent.
    if (child == 0) ::_exit(0);
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    int kept = 0;
    for (const std::string name : {"Parent", "Child"})
        for (int i = 0; i < keys; i++)
            kept += settings::ReadDword((name + std::to_string(i)).c_str()).has_value();
    EXPECT_EQ(kept, 2 * keys);
    std::filesystem::remove_all(folder);
}

TEST(Errors, EveryCodeCanBeToldApartOutside)
{
    // 60 and 700 come out 1000 higher, while 5, 32 and 553 have outside numbers of their own.
    const std::pair<int, int> codes[] = {{0, 0},    {1, 1},     {5, 155},   {31, -1},   {-1, -1},
                                         {32, 125}, {553, 101}, {60, 1060}, {700, 1700}};
    for (const auto &[inside, outside] : codes) EXPECT_EQ(TranslateErrorCode(inside), outside) << inside;
    EXPECT_EQ(CodeOf([] { throw std::bad_alloc(); }), error::outOfMemory);
    EXPECT_EQ(CodeOf([] { throw 1; }), error::unhandledException);
}

TEST(Errors, StandInTheDocumentsWithTheirNamesAndTexts)
{
    const std::string project = PROJECT_FOLDER;
    std::map<std::string, std::string> names; // by their numbers: the header's first enum
    std::ifstream header(project + "/include/vexo.h");
    std::smatch part;
    // The name is stored with backticks and a trailing space, so that a result without a name
    // leaves an empty cell in its row.
    for (std::string line; std::getline(header, line) && line != "};";)
        if (std::regex_search(line, part, std::regex("(VX_\\w+) = (-?\\d+),")))
            names[part[2]] = "`" + part[1].str() + "` ";

    // Multisets ignore the order of the rows but count repeats, as codes may share a result and a
    // text.
    std::multiset<std::string> rows, reported;
    for (int code = -1; code < 1000; code++) {
        const std::string text = ErrorText(code), result = std::to_string(TranslateErrorCode(code));
        // The text for INT_MAX serves as the one for unknown codes, and a code with that text gets
        // no row.
        if (text != ErrorText(INT_MAX))
            rows.insert("| " + result + " | " + names[result] + "| " + text + " |");
    }
    std::ifstream page(project + "/docs/results.md");
    for (std::string line; std::getline(page, line);)
        if (std::regex_search(line, std::regex("^\\| -?\\d+ \\| .*\\| .*\\|"))) reported.insert(line);
    EXPECT_EQ(reported, rows);
}

TEST(Crc32, HasTheCheckValueOfItsKind)
{
    const char digits[] = "123456789";
    // The length 9 leaves out the closing zero. The CRC-32 of zip files gives 0xCBF43926 for these
    // digits, so the two cannot be exchanged.
    EXPECT_EQ(Crc32({reinterpret_cast<const uint8_t *>(digits), 9}), 0x89A1897F);
}

TEST(ThreadsTasks, RunByTheirTimesAndKeepTheirTurnWhileTheLockIsTaken)
{
    using namespace std::chrono_literals;
    std::atomic<bool> free = false;
    std::string order;
    std::promise<void> done;
    // While free is false the runner returns false without running the task, which then has to
    // keep its place in the queue.
    TaskThread tasks([&](const auto &task) { return free && (task(), true); });
    const auto now = oslib::Clock::now();
    tasks.Post([&] { order += 'a'; }, now);
    tasks.Post([&] { order += "never"; }, now + 1h);
    tasks.Post([&] { done.set_value(); }, now + 20ms);
    // This is posted last but due before the task that sets done, so it runs after a and before
    // the wait ends.
    tasks.Post([&] { order += 'b'; }, now);
    free = true;
    done.get_future().wait();
    EXPECT_GE(oslib::Clock::now() - now, 20ms);
    // After Stop the tasks no longer touch order, so it can be read without a lock. The task due
    // in an hour is dropped, and one posted now does not run.
    tasks.Stop();
    tasks.Post([&] { order += "late"; });
    EXPECT_EQ(order, "ab");
}
