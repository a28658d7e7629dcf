/*
 * Describes the document information to the property system through one table, in which the
 * application details hang below two compound properties. The texts, the thumbnail pointer and the
 * working folder are plain members outside that table, so emptying and copying handle them apart
 * from the properties. The two URL properties and the working folder together yield the full names
 * of the document's file. Destruction also cuts the link from the owning document.
 */
#include "nyxfilesdk/documents/document_info.h"

#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/fileio/path.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/utilities/images/thumbnail.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxDocumentInfo)

namespace
{

using Info = KNyxDocumentInfo;
// These two have names because the table uses them twice: as rows of their own and as the parent
// of the rows that follow. The parent tells rows of the same name apart, such as "ApplicationName"
// below Original and below LastSaved.
constexpr KNyxPropertyMember kOriginal = PropertyMember<&Info::Original>;
constexpr KNyxPropertyMember kLastSaved = PropertyMember<&Info::LastSaved>;

// clang-format off
constexpr KNyxPropertyRow kProperties[] = {
    // member                                              name                   type         default, flags, items, limits, parent
    {PropertyMember<&Info::DocumentUrl>,                   "DocumentUrl",         &DTUri},
    {PropertyMember<&Info::SrcDocumentUrl>,                "SrcDocumentUrl",      &DTUri},
    {kOriginal,                                            "Original",            &DTCompound},
    {PropertyMember<&Info::OriginalApplicationVendor>,     "ApplicationVendor",   &DTString,   {}, eFlagNone, nullptr, {}, kOriginal},
    {PropertyMember<&Info::OriginalApplicationName>,       "ApplicationName",     &DTString,   {}, eFlagNone, nullptr, {}, kOriginal},
    {PropertyMember<&Info::OriginalApplicationVersion>,    "ApplicationVersion",  &DTString,   {}, eFlagNone, nullptr, {}, kOriginal},
    {PropertyMember<&Info::OriginalDateTimeGmt>,           "DateTime_GMT",        &DTDateTime, {}, eFlagNone, nullptr, {}, kOriginal},
    {PropertyMember<&Info::OriginalFileName>,              "FileName",            &DTString,   {}, eFlagNone, nullptr, {}, kOriginal},
    {kLastSaved,                                           "LastSaved",           &DTCompound},
    {PropertyMember<&Info::LastSavedApplicationVendor>,    "ApplicationVendor",   &DTString,   {}, eFlagNone, nullptr, {}, kLastSaved},
    {PropertyMember<&Info::LastSavedApplicationName>,      "ApplicationName",     &DTString,   {}, eFlagNone, nullptr, {}, kLastSaved},
    {PropertyMember<&Info::LastSavedApplicationVersion>,   "ApplicationVersion",  &DTString,   {}, eFlagNone, nullptr, {}, kLastSaved},
    {PropertyMember<&Info::LastSavedDateTimeGmt>,          "DateTime_GMT",        &DTDateTime, {}, eFlagNone, nullptr, {}, kLastSaved},
    {PropertyMember<&Info::DocumentEmbeddedUrl>,           "DocumentEmbeddedUrl", &DTUri,      {}, eFlagNotSaved},
};
// clang-format on

} // namespace

bool KNyxDocumentInfo::ConstructProperties(bool forceSet)
{
    KNyxObject::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

void KNyxDocumentInfo::Destruct(bool recursive, bool dependents)
{
    // The owning document refers back to this object. That reference is reset before the base
    // class takes the object apart, so that the document doesn't keep pointing at it.
    if (mDocument)
        mDocument->mDocumentInfo = nullptr;
    KNyxObject::Destruct(recursive, dependents);
}

KNyxThumbnail* KNyxDocumentInfo::GetSceneThumbnail() const { return mSceneThumbnail; }
void KNyxDocumentInfo::SetSceneThumbnail(KNyxThumbnail* thumbnail) { mSceneThumbnail = thumbnail; }

void KNyxDocumentInfo::Clear()
{
    for (KString* text : {&mTitle, &mSubject, &mAuthor, &mKeywords, &mRevision, &mComment})
        text->Empty();
    // Only the reference goes; the thumbnail itself is left alone. The working folder isn't
    // touched, so a relative name in the two URLs that stay still leads to the same place.
    mSceneThumbnail = nullptr;

    for (KNyxTypedProperty<KString>* text : {&OriginalApplicationName, &OriginalApplicationVendor,
                                             &OriginalApplicationVersion, &OriginalFileName})
        text->Set("");
    OriginalDateTimeGmt.Set({});
    for (KNyxTypedProperty<KString>* text :
         {&LastSavedApplicationName, &LastSavedApplicationVendor, &LastSavedApplicationVersion})
        text->Set("");
    LastSavedDateTimeGmt.Set({});
    DocumentEmbeddedUrl.Set({});
}

KNyxDocumentInfo& KNyxDocumentInfo::operator=(const KNyxDocumentInfo& other)
{
    if (this == &other)
        return *this;
    mTitle = other.mTitle;
    mSubject = other.mSubject;
    mAuthor = other.mAuthor;
    mKeywords = other.mKeywords;
    mRevision = other.mRevision;
    mComment = other.mComment;
    mSceneThumbnail = other.mSceneThumbnail;
    mWorkingFolder = other.mWorkingFolder;
    // Covers the rows of the table, while the lines above copy the plain members. A new plain
    // member needs a line of its own there and in Clear. mDocument is not copied, as each info
    // keeps its own owner.
    CopyPropertiesFrom(other);
    return *this;
}

std::vector<KString> KNyxDocumentInfo::GetFileNames() const
{
    std::vector<KString> files;
    // The order decides: a relative DocumentUrl is used only if SrcDocumentUrl gave no name. With
    // "/work/" as working folder, "a/x" and "y" give just "/work/a/x", but an empty first name and
    // "y" give "/work/y".
    for (const auto* url : {&SrcDocumentUrl, &DocumentUrl}) {
        const KString name = url->Get().ConvertToFileName();
        // Nobody knows what a relative name counts from that a file brought along.
        if (name.IsEmpty() || (!files.empty() && GetIsRelativePath(name)))
            continue;
        files.push_back(GetIsRelativePath(name) ? KFullPath(MakeFullPathNoClean(mWorkingFolder, name))
                                                : name);
    }
    return files;
}

KNyxObject* KNyxDocumentInfo::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eAssigned);
}

} // namespace nyxsdk_cm_infra
