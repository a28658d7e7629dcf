#include "nyxfilesdk/manager/product_info.h"

#include "nyxfilesdk/base/memory/allocation.h"
#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/messages/xml_helper.h"
#include "nyxfilesdk/platform/http.h"

#include <cstdlib>

#include <libxml/tree.h>

namespace nyxsdk_cm_infra
{

namespace
{

/// Case counts here, other than in the library's own documents.
bool IsNamed(const xmlNode* element, const char* name) { return xmlStrEqual(element->name, BAD_CAST name); }

} // namespace

KNyxProductInfo::KNyxProductInfo(const KString& product, const KString& packageVersion, const KString& os,
                                 const KString& version, const KString& buildNumber, const KString& url,
                                 KStringList* messages, bool show)
    : mProduct(product), mShow(show), mPackageVersion(packageVersion), mOS(os), mVersion(version),
      mBuildNumber(buildNumber), mURL(url)
{
    for (int i = 0; messages && i < messages->GetCount(); ++i) {
        const std::unique_ptr<KString> text(reinterpret_cast<KString*>(messages->GetReferenceAt(i)));
        mMessages.push_back({(*messages)[i], text ? *text : KString()});
    }
    delete messages;
}

KNyxProductInfo::KNyxProductInfo(const KString& product, const KString& packageVersion, const KString& os,
                                 const KString& version, const KString& buildNumber, const KString& url,
                                 const KString& language, const KString& message)
    : KNyxProductInfo(product, packageVersion, os, version, buildNumber, url, nullptr, true)
{
    mMessages.push_back({language, message});
}

KNyxProductInfo::KNyxProductInfo(_xmlNode* element, const KString& os, const KString& language)
    : mProduct(XmlHelper::getStringProp(element, "name", "")), mOS(os)
{
    static constexpr std::pair<const char*, KString KNyxProductInfo::*> kFields[] = {
        {"package_version", &KNyxProductInfo::mPackageVersion},
        {"version_number", &KNyxProductInfo::mVersion},
        {"build_number", &KNyxProductInfo::mBuildNumber},
        {"url", &KNyxProductInfo::mURL},
    };
    const KString show = XmlHelper::getStringProp(element, "show", "");
    mShow = show != "0" && !EqualNoCase(show, "false");

    for (xmlNode* child : KXmlChildren(element)) {
        for (const auto& [name, field] : kFields) {
            if (IsNamed(child, name))
                this->*field = XmlHelper::getText(child);
        }
        if (IsNamed(child, "message_loc")) {
            if (const xmlNode* message = *KXmlChildren(child, language))
                mMessages.push_back({language, XmlHelper::getText(message)});
        }
        // The message in English ends the entry.
        const xmlNode* text = child->children;
        if (IsNamed(child, "message") && language == "ENU" && text && text->type == XML_TEXT_NODE) {
            mMessages.push_back({language, reinterpret_cast<const char*>(text->content)});
            break;
        }
    }
}

void KNyxProductInfoBuilder::ReadList(_xmlNode* root, const KString& language)
{
    if (!IsNamed(root, "nyxinfo"))
        return;
    for (xmlNode* os : KXmlChildren(root, "os")) {
        const KString name = XmlHelper::getStringProp(os, "name", "");
        for (xmlNode* entry : KXmlChildren(os, "nyxplugin"))
            mProducts.Add(new KNyxProductInfo(entry, name, language));
    }
}

bool KNyxProductInfoBuilder::FillArray(const KString& address, KArrayTemplate<KNyxProductInfo*>& result,
                                       KNyxProductInfo* current, KCompareFunction match,
                                       KCompareFunction order, const KString& language)
{
    std::string document;
    if (!platform::Download(address, document))
        return false;
    const KXmlRoot root(XmlHelper::getBufferRootNode(document.c_str(), 0));
    if (!root)
        return false;
    ReadList(root.get(), language);

    for (KNyxProductInfo* product : mProducts) {
        if (match(current, product) == 0 && product->Show() && order(&current, &product) < 0)
            result.Add(product);
    }
    // The order is the host's: std::sort leaves the array when it contradicts itself.
    if (result.GetCount() > 1)
        std::qsort(result.GetArray(), size_t(result.GetCount()), sizeof(KNyxProductInfo*), order);
    return true;
}

char* NYXGet_Internet_Source_File(const char* address)
{
    std::string text;
    return platform::Download(address, text) ? NyxStrDup(text.c_str()) : nullptr;
}

void NYXFree_Internet_Buffer(char* buffer) { NyxSdkFree(buffer); }

} // namespace nyxsdk_cm_infra
