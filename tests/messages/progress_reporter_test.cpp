/*
 * Checks which reports a progress reporter sends for nested operations, collected as one string of
 * begin, update and end marks.
 */
#include "nyxfilesdk/messages/progress_reporter.h"

#include <gtest/gtest.h>

using namespace nyxsdk_cm_infra;

TEST(ProgressReporter, ReportsRoundedSteps)
{
    std::string reports;
    auto report = [](const KNyxProgressReporter::Message& message, const int& operation, double completeness,
                     void* text) {
        char line[32];
        // The message picks its letter by number: 0 is "b", 1 is "u", 2 is "e".
        std::snprintf(line, sizeof(line), "%c%d:%.1f ", "bue"[message], operation, completeness);
        *static_cast<std::string*>(text) += line;
    };
    {
        KNyxProgressReporter reporter;
        reporter.SetProgressCallback(report, &reports);
        EXPECT_FALSE(reporter.PopCurrentOperation());
        reporter.SetOperationCompleteness(0.4);
        reporter.SetOperationCompleteness(1.2);
        // Completeness is brought to steps of 0.5 here, so 0.7 is reported as 0.5.
        reporter.PushOperation(7, 0.5, 0.7);
        reporter.PushOperation(8, 0.1, 0);
        // With steps of 0.1, three values give just two reports, 0.2 and 0.3.
        for (double completeness : {0.25, 0.29, 0.31})
            reporter.SetOperationCompleteness(completeness);
        EXPECT_TRUE(reporter.PopCurrentOperation());
        int operation = 0;
        double completeness = 0;
        reporter.GetCurrentStatus(operation, completeness);
        EXPECT_TRUE(operation == 7 && completeness == 0.5);
    } // ends with an open operation
    EXPECT_EQ(reports, "u0:1.0 b7:0.5 b8:0.0 u8:0.2 u8:0.3 e8:0.3 ");
}
