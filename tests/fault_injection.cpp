#include "tests/fault_injection.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <new>
#include <stdexcept>
#include <utility>

#include <dlfcn.h>
#include <fcntl.h>
#include <libxml/xmlmemory.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

using namespace nyxsdk_cm_infra;

namespace
{

constinit thread_local KMemoryShortage* tShortage = nullptr;
KRival* sRival = nullptr;
bool sIsOnShare = false;

} // namespace

/// Stands in front of the usual one, which may be that of a sanitizer, and takes a refusal as that would.
void* operator new(size_t size)
{
    static const auto usual = reinterpret_cast<void* (*)(size_t)>(dlsym(RTLD_NEXT, "_Znwm"));
    while (KMemoryShortage::Refuses(size)) {
        const std::new_handler handler = std::get_new_handler();
        if (!handler)
            throw std::bad_alloc();
        handler();
    }
    return usual(size);
}

// These stand in front of those of the C library.

extern "C" int lstat(const char* name, struct stat* status) noexcept
{
    const int result = fstatat(AT_FDCWD, name, status, AT_SYMLINK_NOFOLLOW);
    if (result != 0 && sRival) {
        const int error = errno;
        sRival->NoteLook(name);
        errno = error;
    }
    return result;
}

extern "C" int fchmod(int file, mode_t rights) noexcept
{
    if (!sIsOnShare)
        return int(syscall(SYS_fchmod, file, rights));
    errno = EPERM;
    return -1;
}

extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
                         unsigned flags) noexcept
{
    if (!sIsOnShare || flags == 0)
        return int(syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
    errno = EINVAL;
    return -1;
}

KMemoryShortage::KMemoryShortage(long refusedRequest, size_t sizeToCount, size_t largeSize)
    : mRefusedRequest(refusedRequest), mSizeToCount(sizeToCount), mLargeSize(largeSize)
{
    tShortage = this;
    SetMallocHandler([](size_t size) { return Refuses(size) ? nullptr : std::malloc(size); });
    SetCallocHandler(
        [](size_t count, size_t size) { return Refuses(count * size) ? nullptr : std::calloc(count, size); });
    SetReallocHandler(
        [](void* block, size_t size) { return Refuses(size) ? nullptr : std::realloc(block, size); });
    xmlMemSetup(
        std::free, [](size_t size) { return Refuses(size) ? nullptr : std::malloc(size); },
        [](void* block, size_t size) { return Refuses(size) ? nullptr : std::realloc(block, size); },
        [](const char* text) { return Refuses(std::strlen(text) + 1) ? nullptr : strdup(text); });
}

KMemoryShortage::~KMemoryShortage()
{
    tShortage = nullptr;
    const KNyxDefaultMemoryAllocator usual;
    SetMemoryAllocator(&usual);
    xmlMemSetup(std::free, std::malloc, std::realloc, strdup);
}

bool KMemoryShortage::Refuses(size_t size)
{
    if (!tShortage)
        return false;
    if (tShortage->HasBegun())
        return size >= tShortage->mLargeSize;
    return size >= tShortage->mSizeToCount && tShortage->mCount++ == tShortage->mRefusedRequest;
}

KSmallFiles::KSmallFiles(uint64_t mostBytes, uint64_t mostBytesOfArray)
    : mFormer{std::exchange(KNyxImpl::sMostBytes, mostBytes),
              std::exchange(KNyxImpl::sMostBytesOfArray, mostBytesOfArray)}
{}

KSmallFiles::~KSmallFiles()
{
    KNyxImpl::sMostBytes = mFormer[0];
    KNyxImpl::sMostBytesOfArray = mFormer[1];
}

KFullDisk::KFullDisk(size_t size) : mFormerHandler(std::signal(SIGXFSZ, SIG_IGN))
{
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    mFormerLimit = limit.rlim_cur;
    limit.rlim_cur = size;
    setrlimit(RLIMIT_FSIZE, &limit);
}

KFullDisk::~KFullDisk()
{
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = mFormerLimit;
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, mFormerHandler);
}

KRival::KRival(const std::string& name, const std::string& content, int look)
    : mName(name), mContent(content), mLooksLeft(look)
{
    sRival = this;
}

KRival::~KRival() { sRival = nullptr; }

void KRival::NoteLook(std::string_view name)
{
    if (name == mName && mLooksLeft > 0 && --mLooksLeft == 0)
        std::ofstream(mName) << mContent;
}

KNetworkShare::KNetworkShare() { sIsOnShare = true; }
KNetworkShare::~KNetworkShare() { sIsOnShare = false; }

KOrdinaryUser::KOrdinaryUser() : mWasRoot(geteuid() == 0)
{
    constexpr uid_t kNobody = 65534;
    if (mWasRoot && setresuid(kNobody, kNobody, 0) != 0)
        throw std::runtime_error("can't give up the rights of root");
}

KOrdinaryUser::~KOrdinaryUser()
{
    if (mWasRoot && setresuid(0, 0, 0) != 0)
        std::abort();
}
