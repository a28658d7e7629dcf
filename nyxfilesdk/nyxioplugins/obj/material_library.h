#pragma once

#include "nyxfilesdk/nyxioplugins/common/named_files.h"
#include "nyxfilesdk/nyxioplugins/common/notices.h"
#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/shading/surface_material.h"
#include "nyxfilesdk/scene/shading/texture.h"

#include <deque>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

class KNyxScene;

/// What becomes of the coordinates of a picture.
struct KObjPlacement
{
    double scale[3] = {1, 1, 1}, offset[3] = {};
};

/// The materials of all libraries (MTL files) that an OBJ file names. Objects are made when they are first
/// asked for; those that nothing uses in the end are destroyed with this.
class KObjMaterials
{
public:
    KObjMaterials(KNyxScene& scene, const KString& objFile);
    ~KObjMaterials();

    /// Reads what a "mtllib" line names: one file, else one for each word. False when any is missing, and no
    /// library that is called like the OBJ file takes its place.
    bool OpenLibrary(std::string_view names);
    bool HasLibrary() const { return !mLibraries.empty(); }

    /// The number of the material that a "usemtl" line names; -1 for none.
    int Find(std::string_view name);
    /// Whether any material that was found has a texture.
    bool HasFoundTexture() const { return mHasFoundTexture; }
    /// A line for the pictures that are missing, as far as textures were made, and for each kind that the
    /// materials have besides the one of their colour, and for glow.
    KString DescribeLosses() const;

    KNyxSurfaceMaterial* GetMaterial(int number);
    /// Surfaces have their directions exchanged, and so get a texture of their own that exchanges them too.
    enum ETextureFor { eMesh, eSurface };
    /// Null for a material without one.
    KNyxTexture* GetTexture(int number, ETextureFor user);

private:
    using KColor = KNyxSurfaceMaterial::KColorValue;

    struct KDefinition
    {
        void Read(std::string_view keyword, std::string_view rest);

        KString name; // by which it was first found
        std::optional<KColor> ambient, diffuse, specular;
        std::optional<double> shininess, opacity, dissolve; // the last is what "d" said
        int illumination = 2;
        KString picture, folder;
        KObjPlacement placement;
        std::set<std::string> passedOver; // keywords

        KNyxWeakPointer<KNyxSurfaceMaterial> material;
        KNyxWeakPointer<KNyxTexture> textures[2];
    };

    /// Numbers by name. The first of equal names counts, and the exact name before one in another case.
    struct KNames
    {
        void Add(std::string_view name, int number);
        int Find(std::string_view name) const;

        std::unordered_map<KString, int> exact, folded;
    };

    bool Open(std::string_view name);
    bool Read(const KString& path);

    KNyxScene& mScene;
    KNyxSdkManager& mManager;
    KString mFolder, mOwnLibrary; // of the OBJ file
    KNamedFiles mFiles;
    std::set<std::pair<uint64_t, uint64_t>> mLibraries; // by device and index
    std::deque<KDefinition> mDefinitions;
    KNames mWholeNames, mFirstWords;
    bool mHasFoundTexture = false;
    KNotice mMissingPictures{kMissingPicturesText};
    std::map<std::string, KNotice> mNotices; // of the materials that were found, by keyword
};

} // namespace nyxsdk_cm_infra
