/*
 * Tests how previews are chosen, shared and released. The preview manager picks a generator
 * through registered factories, and the generator then hands out preview objects that several
 * generators with the same target may have in common. Generators defined here make a fresh object
 * per preview and can release other previews from inside their hooks, so pointer comparisons show
 * what was shared and what was made anew. Weak pointers, taken before a release or a destruction,
 * show afterwards which objects have ended.
 */
#include "nyxfilesdk/scene/shading/shading_object.h"
#include "nyxfilesdk/utilities/images/image.h"
#include "nyxfilesdk/utilities/previews/thumbnail_generator.h"
#include "tests/objects/manager_test.h"

#include <algorithm>

using namespace nyxsdk_cm_infra;

namespace
{

using Weak = KNyxWeakPointer<KNyxObject>;
// Previews come back as pointers to const, while the weak pointer is built from a non-const one,
// hence the cast. The object itself is not changed by it.
Weak Watch(const KNyxObject* object) { return const_cast<KNyxObject*>(object); }

/// A host's generator without a class of its own.
class KPlainGenerator : public KNyxImageWidgetPreviewGenerator
{
public:
    // The using declarations below make the two setters public, so that tests can call them on a
    // generator directly.
    KPlainGenerator(KNyxSdkManager& manager, const char* name)
        : KNyxImageWidgetPreviewGenerator(manager, name)
    {}
    using KNyxPreviewGenerator::SetSwatchScene;
    using KNyxPreviewGenerator::SetTarget;

    // Previews to release from within the hooks, while another release is still running. Each is
    // used once and then set back to null.
    const KNyxObject* mReleasedOnRelease = nullptr;
    const KNyxObject* mReleasedOnDestroy = nullptr;

protected:
    KNyxObject* GeneratePreview(AbortCallback*) override
    {
        // A new object for each call, so two equal pointers prove that a preview was shared and
        // not generated again.
        return KNyxObject::Create(GetNyxSdkManager(), "");
    }
    bool SpecificReleasePreview(const KNyxObject*) override
    {
        // The field is cleared before the nested call. That call can enter this hook again, where
        // it then finds null instead of the same preview, which ends the recursion.
        ReleasePreview(std::exchange(mReleasedOnRelease, nullptr));
        return true;
    }
    bool SpecificDestroyPreview(KNyxObject* preview) override
    {
        // The nested release runs before the base class destroys the outer preview, so the set of
        // previews changes in the middle of that destruction.
        ReleasePreview(std::exchange(mReleasedOnDestroy, nullptr));
        return KNyxPreviewGenerator::SpecificDestroyPreview(preview);
    }
};

// Adds nothing but a class id. With it the manager can create the generator by class, and
// generators of this kind can share their previews.
class KHostGenerator : public KPlainGenerator
{
    NYX_OBJECT_CLASS(KHostGenerator, KPlainGenerator)
};
kNyxClassId KHostGenerator::ClassId;

// Gives the generator it creates its own name, so a test can read from GetName() which factory was
// chosen. Clearing mAccepts makes it decline, so that the search has to go on to another factory.
struct KNamingFactory : KNyxPreviewGeneratorFactory
{
    KNamingFactory(const char* name) : mName(name) {}
    bool CanGeneratePreviewFor(const KNyxObject*, KNyxPreviewDescriptor) override { return mAccepts; }
    KNyxPreviewGenerator* CreateSpecificPreviewGenerator(const KNyxObject* object,
                                                         KNyxPreviewDescriptor) override
    {
        return KNyxObjectThumbnailGenerator::Create(object->GetNyxSdkManager(), mName);
    }

    const char* mName;
    bool mAccepts = true;
};

class Previews : public ManagerTest
{
protected:
    Previews()
    {
        // Has to happen before MakeGenerator, which creates the generator through this class id.
        mManager->RegisterNyxClass<KHostGenerator>("KHostGenerator",
                                                   KNyxImageWidgetPreviewGenerator::ClassId);
    }

    KHostGenerator* MakeGenerator(const KNyxObject* target)
    {
        // The cast is unchecked and relies on the manager creating the class that the constructor
        // registered under this id.
        auto* generator = static_cast<KHostGenerator*>(mManager->CreateClass(KHostGenerator::ClassId, ""));
        generator->SetTarget(target);
        return generator;
    }

    KNyxPreviewManager& mPreviews = mManager->GetPreviewManager();
    const KNyxPreviewDescriptor mThumbnail = KNyxThumbnailGeneratorFactory::kThumbnailPreview;
};

} // namespace

TEST_F(Previews, OrdersFactoriesByClassAndIndex)
{
    constexpr int kHighest = KNyxPreviewManager::kHighestPreviewIndex;
    constexpr int kLowest = KNyxPreviewManager::kLowestPreviewIndex;
    // The parent class has a and b, the derived one c and d. Searches that start at the derived
    // class can therefore show when the parent's factories join in.
    const kNyxClassId parent = KNyxObject::ClassId, own = KNyxObjectMetaData::ClassId;
    KNamingFactory a("a"), b("b"), c("c"), d("d");
    EXPECT_TRUE(mPreviews.RegisterPreviewGeneratorFactory(&b, parent, kHighest));
    // Registered after b but at the lowest index, so a comes before b whatever the order of the
    // calls.
    EXPECT_TRUE(mPreviews.RegisterPreviewGeneratorFactory(&a, parent, kLowest));
    EXPECT_TRUE(mPreviews.RegisterPreviewGeneratorFactory(&c, own, 0));
    EXPECT_TRUE(mPreviews.RegisterPreviewGeneratorFactory(&d, own, kHighest));
    // A factory can be registered once per class, whatever the index. The refused calls leave
    // nothing behind, as the count of 4 below shows.
    EXPECT_FALSE(mPreviews.RegisterPreviewGeneratorFactory(&d, own, 3));
    EXPECT_FALSE(mPreviews.RegisterPreviewGeneratorFactory(&d, own, -1));
    EXPECT_FALSE(mPreviews.RegisterPreviewGeneratorFactory(nullptr, own, 0));
    EXPECT_EQ(mPreviews.GetPreviewGeneratorFactoryCount(own, true), 4);

    const kNyxClassId other = KNyxRawImage::ClassId;
    // Counting recursively, the parent's factories come first: b is at 1 and c at 2. kLowest and
    // kHighest instead mean the ends of the class's own list, here c and d. A class without
    // factories of its own, like the raw image, gets the ends of its parent's list, a and b. An
    // index of 2 without recursion is past the two own factories and gives null, as do a negative
    // index and an empty class id.
    const std::tuple<kNyxClassId, int, bool, KNamingFactory*> cases[] = {
        {own, 0, false, &c},        {own, 2, false, nullptr},    {own, 1, true, &b},
        {own, 2, true, &c},         {own, kLowest, true, &c},    {own, kHighest, true, &d},
        {other, kLowest, true, &a}, {other, kHighest, true, &b}, {other, kHighest, false, nullptr},
        {own, -1, true, nullptr},   {{}, kLowest, true, nullptr}};
    for (auto [classId, index, recursive, factory] : cases)
        EXPECT_EQ(mPreviews.GetPreviewGeneratorFactory(classId, index, recursive), factory) << index;

    KNyxObject* object = Make("");
    // The search starts at the highest index of the object's class, which is d. Once d is
    // unregistered and c declines, it moves to the parent and takes b, its highest. Without
    // recursion it ends with c and finds nothing.
    EXPECT_STREQ(mPreviews.GetPreviewGenerator(object, mThumbnail, true)->GetName(), "d");
    EXPECT_TRUE(mPreviews.UnregisterPreviewGeneratorFactory(&d, own));
    EXPECT_FALSE(mPreviews.UnregisterPreviewGeneratorFactory(&d, own));
    c.mAccepts = false;
    EXPECT_STREQ(mPreviews.GetPreviewGenerator(object, mThumbnail, true)->GetName(), "b");
    EXPECT_FALSE(mPreviews.GetPreviewGenerator(object, mThumbnail, false));
    EXPECT_FALSE(mPreviews.GetPreviewGenerator(nullptr, mThumbnail, true));
}

TEST_F(Previews, ShareAThumbnailUntilItsTargetChanges)
{
    KNyxThumbnailGeneratorFactory factory;
    KNyxObject* target = Make("");
    // The factory looks for the property by its exact name: "Thumbnail" does not count,
    // "thumbnail" does.
    KNyxProperty::Create(target, "Thumbnail", DTString);
    EXPECT_FALSE(factory.CreatePreviewGenerator(target, mThumbnail));
    KNyxProperty property = KNyxProperty::Create(target, "thumbnail", DTString);
    EXPECT_FALSE(factory.CreatePreviewGenerator(target, {"ThumbnailPreview", nullptr}));
    // Descriptors with a null string are unequal even to their like, whereas empty strings compare
    // as usual.
    EXPECT_FALSE(KNyxPreviewDescriptor(nullptr, "") == KNyxPreviewDescriptor(nullptr, ""));
    EXPECT_TRUE(KNyxPreviewDescriptor("", "") == KNyxPreviewDescriptor("", ""));

    KNyxPreviewGenerator* first = factory.CreatePreviewGenerator(target, mThumbnail);
    KNyxPreviewGenerator* second = factory.CreatePreviewGenerator(target, mThumbnail);
    const auto* image = KNyxCast<KNyxRawImage>(first->GetPreview());
    ASSERT_TRUE(image);
    EXPECT_STREQ(image->GetName(), "ThumbnailPreview");
    EXPECT_EQ(std::pair(image->Width.Get(), image->Height.Get()), std::pair(100, 100));
    EXPECT_EQ(second->GetPreview(), image);
    // A swatch scene is part of what makes previews equal, so the same target with a scene gets an
    // image of its own.
    EXPECT_NE(factory.CreatePreviewGenerator(target, mThumbnail, KNyxSwatchScene::Create(mManager, ""))
                  ->GetPreview(),
              image);
    // Changing the property outdates the shared image, and the next GetPreview() yields a
    // different one.
    property.Set(KString("changed"));
    EXPECT_NE(first->GetPreview(), image);

    const Weak watched = Watch(image);
    first->Destroy();
    // Both generators took the image through GetPreview(), so it has two uses. Destroying the
    // first generator gives back neither, and the second may release both: the image survives the
    // first call and ends with the second. Since && evaluates from left to right, the weak pointer
    // is read after the release.
    EXPECT_TRUE(second->ReleasePreview(image) && watched);
    EXPECT_TRUE(second->ReleasePreview(image) && !watched);
    // The image is gone by now, so its pointer is just an address that matches no preview. An
    // object that is no preview and null are refused likewise.
    EXPECT_FALSE(second->ReleasePreview(image) || second->ReleasePreview(target) ||
                 second->ReleasePreview(nullptr));
}

TEST_F(Previews, AreSharedByGeneratorsWithEqualProperties)
{
    KNyxObject* target = Make("");
    KHostGenerator *first = MakeGenerator(target), *second = MakeGenerator(target);
    for (KHostGenerator* generator : {first, second}) {
        // The links lead to two different objects, and yet the generators count as equal. The
        // nested Width, in contrast, is compared by value.
        KNyxProperty::Create(generator, "Link", DTReference).ConnectSrcObject(Make(""));
        KNyxProperty::Create(KNyxProperty::Create(generator, "Size", DTCompound), "Width", DTInteger).Set(64);
    }
    const KNyxObject* preview = first->GetPreview();
    EXPECT_EQ(second->GetPreview(), preview);
    // 32 against 64 in a child of the compound is enough to separate the two generators.
    second->FindPropertyHierarchical("Size|Width").Set(32);
    EXPECT_NE(second->GetPreview(), preview);
    first->TargetProperty.Set("Diffuse");
    EXPECT_NE(first->GetPreview(), preview);

    KNyxObject* container = Make("");
    // Instances are refused, and a copy is connected to the container given. The copy takes over
    // the TargetProperty but has no preview, although its original has one.
    EXPECT_FALSE(first->Clone(container, KNyxObject::eCloneInstance));
    auto* clone = KNyxCast<KHostGenerator>(first->Clone(container, KNyxObject::eCloneCopy));
    ASSERT_EQ(container->GetSrcObject(), clone);
    EXPECT_STREQ(clone->TargetProperty.Get(), "Diffuse");
    EXPECT_FALSE(clone->GetPreview());
}

TEST_F(Previews, OfAGeneratorWithoutAClassAreNotShared)
{
    EXPECT_FALSE(KNyxImageWidgetPreviewGenerator::Create(mManager, ""));
    // Built directly because no class id is registered for this type. The manager therefore has to
    // be told of the object in a separate step.
    auto* generator =
        static_cast<KPlainGenerator*>(KNyxClassPattern::New<KPlainGenerator>(*mManager, "", nullptr, "", ""));
    mManager->RegisterObject(generator);
    generator->SetTarget(Make(""));
    // The same generator and target, asked four times, without any sharing between the results.
    const Weak first = Watch(generator->GetPreview()), second = Watch(generator->GetPreview()),
               third = Watch(generator->GetPreview()), fourth = Watch(generator->GetPreview());
    ASSERT_TRUE(first && first != second);

    // The host releases others meanwhile, and so moves the ids.
    generator->mReleasedOnRelease = first;
    // While the second preview is being released, the hook releases the first. Both must end, and
    // the entries of the third and fourth must stay right although others were removed meanwhile.
    EXPECT_TRUE(generator->ReleasePreview(second));
    EXPECT_TRUE(!first && !second && third && fourth);
    generator->mReleasedOnDestroy = third;
    // The same from the destroy hook: the third preview goes while the fourth is being destroyed.
    EXPECT_TRUE(generator->ReleasePreview(fourth));
    EXPECT_TRUE(!third && !fourth);
}

TEST_F(Previews, OutlastAnyOrderOfDestruction)
{
    // The first four values are also indices into objects below, so both must keep the same order.
    // eRelease has no object and is handled before the array is read.
    enum { eTarget, eSwatch, ePreview, eGenerator, eRelease };
    // Must start sorted: next_permutation then goes through all 5! = 120 orders and reports found
    // as false when it wraps round to this one.
    int order[] = {eTarget, eSwatch, ePreview, eGenerator, eRelease};
    do {
        KNyxObject* target = Make("");
        KNyxSwatchScene* swatch = KNyxSwatchScene::Create(mManager, "");
        // The other generator is not part of the order, so there is always one left to release the
        // preview with.
        KHostGenerator *generator = MakeGenerator(target), *other = MakeGenerator(target);
        generator->SetSwatchScene(swatch);
        const KNyxObject* preview = generator->GetPreview();
        // An earlier step may already have ended an object, so later steps look at the weak
        // pointer before they call Destroy().
        const Weak objects[] = {target, swatch, Watch(preview), generator};
        for (int step : order) {
            if (step == eRelease)
                EXPECT_TRUE(other->ReleasePreview(preview) && !objects[ePreview]);
            else if (objects[step])
                objects[step]->Destroy();
        }
        // By now the target is destroyed in every order, and a generator without a target has no
        // preview.
        EXPECT_FALSE(other->GetPreview());
    } while (std::ranges::next_permutation(order).found);

    // A new object, most likely at the address of the old one, gets a preview of its own. So does a target
    // that has lost its preview. The manager ends with all of them in use.
    KNyxObject* target = Make("");
    const KNyxObject* preview = MakeGenerator(target)->GetPreview();
    target->Destroy();
    KHostGenerator* generator = MakeGenerator(Make(""));
    const Weak next = Watch(generator->GetPreview());
    EXPECT_NE(next, preview);
    next->Destroy();
    EXPECT_TRUE(generator->GetPreview());
}
