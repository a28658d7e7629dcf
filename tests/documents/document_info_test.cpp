/*
 * Checks the record a document keeps about itself: the order and flags of its properties,
 * clearing, copying and the link to a thumbnail. Part of the data are plain text members and part
 * are properties, and both kinds have to be cleared and copied together. The thumbnail is an
 * object of its own that the record merely points to.
 */
#include "nyxfilesdk/documents/document_info.h"
#include "nyxfilesdk/utilities/images/thumbnail.h"
#include "tests/objects/manager_test.h"

using namespace nyxsdk_cm_infra;

namespace
{

class DocumentInfo : public ManagerTest
{
protected:
    // Sets both text members and a choice of properties from each group, including those that
    // Clear treats differently. No value equals its default, so a field that was not cleared or
    // copied shows up.
    static void Fill(KNyxDocumentInfo& info)
    {
        info.mTitle = "Chair";
        info.mComment = "Four legs";
        info.DocumentUrl.Set("C:/scenes/chair.nyx");
        info.OriginalApplicationName.Set("Modeller");
        info.OriginalFileName.Set("chair.max");
        info.LastSavedDateTimeGmt.Set(nyxDateTime(31, 12, 2009, 23, 59, 59, 999));
        info.DocumentEmbeddedUrl.Set("C:/scenes/chair.qmd");
    }

    // Initialised after the base class, whose manager it needs.
    KNyxDocumentInfo* mInfo = KNyxDocumentInfo::Create(mManager, "info");
};

} // namespace

TEST_F(DocumentInfo, HasItsPropertiesInTheOrderOfFiles)
{
    KString names;
    // The walk visits a compound property before its children, whose names carry the parent's name
    // and a bar. The expected text therefore fixes the order as well as the nesting, and a new or
    // moved property changes it.
    for (KNyxProperty p = mInfo->GetFirstProperty(); p.IsValid(); p = mInfo->GetNextProperty(p))
        names += p.GetHierarchicalName() + " ";
    EXPECT_EQ(names,
              "DocumentUrl SrcDocumentUrl Original Original|ApplicationVendor Original|ApplicationName "
              "Original|ApplicationVersion Original|DateTime_GMT Original|FileName LastSaved "
              "LastSaved|ApplicationVendor LastSaved|ApplicationName LastSaved|ApplicationVersion "
              "LastSaved|DateTime_GMT DocumentEmbeddedUrl ");
    // The embedded URL is flagged so that it is not saved, unlike the document's URL.
    EXPECT_TRUE(mInfo->DocumentEmbeddedUrl.GetFlag(eFlagNotSaved));
    EXPECT_FALSE(mInfo->DocumentUrl.GetFlag(eFlagNotSaved));
}

TEST_F(DocumentInfo, ClearKeepsWhereTheDocumentLies)
{
    Fill(*mInfo);
    mInfo->Clear();
    EXPECT_EQ(mInfo->DocumentUrl.Get(), "C:/scenes/chair.nyx");
    // Joining the two texts checks with one comparison that both are empty.
    EXPECT_EQ(mInfo->mTitle + mInfo->mComment, "");
    EXPECT_EQ(mInfo->OriginalApplicationName.Get() + mInfo->OriginalFileName.Get(), "");
    EXPECT_EQ(mInfo->LastSavedDateTimeGmt.Get(), nyxDateTime());
    EXPECT_EQ(mInfo->DocumentEmbeddedUrl.Get(), nyxURI());
}

TEST_F(DocumentInfo, CopiesEverythingIntoItsOwnProperties)
{
    Fill(*mInfo);
    // A property added at run time has to travel along with the built-in ones.
    KNyxProperty::Create(mInfo, "Studio", DTString).Set(KString("North"));
    KNyxDocumentInfo* assigned = KNyxDocumentInfo::Create(mManager, "other");
    *assigned = *mInfo;
    // Assignment, instance and copy must all give the same result. Each copy is then written to,
    // which would change the source if an instance still shared its values.
    KNyxDocumentInfo* copies[] = {assigned, mInfo->TypedClone(nullptr, KNyxObject::eCloneInstance),
                                  mInfo->TypedClone(nullptr, KNyxObject::eCloneCopy)};
    for (KNyxDocumentInfo* copy : copies) {
        EXPECT_EQ(copy->mTitle, "Chair");
        EXPECT_EQ(copy->OriginalFileName.Get(), "chair.max");
        EXPECT_EQ(copy->LastSavedDateTimeGmt.Get(), mInfo->LastSavedDateTimeGmt.Get());
        EXPECT_EQ(copy->FindProperty("Studio").Get<KString>(), "North");
        copy->OriginalFileName.Set("stool.max");
    }
    EXPECT_EQ(mInfo->OriginalFileName.Get(), "chair.max");
}

TEST_F(DocumentInfo, ForgetsAThumbnailThatWasDestroyed)
{
    KNyxThumbnail* thumbnail = KNyxThumbnail::Create(mManager, "");
    mInfo->SetSceneThumbnail(thumbnail);
    KNyxDocumentInfo* copy = mInfo->TypedClone(nullptr, KNyxObject::eCloneCopy);
    // Copying passes on the pointer and makes no second thumbnail. When the thumbnail is
    // destroyed, both records must therefore drop it.
    EXPECT_EQ(copy->GetSceneThumbnail(), thumbnail);
    thumbnail->Destroy();
    EXPECT_EQ(mInfo->GetSceneThumbnail(), nullptr);
    EXPECT_EQ(copy->GetSceneThumbnail(), nullptr);
}
