#pragma once

#include <filesystem>
#include <string>

#include <stdlib.h>

/// An empty folder of a test's own, removed with all it holds.
class KTemporaryFolder
{
public:
    KTemporaryFolder()
    {
        mPath = (std::filesystem::temp_directory_path() / "nyxsdk_test_XXXXXX").string();
        if (!mkdtemp(mPath.data()))
            throw std::filesystem::filesystem_error("no temporary folder", mPath, std::error_code());
    }
    ~KTemporaryFolder() { std::filesystem::remove_all(mPath); }
    KTemporaryFolder(const KTemporaryFolder&) = delete;
    KTemporaryFolder& operator=(const KTemporaryFolder&) = delete;

    /// The path of a file in it.
    std::string operator/(const std::string& name) const { return mPath + "/" + name; }

private:
    std::string mPath;
};
