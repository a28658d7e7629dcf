/*
 * Keeps a list of blend modes in step with the textures connected into a layered texture.
 * ConnecNotify does this work as connections come and go, and the accessors and the comparison
 * rely on position i in the list belonging to source texture i.
 */
#include "nyxfilesdk/scene/shading/layered_texture.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxLayeredTexture)

bool KNyxLayeredTexture::SetTextureBlendMode(int index, EBlendMode mode)
{
    // A negative index turns into a huge size_t, so one comparison rejects both ends of the range.
    // Negative modes are refused as well.
    if (size_t(index) >= mBlendModes.size() || mode < 0)
        return false;
    mBlendModes[size_t(index)] = mode;
    return true;
}

bool KNyxLayeredTexture::GetTextureBlendMode(int index, EBlendMode& mode) const
{
    if (size_t(index) >= mBlendModes.size())
        return false;
    mode = mBlendModes[size_t(index)];
    return true;
}

bool KNyxLayeredTexture::operator==(const KNyxLayeredTexture& other) const
{
    if (mBlendModes != other.mBlendModes)
        return false;
    // The lists are equal in length here, so one count serves both sides. Textures are compared by
    // pointer: two separate textures with equal contents still differ.
    for (int i = 0; i < int(mBlendModes.size()); ++i) {
        if (GetSrcObject<KNyxTexture>(i) != other.GetSrcObject<KNyxTexture>(i))
            return false;
    }
    return true;
}

KNyxLayeredTexture& KNyxLayeredTexture::operator=(const KNyxLayeredTexture& other)
{
    KNyxTexture::operator=(other);
    return *this;
}

KNyxObject* KNyxLayeredTexture::Clone(KNyxObject* container, ECloneType type) const
{
    return type == eCloneInstance ? CloneObject(*this, container, type) : nullptr;
}

bool KNyxLayeredTexture::ConnecNotify(const KNyxConnectEvent& event)
{
    bool result = KNyxTexture::ConnecNotify(event);
    // Only whole objects connected into this object's root property are layers; a connection to
    // any other property leaves the modes alone.
    if (event.GetDst() != GetRootProperty() || !event.GetSrc().IsRoot())
        return result;
    const auto* texture = KNyxCast<KNyxTexture>(event.GetSrc().GetNyxObject());
    if (texture && event.GetType() == eConnected) {
        // The count already includes the new texture, so the list grows at its end and the modes
        // set earlier stay. With modes for 2 textures and a third connected, entry 2 becomes
        // eTranslucent.
        mBlendModes.resize(size_t(GetSrcObjectCount<KNyxTexture>()), eTranslucent);
    } else if (texture && event.GetType() == eDisconnecting) {
        // All of them leave from one end or from the other.
        int index = GetSrcObject<KNyxTexture>(0) == texture ? 0 : int(mBlendModes.size()) - 1;
        // The texture must still be among the sources at this point, because its position tells
        // which mode to drop. The search runs downwards and ends at -1 if it finds nothing.
        while (index >= 0 && GetSrcObject<KNyxTexture>(index) != texture)
            --index;
        // An index of -1 becomes a huge size_t and fails this test, so nothing is erased for a
        // texture that wasn't found.
        if (size_t(index) < mBlendModes.size())
            mBlendModes.erase(mBlendModes.begin() + index);
    }
    return result;
}

} // namespace nyxsdk_cm_infra
