#pragma once

#include "nyxfilesdk/base/api.h"

namespace nyxsdk_cm_infra
{

/// What an animated channel holds. Each kind is one object, so kinds are compared by their addresses. A value
/// is a block of doubles or one KTime.
class NYXSDK_API KDataType
{
public:
    /// The name must outlive the type. With add, KDataTypeGet finds the type for the rest of the process.
    KDataType(const char* name, bool add);
    KDataType(const KDataType&) = default;
    KDataType& operator=(const KDataType&) = default;
    virtual ~KDataType() = default;

    // These return false, with nothing written, for a type that is of no root kind.
    virtual bool Init(void* value) const;
    virtual bool Set(const char* text, void* value) const;
    virtual bool Get(char* buffer, int size, const void* value) const;
    /// Null when the members have no names, "?" for a member that the kind lacks.
    virtual const char* GetMemberName(int index) const;

    const char* GetName() const { return mName; }
    /// In bytes.
    int SizeOf() const { return mSize; }
    /// The count of doubles in a value; 0 for a time.
    int GetMemberCount() const { return mMemberCount; }
    /// The root kind.
    KDataType* GetBaseDataType() const { return mBase; }
    KDataType* GetMemberDataType() const;
    /// Whether the values are whole numbers.
    bool IsOrdinal() const;
    /// Times are compared without the tolerance.
    bool IsEqual(const void* a, const void* b, double tolerance) const;

    /// All types in the order of their names.
    static KDataType* smDataTypes[50];
    static int smDataTypesCount;

protected:
    /// Member names have one letter each and a zero byte between them. Without a base the type is its own,
    /// once it is added.
    constexpr KDataType(const char* name, int size, int memberCount, const char* memberNames, KDataType* base)
        : mSize(size), mMemberCount(memberCount), mName(name), mBase(base), mMemberNames(memberNames)
    {}
    void Add();

private:
    int mSize = 0;
    int mMemberCount = 0;
    const char* mName;
    KDataType* mBase = this;
    const char* mMemberNames = nullptr;
};

/// Null for a name that no type has. "Trigger" is another name of "Action".
NYXSDK_API KDataType* KDataTypeGet(const char* name);
/// By the place in the order of names; null when it is out of range.
NYXSDK_API KDataType* KDataTypeGet(int index);
NYXSDK_API int KDataTypeGetCount();

/// Values of doubles. As text, several stand in braces.
class NYXSDK_API KDataTypeOfDoubles : public KDataType
{
public:
    bool Init(void* value) const override;
    /// When it fails, the members before the fault have their new values.
    bool Set(const char* text, void* value) const override;
    bool Get(char* buffer, int size, const void* value) const override;

protected:
    using KDataType::KDataType;
};

template <int count>
class KDataTypeOf : public KDataTypeOfDoubles
{
protected:
    static constexpr KDataType* DataType = nullptr; // the root kinds are their own base
    constexpr KDataTypeOf(const char* name, const char* memberNames, KDataType* base)
        : KDataTypeOfDoubles(name, count * int(sizeof(double)), count, memberNames, base)
    {}
};

class NYXSDK_API KDataTypeOfTime : public KDataType
{
public:
    bool Init(void* value) const override;
    bool Set(const char* text, void* value) const override;
    bool Get(char* buffer, int size, const void* value) const override;

protected:
    static constexpr KDataType* DataType = nullptr;
    constexpr KDataTypeOfTime(const char* name, const char* memberNames, KDataType* base)
        : KDataType(name, 8, 0, memberNames, base)
    {}
};

/// The kinds. A host's own type of a kind is found by its name, too; DataType is the library's.
#define NYX_DATA_TYPE(Class, Root, memberNames)                                                              \
    class NYXSDK_API Class : public Root                                                                     \
    {                                                                                                        \
    public:                                                                                                  \
        static KDataType* const DataType;                                                                    \
        explicit Class(const char* name) : Root(name, memberNames, Root::DataType) { Add(); }                \
                                                                                                             \
    protected:                                                                                               \
        static constexpr const char* kMemberNames = memberNames;                                             \
        constexpr Class(const char* name, const char* names, KDataType* base) : Root(name, names, base) {}   \
    };

// clang-format off
NYX_DATA_TYPE(KDataTypeNumber,               KDataTypeOf<1>,    nullptr)
NYX_DATA_TYPE(KDataTypeTime,                 KDataTypeOfTime,   "")
NYX_DATA_TYPE(KDataTypeVector,               KDataTypeOf<3>,    "x\0y\0z")
NYX_DATA_TYPE(KDataTypeVector4,              KDataTypeOf<4>,    "x\0y\0z\0w")
NYX_DATA_TYPE(KDataTypeMatrix,               KDataTypeOf<16>,   nullptr)

NYX_DATA_TYPE(KDataTypeReal,                 KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeInteger,              KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeFloat,                KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeAction,               KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeIntensity,            KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeConeAngle,            KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeFog,                  KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeShape,                KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeFieldOfView,          KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeFieldOfViewX,         KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeFieldOfViewY,         KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeOpticalCenterX,       KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeOpticalCenterY,       KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeRoll,                 KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeCameraIndex,          KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeTimeWarp,             KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeVisibility,           KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeBool,                 KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeEnum,                 KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeOcclusion,            KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeWeight,               KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeIKReachTranslation,   KDataTypeNumber,   nullptr)
NYX_DATA_TYPE(KDataTypeIKReachRotation,      KDataTypeNumber,   nullptr)

NYX_DATA_TYPE(KDataTypeColor,                KDataTypeVector,   "r\0g\0b")
NYX_DATA_TYPE(KDataTypeTranslationUV,        KDataTypeVector,   "U\0V\0?")
NYX_DATA_TYPE(KDataTypeScalingUV,            KDataTypeVector,   "U\0V\0?")
NYX_DATA_TYPE(KDataTypeColorHSB,             KDataTypeVector,   "H\0S\0B")
NYX_DATA_TYPE(KDataTypeTranslation,          KDataTypeVector,   "x\0y\0z")
NYX_DATA_TYPE(KDataTypeScaling,              KDataTypeVector,   "x\0y\0z")
NYX_DATA_TYPE(KDataTypeRotation,             KDataTypeVector,   "x\0y\0z")
NYX_DATA_TYPE(KDataTypeLclTranslation,       KDataTypeVector,   "x\0y\0z")
NYX_DATA_TYPE(KDataTypeLclScaling,           KDataTypeVector,   "x\0y\0z")
NYX_DATA_TYPE(KDataTypeLclRotation,          KDataTypeVector,   "x\0y\0z")
NYX_DATA_TYPE(KDataTypeOrientation,          KDataTypeVector,   "x\0y\0z")
NYX_DATA_TYPE(KDataTypeLookAt,               KDataTypeVector,   "x\0y\0z")

NYX_DATA_TYPE(KDataTypeColorAndAlpha,        KDataTypeVector4,  "r\0g\0b\0a")
NYX_DATA_TYPE(KDataTypeQuaternion,           KDataTypeVector4,  "x\0y\0z\0w")
NYX_DATA_TYPE(KDataTypeLclQuaternion,        KDataTypeVector4,  "x\0y\0z\0w")

NYX_DATA_TYPE(KDataTypeMatrixTranslation,    KDataTypeMatrix,   nullptr)
NYX_DATA_TYPE(KDataTypeMatrixScaling,        KDataTypeMatrix,   nullptr)
NYX_DATA_TYPE(KDataTypeMatrixRotation,       KDataTypeMatrix,   nullptr)
NYX_DATA_TYPE(KDataTypeMatrixTransformation, KDataTypeMatrix,   nullptr)
// clang-format on
#undef NYX_DATA_TYPE

} // namespace nyxsdk_cm_infra
