// Settings, cameras and outside libraries are looked for once in a process, so each test needs its own. CTest
// sees to that; this does when the program is started by hand.
#include <filesystem>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The child is given a filter for a single test, so its own OnTestProgramStart returns early and
// the test runs there as usual. A nonzero exit code, a signal and a failed start all count as
// failure.
bool PassesAlone(std::string program, const std::string &test)
{
    std::string filter = "--gtest_filter=" + test;
    char *const arguments[] = {program.data(), filter.data(), nullptr};
    pid_t child = 0;
    int status = 0;
    return ::posix_spawn(&child, program.c_str(), nullptr, nullptr, arguments, environ) == 0 &&
           ::waitpid(child, &status, 0) == child && status == 0;
}

struct OwnProcess : testing::EmptyTestEventListener {
    void OnTestProgramStart(const testing::UnitTest &all) override
    {
        // The path is set before the tests are counted, so that a child or a run of one test has
        // it too. The last argument, 0, keeps a value that the caller has set.
        const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
        ::setenv("ORVO_TALVO_SDK_PATH", (program.parent_path() / "talvo").c_str(), 0);
        if (all.test_to_run_count() < 2) return;

        std::vector<std::string> failed;
        for (int s = 0; s < all.total_test_suite_count(); s++)
            for (int t = 0; t < all.GetTestSuite(s)->total_test_count(); t++) {
                const testing::TestInfo &test = *all.GetTestSuite(s)->GetTestInfo(t);
                const std::string name = std::string(test.test_suite_name()) + "." + test.name();
                if (test.should_run() && !PassesAlone(program, name)) failed.push_back(name);
            }
        std::printf("\n%zu of %d tests failed\n", failed.size(), all.test_to_run_count());
        for (const std::string &name : failed) std::printf("  %s\n", name.c_str());
        // Leaves before this process runs a test itself, with 1 if a name was collected and 0
        // otherwise.
        std::exit(!failed.empty());
    }
};

// The initialiser registers the listener while globals are set up, before the tests start, and the
// list of listeners then owns it.
[[maybe_unused]] const bool listens =
    (testing::UnitTest::GetInstance()->listeners().Append(new OwnProcess), true);

} // namespace
