#include "benchmarks/bench.h"

#include <cstdio>
#include <map>
#include <string>

namespace
{

/// Prints one line a subject: its time, its yardstick's and their ratio. Those that have a counter show that
/// instead: megabytes, or a time that they have taken themselves.
class RatioReporter : public benchmark::BenchmarkReporter
{
public:
    bool ReportContext(const Context&) override
    {
        std::printf("%-40s %12s %12s %8s\n", "subject", "ms", "yardstick", "ratio");
        return true;
    }

    void ReportRuns(const std::vector<Run>& runs) override
    {
        for (const Run& run : runs) {
            std::string name = run.benchmark_name();
            double ms = run.real_accumulated_time / double(run.iterations) * 1e3;
            if (!run.counters.empty())
                ms = run.counters.begin()->second;
            size_t mark = name.find(":yardstick");
            if (mark == std::string::npos) {
                mSubjects[name] = ms;
                continue;
            }
            name.erase(mark);
            std::printf("%-40s %12.3f %12.3f %8.2f\n", name.c_str(), mSubjects[name], ms,
                        mSubjects[name] / ms);
            std::fflush(stdout);
        }
    }

private:
    std::map<std::string, double> mSubjects;
};

} // namespace

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    RatioReporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
}
