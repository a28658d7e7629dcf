/*
 * Fetches one document per call through libcurl, which is loaded at run time and reached through
 * function pointers found by name. The first call of Download fills a static table of these
 * pointers, and all later calls share it. Each call opens a session of its own, sets its options,
 * runs the transfer and closes the session again. Received bytes go through Append straight into
 * the caller's string.
 */
#include "nyxfilesdk/platform/http.h"

#include "nyxfilesdk/platform/library.h"

#include <curl/curl.h>

namespace nyxsdk_cm_infra::platform
{

namespace
{

constexpr size_t kMaxSize = 16 << 20;
constexpr long kPatience = 30; // seconds without an answer

/// The library that downloads. Few programs ever do, so it is loaded for the first one: linked, it would slow
/// down the start of all.
struct KCurl
{
    KCurl()
    {
        void* library = LoadLibrary("libcurl.so.4");
        auto find = [&](auto& function, const char* name) {
            function = reinterpret_cast<std::decay_t<decltype(function)>>(FindSymbol(library, name));
            return function != nullptr;
        };
        decltype(&curl_global_init) initialize;
        // The chain stops at its first failure: without the library no symbol is looked up, and
        // curl_global_init runs only once all the others are found. The pointers may therefore be
        // called only when this ends up true.
        mIsReady = library && find(initialize, "curl_global_init") && find(mOpen, "curl_easy_init") &&
                   find(mSetOption, "curl_easy_setopt") && find(mPerform, "curl_easy_perform") &&
                   find(mClose, "curl_easy_cleanup") && initialize(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    }

    bool mIsReady;
    decltype(&curl_easy_init) mOpen;
    decltype(&curl_easy_setopt) mSetOption;
    decltype(&curl_easy_perform) mPerform;
    decltype(&curl_easy_cleanup) mClose;
};

/// Taking less than what has come ends the download.
size_t Append(const char* data, size_t, size_t size, void* document)
{
    auto& text = *static_cast<std::string*>(document);
    // Written as a subtraction, so that a huge size cannot overflow a sum. The text starts empty
    // and stays within kMaxSize, so the difference does not wrap either.
    if (size > kMaxSize - text.size())
        return 0;
    text.append(data, size);
    return size;
}

} // namespace

bool Download(const char* address, std::string& document)
{
    // Made once, even if several threads arrive together. A failed load is remembered too and not
    // tried again.
    static const KCurl curl;
    CURL* session = curl.mIsReady ? curl.mOpen() : nullptr;
    if (!session)
        return false;

    document.clear();
    char noCache[] = "Cache-Control: no-cache";
    // A list of one node on the stack. libcurl keeps the pointer instead of copying the list, so
    // the node and its text must live until the transfer is over.
    curl_slist headers = {noCache, nullptr};
    // The value travels through a variable argument list, so its type must be exactly the one the
    // option expects: numbers have to be long, hence 1L and not 1.
    auto set = [&](CURLoption option, auto value) {
        return curl.mSetOption(session, option, value) == CURLE_OK;
    };
    const char* const protocols = "http,https";
    // Any option that is refused skips the transfer. FAILONERROR turns a status of 400 or more
    // into a failure, and redirections are held to the same two protocols. The low speed pair
    // gives up after 30 seconds below one byte per second, so a slow but steady download has no
    // time limit.
    const bool isDone = set(CURLOPT_URL, address) && set(CURLOPT_PROTOCOLS_STR, protocols) &&
                        set(CURLOPT_REDIR_PROTOCOLS_STR, protocols) && set(CURLOPT_FOLLOWLOCATION, 1L) &&
                        set(CURLOPT_MAXREDIRS, 10L) && set(CURLOPT_FAILONERROR, 1L) &&
                        set(CURLOPT_NOSIGNAL, 1L) && set(CURLOPT_USERAGENT, "___Ostra___") &&
                        set(CURLOPT_HTTPHEADER, &headers) && set(CURLOPT_CONNECTTIMEOUT, kPatience) &&
                        set(CURLOPT_LOW_SPEED_LIMIT, 1L) && set(CURLOPT_LOW_SPEED_TIME, kPatience) &&
                        set(CURLOPT_WRITEFUNCTION, &Append) && set(CURLOPT_WRITEDATA, &document) &&
                        curl.mPerform(session) == CURLE_OK;
    // Runs whether or not the transfer worked. After a failure the document may hold the part that
    // came before it.
    curl.mClose(session);
    return isDone;
}

} // namespace nyxsdk_cm_infra::platform
