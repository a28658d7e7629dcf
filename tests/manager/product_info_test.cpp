/*
 * Checks the search for newer product versions and the plain download beneath it against a small
 * HTTP server on the loopback address. The server runs in its own thread and sends canned answers,
 * among them a redirect, an error and broken XML. The builder fetches a list, offers its entries
 * to Match and sorts the accepted ones with Order, and Print turns the result into text to
 * compare. Match also collects the entries in gSeen, from which the test deletes them at the end.
 */
#include "nyxfilesdk/manager/product_info.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <set>
#include <thread>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace nyxsdk_cm_infra;

namespace
{

/// Answers each request with the whole text that is filed under its path, header included.
class KTestServer
{
public:
    explicit KTestServer(std::map<std::string, std::string> answers) : mAnswers(std::move(answers))
    {
        setenv("no_proxy", "127.0.0.1", 1); // else a proxy of the machine would answer
        sockaddr_in address = {};
        socklen_t size = sizeof(address);
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        // The port is still 0 here, so the system picks a free one, and getsockname finds out
        // which.
        bind(mListener, reinterpret_cast<sockaddr*>(&address), size);
        listen(mListener, 8);
        getsockname(mListener, reinterpret_cast<sockaddr*>(&address), &size);
        mAddress = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
        // The thread starts last, when the socket already listens and the answers are in place.
        mThread = std::thread([this] { Serve(); });
    }
    ~KTestServer()
    {
        // Wakes the thread from accept, which then fails and ends its loop. Closing has to wait
        // for the join, or the thread could still be using the descriptor.
        shutdown(mListener, SHUT_RDWR);
        mThread.join();
        close(mListener);
    }

    KString operator/(const char* path) const { return KString((mAddress + "/" + path).c_str()); }

private:
    void Serve()
    {
        // Serves one client after another. The close stands in the loop header, so it also runs
        // when sending was broken off.
        for (int client; (client = accept(mListener, nullptr, nullptr)) >= 0; close(client)) {
            std::string request;
            // Reads up to the blank line that ends a request header, or until the client hangs up.
            for (char byte; !request.ends_with("\r\n\r\n") && recv(client, &byte, 1, 0) == 1;)
                request += byte;
            // In "GET /list HTTP/1.1" the next space is at 9, so 9 - 5 = 4 characters are taken
            // and give "list".
            const std::string path = request.substr(5, request.find(' ', 5) - 5); // after "GET /"
            const std::string& answer = mAnswers[path];
            for (size_t sent = 0; sent < answer.size();) {
                // One call may take just part of a long text, so the loop goes on from what was
                // sent. MSG_NOSIGNAL turns a client that hung up into an error instead of a signal
                // that would end the program.
                const ssize_t count = send(client, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
                if (count <= 0)
                    break;
                sent += size_t(count);
            }
        }
    }

    std::map<std::string, std::string> mAnswers;
    std::string mAddress;
    int mListener = socket(AF_INET, SOCK_STREAM, 0);
    std::thread mThread;
};

// There is no length in this header, so the closed connection marks the end of the text.
constexpr const char* kFound = "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n";
// For a current version of 1 just the entries 3 and 2 are to be found. Version 4 is hidden by
// "FALSE", while "no" hides nothing. Version 1 is not newer, "Editor" is another product, and both
// entries with version 6 stand in elements whose case does not fit.
constexpr const char* kList = R"(<?xml version="1.0"?>
<nyxinfo>
  <os name="Linux">
    <nyxplugin name="Viewer"><version_number>3</version_number><url>http://three</url>
      <message_loc><ENU>new</ENU><FRA>nouveau</FRA></message_loc></nyxplugin>
    <nyxplugin name="Viewer" show="FALSE"><version_number>4</version_number></nyxplugin>
    <nyxplugin name="Viewer" show="no"><version_number>2</version_number><build_number>7</build_number>
      <package_version>2.0</package_version><message>English</message><url>http://two</url></nyxplugin>
    <nyxplugin name="Viewer"><version_number>1</version_number></nyxplugin>
    <nyxplugin name="Editor"><version_number>5</version_number></nyxplugin>
    <NYXPLUGIN name="Viewer"><version_number>6</version_number></NYXPLUGIN>
  </os>
  <OS><nyxplugin name="Viewer"><version_number>6</version_number></nyxplugin></OS>
</nyxinfo>)";

/// All entries that were ever offered: the library never deletes them.
std::set<const KNyxProductInfo*> gSeen;

// Gives 0 when the products have the same name. It notes the entry before comparing, so that
// entries which do not match can be deleted as well.
int Match(const void* current, const void* entry)
{
    const auto* product = static_cast<const KNyxProductInfo*>(entry);
    gSeen.insert(product);
    return product->GetProduct().Compare(static_cast<const KNyxProductInfo*>(current)->GetProduct());
}

// Gets the addresses of two array elements, as a qsort comparison does. The elements are pointers
// themselves, hence the double indirection.
int Order(const void* a, const void* b)
{
    return (*static_cast<const KNyxProductInfo* const*>(a))
        ->GetVersion()
        .Compare((*static_cast<const KNyxProductInfo* const*>(b))->GetVersion());
}

// Missing fields leave their separators behind, so a product without build number and package
// version has three spaces before its address.
KString Print(const KArrayTemplate<KNyxProductInfo*>& products)
{
    KString text;
    for (const KNyxProductInfo* product : products) {
        text += product->GetOS() + " " + product->GetVersion() + " " + product->GetBuildNumber() + " " +
                product->GetPackageVersion() + " " + product->GetURL();
        for (int i = 0; i < product->GetLangCount(); ++i)
            text += " " + product->GetLang(i) + "=" + product->GetMessageStr(i);
        text += "\n";
    }
    return text;
}

} // namespace

TEST(ProductInfo, FindsNewerVersions)
{
    const KTestServer server({{"list", std::string(kFound) + kList},
                              {"moved", "HTTP/1.1 302 Found\r\nLocation: /list\r\nConnection: close\r\n\r\n"},
                              {"other", std::string(kFound) + "<html/>"},
                              {"broken", std::string(kFound) + "<nyxinfo>"},
                              {"error", std::string("HTTP/1.1 404 Not Found\r\n\r\n") + kList}});
    KNyxProductInfo current("Viewer", "", "", "1", "", "", "ENU", "mine");
    EXPECT_TRUE(current.Show());
    EXPECT_STREQ(current.GetMessageStr(0), "mine");
    // Indices outside the messages give empty texts.
    EXPECT_STREQ(current.GetMessageStr(1) + current.GetLang(-1), "");

    {
        KNyxProductInfoBuilder builder;
        KArrayTemplate<KNyxProductInfo*> result;
        for (const char* path : {"broken", "error"})
            EXPECT_FALSE(builder.FillArray(server / path, result, &current, Match, Order, "FRA")) << path;
        // Sound XML without any products is a success with no results, unlike the two answers
        // before.
        EXPECT_TRUE(builder.FillArray(server / "other", result, &current, Match, Order, "FRA"));
        EXPECT_EQ(result.GetCount(), 0);
        EXPECT_TRUE(builder.FillArray(server / "moved", result, &current, Match, Order, "FRA"));
        // The list has 3 before 2, so this order comes from Order. Version 2 has no French text
        // and therefore shows no message.
        EXPECT_STREQ(Print(result), "Linux 2 7 2.0 http://two\nLinux 3   http://three FRA=nouveau\n");
    }
    {
        KNyxProductInfoBuilder builder;
        KArrayTemplate<KNyxProductInfo*> result;
        EXPECT_TRUE(builder.FillArray(server / "list", result, &current, Match, Order, "ENU"));
        // The plain message of version 2 counts as English.
        EXPECT_STREQ(Print(result), "Linux 2 7 2.0  ENU=English\nLinux 3   http://three ENU=new\n");
        const KNyxProductInfo copy = *result[0];
        EXPECT_STREQ(copy.GetMessageStr(0), "English");
    }
    // The set holds an entry once however often it was offered, so nothing is deleted twice. The
    // exchange leaves gSeen empty rather than full of dead pointers.
    for (const KNyxProductInfo* product : std::exchange(gSeen, {}))
        delete product;
}

TEST(ProductInfo, DownloadsTextsOfAnyReasonableLength)
{
    // 3 << 20 bytes are 3 MiB and must arrive whole, while the 17 MiB of the other text must be
    // refused.
    const std::string text(3 << 20, 'x');
    const KTestServer server({{"long", kFound + text}, {"endless", kFound + std::string(17 << 20, 'x')}});
    char* buffer = NYXGet_Internet_Source_File(server / "long");
    // The pointer is tested first, since comparing a null pointer with a string is undefined.
    EXPECT_TRUE(buffer && buffer == text);
    NYXFree_Internet_Buffer(buffer);
    EXPECT_EQ(NYXGet_Internet_Source_File(server / "endless"), nullptr);
    // Addresses that do not lead to a web server give null, even where the file exists.
    for (const char* address : {"", "file:///etc/passwd", "no address"})
        EXPECT_EQ(NYXGet_Internet_Source_File(address), nullptr) << address;
    NYXFree_Internet_Buffer(nullptr);
}
