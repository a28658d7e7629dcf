#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <set>

// What writers tell of all that their formats can't hold, in the message of the export.

namespace nyxsdk_cm_infra
{

class KNyxGeometry;
class KNyxNode;
class KNyxObject;
class KNyxScene;
class KNyxSurfaceMaterial;
class KNyxTakeNodeContainer;
struct KBakedMesh;

/// One line of a message: for how many objects it holds, and the names of the first ones.
class KNotice
{
public:
    explicit KNotice(const KString& text) : mText(text) {}

    /// An object counts once.
    void Add(const char* name, const KNyxObject* object = nullptr)
    {
        if (object && !mObjects.insert(object).second)
            return;
        if (++mCount <= kMostNames)
            mNames += KString(mCount > 1 ? ", \"" : "\"") + name + "\"";
    }
    /// A name counts once.
    void AddOnce(const KString& name)
    {
        if (mOnce.insert(name).second)
            Add(name);
    }
    bool IsEmpty() const { return mCount == 0; }
    /// Empty without a name.
    KString GetLine() const
    {
        return IsEmpty() ? KString()
                         : mText + " (" + mCount + "): " + mNames + (mCount > kMostNames ? ", ...\n" : "\n");
    }

private:
    static constexpr int kMostNames = 5;

    KString mText;
    KString mNames;
    int mCount = 0;
    std::set<const KNyxObject*> mObjects;
    std::set<KString> mOnce;
};

constexpr const char* kLostTexturesText = "Not written: textures that have no place";
constexpr const char* kMissingPicturesText = "Not found: pictures";

/// Adds the names of the takes in which the object, which may be null, has keys, or keys at different times.
enum EKeys { eAnyKeys, eMotion };
void ListTakesWithKeys(const KNyxTakeNodeContainer* object, EKeys keys, std::set<KString>& names);
/// Adds the textures of a material for which a format has no place. It has that many places, all of them for
/// textures of the main channel.
void NoteOtherTextures(const KNyxSurfaceMaterial& material, size_t placeCount, KNotice& notice);
/// Adds the textures in the layers of a geometry that no look of its baked mesh, which may be null, has.
void NoteLayerTextures(const KNyxGeometry& geometry, const KBakedMesh* baked, KNotice& notice);
/// A line for axes other than those of formats that have y up and are right-handed.
KString DescribeLostAxes(const KNyxScene& scene);
/// A line for a unit other than the centimetre.
KString DescribeLostUnit(const KNyxScene& scene);
/// A line for the nodes with several attributes, of which formats write the default one.
KString DescribeLostAttributes(KNyxScene& scene);
/// Lines for the meshes with colors, and with more texture coordinates than the one set that formats have.
KString DescribeLostLayers(KNyxScene& scene);
/// A line for the hidden nodes, which a format can only show.
KString DescribeShownNodes(KNyxNode& root);
/// A line for the meshes and materials whose names lose letters: formats of text have those of ASCII alone.
KString DescribeLostNames(KNyxScene& scene);
/// A line for each kind of object that formats of plain polygons can't hold.
KString DescribeLostNodes(KNyxScene& scene);

} // namespace nyxsdk_cm_infra
