#pragma once

#include "nyxfilesdk/geometry/layers/layer_element_array.h"
#include "nyxfilesdk/objects/values/data_type.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNyxLayer;
class KNyxLayerContainer;
class KNyxStream;
class KNyxSurfaceMaterial;
class KNyxTexture;

/// One kind of data that varies over a geometry, such as its normals. The mapping mode says what there is one
/// value for, the reference mode where the value stands: in the direct array, or wherever the index array
/// points to. Elements are made by the Create of their class and belong to a container; a layer shows them.
class NYXSDK_API KNyxLayerElement
{
public:
    enum EMappingMode : int {
        eNoMapping,
        eByControlPoint,
        eByPolygonVertex,
        eByPolygon,
        eByEdge,
        eAllSame,
    };
    enum EReferenceMode : int {
        eDirect,
        eIndex, // into something outside the element, such as the materials of the node
        eIndexToDirect,
    };

    /// A place in a layer. Each texture channel has one for its textures and one for its texture coordinates;
    /// those of the diffuse channel are eUVs.
    enum ELayerElementType : int {
        eNoElement,
        eNormals,
        eBinormals,
        eTangents,
        eMaterials,
        ePolygonGroups,
        eUVs,
        eVertexColors,
        eSmoothing,
        eVertexCrease,
        eEdgeCrease,
        eUserData,
        eVisibility,
        eDiffuseTextures,
        eEmissiveTextures,
        eEmissiveFactorTextures,
        eAmbientTextures,
        eAmbientFactorTextures,
        eDiffuseFactorTextures,
        eSpecularTextures,
        eNormalMapTextures,
        eSpecularFactorTextures,
        eShininessTextures,
        eBumpTextures,
        eTransparentTextures,
        eTransparencyFactorTextures,
        eReflectionTextures,
        eReflectionFactorTextures,
        eDisplacementTextures,
        eElementTypeCount,
        eFirstTextureChannel = eDiffuseTextures,
    };
    static constexpr bool IsTextureChannel(ELayerElementType type)
    {
        return type >= eFirstTextureChannel && type < eElementTypeCount;
    }

    EMappingMode GetMappingMode() const { return mMappingMode; }
    void SetMappingMode(EMappingMode mode) { mMappingMode = mode; }
    EReferenceMode GetReferenceMode() const { return mReferenceMode; }
    void SetReferenceMode(EReferenceMode mode) { mReferenceMode = mode; }
    /// Whether the direct array holds the values.
    bool UsesDirectArray() const { return mReferenceMode != eIndex; }
    bool UsesIndexArray() const { return mReferenceMode != eDirect; }

    const char* GetName() const { return mName; }
    void SetName(const char* name) { mName = name; }
    const KNyxDataType* GetType() const { return mType; }
    /// The data type is not owned.
    void SetType(const KNyxDataType* type) { mType = type; }
    /// Null for an element that belongs to nobody yet.
    KNyxLayerContainer* GetOwner() const { return mOwner; }
    /// The only way to end an element. All layers lose it.
    void Destroy();

    /// The arrays, whatever the element's class.
    KNyxLayerElementArray& GetDirectArray() { return *mDirectArray; }
    const KNyxLayerElementArray& GetDirectArray() const { return *mDirectArray; }
    KNyxLayerElementArrayTemplate<int>& GetIndexArray() { return *mIndexArray; }
    const KNyxLayerElementArrayTemplate<int>& GetIndexArray() const { return *mIndexArray; }

    /// False when neither array could be cleared.
    bool Clear();
    /// Gives a direct element indices that point to each of its values in turn. False for others.
    bool ConvertDirectToIndexToDirect();
    /// Changes what the indices are mapped by: from polygons to polygon vertices alone. Returns 1 when the
    /// mapping is that already or now, -1 when there is no such change, 0 when it can't be done.
    int RemapIndexTo(EMappingMode mapping);
    /// For changes to the geometry's parts: part i takes over the value of the former part sources[i], or
    /// zero when there was none.
    virtual void Rearrange(std::span<const int> sources);

    virtual int MemorySize() const;
    // Both return false when the stream gives out. Pointers are only good in the same process.
    virtual bool ContentWriteTo(KNyxStream& stream) const;
    virtual bool ContentReadFrom(const KNyxStream& stream);

    // The classes compare and copy their arrays as well.
    bool operator==(const KNyxLayerElement& other) const;
    KNyxLayerElement& operator=(const KNyxLayerElement& other);

protected:
    friend class KNyxLayer;
    friend class KNyxLayerContainer;

    KNyxLayerElement() = default;
    KNyxLayerElement(const KNyxLayerElement&) = delete;
    virtual ~KNyxLayerElement() = default;
    void Destruct() { delete this; }
    /// Moves the element from its owner's list to the new one's.
    virtual void SetOwner(KNyxLayerContainer* owner);
    virtual void AllocateArrays() = 0;

    template <class Element>
    static Element* New(KNyxLayerContainer* owner, const char* name, const KNyxDataType& type)
    {
        auto* element = new Element;
        static_cast<KNyxLayerElement*>(element)->Init(owner, name, type);
        return element;
    }
    bool HasSameArrays(const KNyxLayerElement& other) const;
    /// Copies the arrays that the other element's reference mode uses, and the modes.
    void CopyArraysFrom(const KNyxLayerElement& other);
    /// Comes after a copy of the direct array.
    virtual void CopyOrigin(const KNyxLayerElement& /*other*/) {}
    /// Sets those pointers of the direct array to null that lead to no living object.
    virtual void DropLostReferences(std::span<void*> /*references*/) const {}
    // What all classes store behind their values
    bool WriteIndicesAndModes(KNyxStream& stream) const;
    bool ReadIndicesAndModes(const KNyxStream& stream);

    std::unique_ptr<KNyxLayerElementArray> mDirectArray;
    std::unique_ptr<KNyxLayerElementArrayTemplate<int>> mIndexArray;

private:
    void Init(KNyxLayerContainer* owner, const char* name, const KNyxDataType& type);

    EMappingMode mMappingMode = eNoMapping;
    EReferenceMode mReferenceMode = eDirect;
    KString mName;
    const KNyxDataType* mType = nullptr;
    KNyxLayerContainer* mOwner = nullptr;
    int mPlaceInOwner = -1;
    std::vector<KNyxLayer*> mLayers; // that show it, once for each place
};

/// An element with values of type T. Assignment leaves name, data type and owner as they are.
template <class T>
class KNyxLayerElementTemplate : public KNyxLayerElement
{
public:
    KNyxLayerElementArrayTemplate<T>& GetDirectArray()
    {
        return static_cast<KNyxLayerElementArrayTemplate<T>&>(*mDirectArray);
    }
    const KNyxLayerElementArrayTemplate<T>& GetDirectArray() const
    {
        return static_cast<const KNyxLayerElementArrayTemplate<T>&>(*mDirectArray);
    }

    bool operator==(const KNyxLayerElementTemplate& other) const
    {
        return HasSameArrays(other) && KNyxLayerElement::operator==(other);
    }
    KNyxLayerElementTemplate& operator=(const KNyxLayerElementTemplate& other)
    {
        CopyArraysFrom(other);
        return *this;
    }

protected:
    KNyxLayerElementTemplate() = default;
    void AllocateArrays() override
    {
        ENyxType type = GetType() ? GetType()->GetType() : eUndefined;
        mDirectArray = std::make_unique<KNyxLayerElementArrayTemplate<T>>(type);
        mIndexArray = std::make_unique<KNyxLayerElementArrayTemplate<int>>();
    }
};

/// Each element class begins with this. What follows it is public.
#define NYX_LAYER_ELEMENT_CLASS(Class)                                                                       \
public:                                                                                                      \
    /** The container becomes the owner; it may be null. */                                                  \
    static Class* Create(KNyxLayerContainer* owner, const char* name);                                       \
                                                                                                             \
private:                                                                                                     \
    friend class KNyxLayerElement;                                                                           \
    Class() = default;                                                                                       \
    ~Class() override = default;                                                                             \
                                                                                                             \
public:

class NYXSDK_API KNyxLayerElementNormal : public KNyxLayerElementTemplate<KNyxVector4>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementNormal)
};

class NYXSDK_API KNyxLayerElementBinormal : public KNyxLayerElementTemplate<KNyxVector4>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementBinormal)
};

class NYXSDK_API KNyxLayerElementTangent : public KNyxLayerElementTemplate<KNyxVector4>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementTangent)
};

class NYXSDK_API KNyxLayerElementPolygonGroup : public KNyxLayerElementTemplate<int>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementPolygonGroup)
};

class NYXSDK_API KNyxLayerElementUV : public KNyxLayerElementTemplate<KNyxVector2>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementUV)
};

class NYXSDK_API KNyxLayerElementVertexColor : public KNyxLayerElementTemplate<KNyxColor>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementVertexColor)
};

class NYXSDK_API KNyxLayerElementVisibility : public KNyxLayerElementTemplate<bool>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementVisibility)
};

/// Always direct.
class NYXSDK_API KNyxLayerElementSmoothing : public KNyxLayerElementTemplate<int>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementSmoothing)
    void SetReferenceMode(EReferenceMode) {}
};

/// Always direct.
class NYXSDK_API KNyxLayerElementCrease : public KNyxLayerElementTemplate<double>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementCrease)
    void SetReferenceMode(EReferenceMode) {}
};

/// Each index is the place of a material in the node. The direct array mirrors the materials of the owner's
/// first node: after each change that node gets its materials, and their order, from the array. It keeps all
/// that it had.
class NYXSDK_API KNyxLayerElementMaterial : public KNyxLayerElementTemplate<KNyxSurfaceMaterial*>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementMaterial)
    class NYXSDK_API LayerElementArrayProxy : public KNyxLayerElementArrayTemplate<KNyxSurfaceMaterial*>
    {
    public:
        explicit LayerElementArrayProxy(ENyxType type);
        void SetContainer(KNyxLayerContainer* container);
    };

    /// False while the direct array only shows the materials of the geometry's first node.
    bool WasGivenMaterials() const;
    /// The instance has no effect.
    virtual void SetInstance(int /*instance*/) {}
    bool ContentWriteTo(KNyxStream& stream) const override;

protected:
    void SetOwner(KNyxLayerContainer* owner) override;
    virtual void SetOwner(KNyxLayerContainer* owner, int /*instance*/) { SetOwner(owner); }
    void AllocateArrays() override;
    void CopyOrigin(const KNyxLayerElement& other) override;
    void DropLostReferences(std::span<void*> references) const override;
};

/// The textures of one channel, which lie over those of the layers before. One that is destroyed becomes
/// null.
class NYXSDK_API KNyxLayerElementTexture : public KNyxLayerElementTemplate<KNyxTexture*>
{
    NYX_LAYER_ELEMENT_CLASS(KNyxLayerElementTexture)
    enum EBlendMode : int { eTranslucent, eAdd, eModulate, eModulateTwice, eMaximum };

    EBlendMode GetBlendMode() const { return mBlendMode; }
    void SetBlendMode(EBlendMode mode) { mBlendMode = mode; }
    double GetAlpha() const { return mAlpha; }
    /// Brings alpha into the range from 0 to 1.
    void SetAlpha(double alpha);

    int MemorySize() const override;
    bool ContentWriteTo(KNyxStream& stream) const override;
    bool ContentReadFrom(const KNyxStream& stream) override;

protected:
    void SetOwner(KNyxLayerContainer* owner) override;
    void AllocateArrays() override;
    void DropLostReferences(std::span<void*> references) const override;

private:
    EBlendMode mBlendMode = eTranslucent;
    double mAlpha = 1.0;
};

/// A host's own data: a table with one row for each part of the geometry. A column has a name, and values of
/// type bool, int, float or double; one of any other data type holds nothing. Columns are found by their
/// index or their exact name. The direct array holds the columns.
class NYXSDK_API KNyxLayerElementUserData : public KNyxLayerElementTemplate<void*>
{
public:
    static KNyxLayerElementUserData* Create(KNyxLayerContainer* owner, const char* name, int id,
                                            const KArrayTemplate<KNyxDataType>& dataTypes,
                                            const KArrayTemplate<const char*>& dataNames);
    /// A copy without a name.
    static KNyxLayerElementUserData* Create(KNyxLayerContainer* owner, const KNyxLayerElementUserData& other);

    int GetId() const { return mId; }
    int GetDirectArrayCount() const { return int(mColumns.size()); }
    /// Sets the flag, which may be null, when there is such a column.
    KNyxLayerElementArray* GetDirectArrayVoid(int index, bool* ok = nullptr) const;
    KNyxLayerElementArray* GetDirectArrayVoid(const char* name, bool* ok = nullptr) const;
    KNyxDataType GetDataType(int index) const;
    KNyxDataType GetDataType(const char* name) const;
    /// Null when the index is out of range.
    const char* GetDataName(int index) const;
    /// The count of a column's values; -1 for a column without any.
    int GetArrayCount(int column) const;
    void ResizeAllDirectArrays(int count);
    void RemoveFromAllDirectArrays(int index);
    /// Removes the columns as well.
    void Clear();
    /// Copies the columns and the id; the indices only when both elements use them. The modes stay.
    KNyxLayerElementUserData& operator=(const KNyxLayerElementUserData& other);
    bool operator==(const KNyxLayerElementUserData& other) const;

    void Rearrange(std::span<const int> sources) override;
    int MemorySize() const override;
    bool ContentWriteTo(KNyxStream& stream) const override;
    bool ContentReadFrom(const KNyxStream& stream) override;

private:
    friend class KNyxLayerElement;

    struct KColumn
    {
        KNyxDataType type;
        KString name;
        std::unique_ptr<KNyxLayerElementArray> values; // null for a type that columns can't have
    };

    KNyxLayerElementUserData() = default;
    ~KNyxLayerElementUserData() override = default;
    /// Returns its values.
    KNyxLayerElementArray* AddColumn(const KNyxDataType& type, const KString& name);
    bool HasColumn(int index) const { return size_t(index) < mColumns.size(); }
    int FindColumn(const char* name) const;

    int mId = 0;
    std::vector<KColumn> mColumns;
};

} // namespace nyxsdk_cm_infra
