#pragma once

#include "nyxfilesdk/nyxioplugins/common/notices.h"
#include "nyxfilesdk/nyxioplugins/common/picture_copies.h"
#include "nyxfilesdk/nyxioplugins/common/text_writer.h"
#include "nyxfilesdk/utilities/renaming/unique_names.h"

#include <map>

namespace nyxsdk_cm_infra
{

class KNyxSurfaceMaterial;

/// Writes the material library beside an OBJ file: one material for each pair of a scene's material and a
/// texture, with a copy of the picture.
class KObjMaterialWriter
{
public:
    KObjMaterialWriter(const KString& objPath, KString& message);

    /// Without its folder.
    const KString& GetFileName() const { return mFileName; }
    KTextWriter& GetFile() { return mOut; }
    /// The name of the pair, which is written at its first use. A null material is the default one. Of a
    /// second texture, which lies over the first, there is no more than a notice.
    const KString& Use(const KNyxSurfaceMaterial* material, const KNyxTexture* texture,
                       const KNyxTexture* second = nullptr);
    void NoteLayers(const KNyxGeometry& geometry, const KBakedMesh& baked)
    {
        NoteLayerTextures(geometry, &baked, mLostTextures);
    }
    /// What the library has no place for.
    KString DescribeLosses() const
    {
        return mLostTextures.GetLine() + mLostPlaces.GetLine() + mLostGlow.GetLine();
    }

private:
    void WriteValues(const KNyxSurfaceMaterial& material);

    KString mFileName;
    KTextWriter mOut;
    KPictureCopies mPictures;
    KUniqueNames mNames;
    std::map<std::pair<const KNyxSurfaceMaterial*, const KNyxTexture*>, KString> mPairs;
    std::set<const KNyxSurfaceMaterial*> mMaterials; // of the pairs
    KNotice mLostTextures{kLostTexturesText};
    KNotice mLostPlaces{"Not written: how textures are scaled, turned and moved"};
    KNotice mLostGlow{"Not written: the glow of materials"};
};

/// The name of the library beside an OBJ file.
KString GetLibraryName(const KString& objPath);
/// A name as one word. Objects of other documents have not passed the scene's renaming.
KString MakeObjWord(const char* name);

} // namespace nyxsdk_cm_infra
