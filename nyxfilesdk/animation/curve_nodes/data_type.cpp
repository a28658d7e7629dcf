/*
 * Keeps the table of animation data types, ordered by name, and turns their values to and from
 * text. The built-in types come from one macro list and are constant-initialized, so the table is
 * filled before any dynamic initializer runs. Types that a host constructs enter later through
 * Add, which preserves the order that the lookup by name searches on. A value is memory passed in
 * by the caller; the type object only knows its layout, as doubles or as one KTime, and Init, Set,
 * Get and IsEqual work on it through that.
 */
#include "nyxfilesdk/animation/curve_nodes/data_type.h"

#include "nyxfilesdk/base/text/number_text.h"
#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/fileio/config_file.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <string_view>

namespace nyxsdk_cm_infra
{

namespace
{

/// A library's own type. It is there before anything runs: other static objects ask for types.
template <class Class>
struct KBuiltIn final : Class
{
    // Passes the root's address straight to the protected constexpr constructor. Add is not called
    // on this path, so a built-in type is found only because the macro list also puts it in the
    // table.
    constexpr KBuiltIn(const char* name, KDataType* root) : Class(name, Class::kMemberNames, root) {}
};

// The names have the order of the table.
// clang-format off
#define BUILT_IN_DATA_TYPES(TYPE)                                                                            \
    TYPE(KDataTypeAction,               "Action",                KDataTypeNumber)                            \
    TYPE(KDataTypeBool,                 "Bool",                  KDataTypeNumber)                            \
    TYPE(KDataTypeCameraIndex,          "Camera Index",          KDataTypeNumber)                            \
    TYPE(KDataTypeColor,                "Color",                 KDataTypeVector)                            \
    TYPE(KDataTypeColorAndAlpha,        "ColorAndAlpha",         KDataTypeVector4)                           \
    TYPE(KDataTypeConeAngle,            "Cone angle",            KDataTypeNumber)                            \
    TYPE(KDataTypeEnum,                 "Enum",                  KDataTypeNumber)                            \
    TYPE(KDataTypeFieldOfView,          "FieldOfView",           KDataTypeNumber)                            \
    TYPE(KDataTypeFieldOfViewX,         "FieldOfViewX",          KDataTypeNumber)                            \
    TYPE(KDataTypeFieldOfViewY,         "FieldOfViewY",          KDataTypeNumber)                            \
    TYPE(KDataTypeFloat,                "Float",                 KDataTypeNumber)                            \
    TYPE(KDataTypeFog,                  "Fog",                   KDataTypeNumber)                            \
    TYPE(KDataTypeColorHSB,             "HSB",                   KDataTypeVector)                            \
    TYPE(KDataTypeIKReachRotation,      "IK Reach Rotation",     KDataTypeNumber)                            \
    TYPE(KDataTypeIKReachTranslation,   "IK Reach Translation",  KDataTypeNumber)                            \
    TYPE(KDataTypeInteger,              "Integer",               KDataTypeNumber)                            \
    TYPE(KDataTypeIntensity,            "Intensity",             KDataTypeNumber)                            \
    TYPE(KDataTypeLclQuaternion,        "Lcl Quaternion",        KDataTypeVector4)                           \
    TYPE(KDataTypeLclRotation,          "Lcl Rotation",          KDataTypeVector)                            \
    TYPE(KDataTypeLclScaling,           "Lcl Scaling",           KDataTypeVector)                            \
    TYPE(KDataTypeLclTranslation,       "Lcl Translation",       KDataTypeVector)                            \
    TYPE(KDataTypeLookAt,               "Look at",               KDataTypeVector)                            \
    TYPE(KDataTypeMatrix,               "Matrix",                KDataTypeMatrix)                            \
    TYPE(KDataTypeMatrixRotation,       "Matrix Rotation",       KDataTypeMatrix)                            \
    TYPE(KDataTypeMatrixScaling,        "Matrix Scaling",        KDataTypeMatrix)                            \
    TYPE(KDataTypeMatrixTransformation, "Matrix Transformation", KDataTypeMatrix)                            \
    TYPE(KDataTypeMatrixTranslation,    "Matrix Translation",    KDataTypeMatrix)                            \
    TYPE(KDataTypeNumber,               "Number",                KDataTypeNumber)                            \
    TYPE(KDataTypeOcclusion,            "Occlusion",             KDataTypeNumber)                            \
    TYPE(KDataTypeOpticalCenterX,       "OpticalCenterX",        KDataTypeNumber)                            \
    TYPE(KDataTypeOpticalCenterY,       "OpticalCenterY",        KDataTypeNumber)                            \
    TYPE(KDataTypeOrientation,          "Orientation",           KDataTypeVector)                            \
    TYPE(KDataTypeQuaternion,           "Quaternion",            KDataTypeVector4)                           \
    TYPE(KDataTypeReal,                 "Real",                  KDataTypeNumber)                            \
    TYPE(KDataTypeRoll,                 "Roll",                  KDataTypeNumber)                            \
    TYPE(KDataTypeRotation,             "Rotation",              KDataTypeVector)                            \
    TYPE(KDataTypeScaling,              "Scaling",               KDataTypeVector)                            \
    TYPE(KDataTypeScalingUV,            "Scaling UV",            KDataTypeVector)                            \
    TYPE(KDataTypeShape,                "Shape",                 KDataTypeNumber)                            \
    TYPE(KDataTypeTime,                 "Time",                  KDataTypeTime)                              \
    TYPE(KDataTypeTimeWarp,             "TimeWarp",              KDataTypeNumber)                            \
    TYPE(KDataTypeTranslation,          "Translation",           KDataTypeVector)                            \
    TYPE(KDataTypeTranslationUV,        "Translation UV",        KDataTypeVector)                            \
    TYPE(KDataTypeVector,               "Vector",                KDataTypeVector)                            \
    TYPE(KDataTypeVector4,              "Vector4",               KDataTypeVector4)                           \
    TYPE(KDataTypeVisibility,           "Visibility",            KDataTypeNumber)                            \
    TYPE(KDataTypeWeight,               "Weight",                KDataTypeNumber)
// clang-format on

#define DECLARE(Class, name, Root) extern KBuiltIn<Class> g##Class;
// All objects are declared before the first is defined, because a type may name a root that comes
// later: Action heads the list but takes the address of gKDataTypeNumber.
BUILT_IN_DATA_TYPES(DECLARE)
#define DEFINE(Class, name, Root) constinit KBuiltIn<Class> g##Class(name, &g##Root);
BUILT_IN_DATA_TYPES(DEFINE)

/// The decimals of numbers as text, as the user configured them when the first number was written.
int GetDecimals()
{
    // The setting is read once, so a later change in the file has no effect while the process
    // runs.
    static const int decimals = [] {
        KConfigFile file("@Application.txt");
        int count = 0;
        ParseNumber(file.Get("NumericField", "Decimal", "2"), count);
        // Keeps the precision within 0 to 20 decimals; a configured 25 becomes 20.
        return std::clamp(count, 0, 20);
    }();
    return decimals;
}

// Cuts the text to fit and still returns true, so the caller does not learn of the loss. With a
// size of 4, "12.50" becomes "12." and the terminator.
bool CopyText(char* buffer, int size, std::string_view text)
{
    // A size of zero or less leaves the buffer untouched. Otherwise copy returns the count of
    // characters written, at most size - 1, which is also the index for the terminating zero.
    if (size > 0)
        buffer[text.copy(buffer, size_t(size) - 1)] = 0;
    return true;
}

} // namespace

// Each class has its own DataType, which hides the one inherited from its root. Without it,
// KDataTypeReal::DataType would name the Number object.
#define POINT_TO(Class, name, Root) constinit KDataType* const Class::DataType = &g##Class;
BUILT_IN_DATA_TYPES(POINT_TO)
#define LIST(Class, name, Root) &g##Class,
constinit KDataType* KDataType::smDataTypes[50] = {BUILT_IN_DATA_TYPES(LIST)};
#define COUNT(Class, name, Root) +1
// Expands to a sum of one +1 for each entry, 47 in all, which leaves three of the 50 places for
// types added at run time.
constinit int KDataType::smDataTypesCount = BUILT_IN_DATA_TYPES(COUNT);

// ---- The table

KDataType::KDataType(const char* name, bool add) : mName(name)
{
    if (add)
        Add();
}

void KDataType::Add()
{
    // A host's type built directly on a root kind passes a null base, since KDataTypeOf and
    // KDataTypeOfTime declare DataType as null. Such a type becomes its own base here, before the
    // check for space, so that it has one even when the table is full.
    if (!mBase)
        mBase = this;
    KDataType** end = smDataTypes + smDataTypesCount;
    // With no place left the type stays usable through its address, but neither KDataTypeGet finds
    // it.
    if (end == std::end(smDataTypes))
        return;
    // The upper bound puts a type behind those of the same name, so a lookup by name keeps
    // returning the one that was there first.
    KDataType** place = std::upper_bound(smDataTypes, end, mName, [](const char* name, KDataType* type) {
        return std::strcmp(name, type->mName) < 0;
    });
    *end = this;
    // The new pointer was written behind the last entry; the rotation brings it to its place and
    // moves the later ones up by one. With A and C in the table, B is written third and the
    // rotation gives A, B, C.
    std::rotate(place, end, end + 1);
    ++smDataTypesCount;
}

KDataType* KDataTypeGet(const char* name)
{
    if (!name)
        return nullptr;
    // Tested before the search, so the alias wins even over an added type that is called
    // "Trigger".
    if (std::strcmp(name, "Trigger") == 0)
        return KDataTypeAction::DataType;
    KDataType** end = KDataType::smDataTypes + KDataType::smDataTypesCount;
    // The binary search finds the first entry not less than the name. That may be a different,
    // greater name or the end, hence both tests in the return.
    KDataType** place =
        std::lower_bound(KDataType::smDataTypes, end, name, [](KDataType* type, const char* name) {
            return std::strcmp(type->GetName(), name) < 0;
        });
    return place != end && std::strcmp((*place)->GetName(), name) == 0 ? *place : nullptr;
}

// An index is not a lasting handle. Bool has index 1, but adding a type named "Alpha" puts that
// one at 1 and moves Bool to 2.
KDataType* KDataTypeGet(int index)
{
    return index >= 0 && index < KDataType::smDataTypesCount ? KDataType::smDataTypes[index] : nullptr;
}

int KDataTypeGetCount() { return KDataType::smDataTypesCount; }

// ---- All types

bool KDataType::Init(void*) const { return false; }

bool KDataType::Set(const char*, void*) const { return false; }

bool KDataType::Get(char*, int, const void*) const { return false; }

const char* KDataType::GetMemberName(int index) const
{
    if (!mMemberNames)
        return nullptr;
    // Each letter takes two bytes with its zero, so member 2 of "x\0y\0z" starts at offset 4 and
    // reads as "z", ended by the literal's own terminator.
    return index >= 0 && index < mMemberCount ? mMemberNames + 2 * index : "?";
}

KDataType* KDataType::GetMemberDataType() const
{
    // A vector or matrix answers Number, the type of one of its doubles.
    return this == KDataTypeTime::DataType ? KDataTypeTime::DataType : KDataTypeNumber::DataType;
}

bool KDataType::IsOrdinal() const
{
    // The root cannot answer this, because all six have Number as their root, as Float does. The
    // test is by address, so a host's own type made from one of these classes is not ordinal.
    const KDataType* const ordinals[] = {&gKDataTypeBool, &gKDataTypeAction,      &gKDataTypeInteger,
                                         &gKDataTypeEnum, &gKDataTypeCameraIndex, &gKDataTypeVisibility};
    return std::find(std::begin(ordinals), std::end(ordinals), this) != std::end(ordinals);
}

bool KDataType::IsEqual(const void* a, const void* b, double tolerance) const
{
    // Without double members there is nothing to apply a tolerance to, so the bytes must match
    // exactly.
    if (mMemberCount == 0 || this == KDataTypeTime::DataType)
        return std::memcmp(a, b, size_t(mSize)) == 0;
    auto* first = static_cast<const double*>(a);
    // A difference equal to the tolerance still counts as equal: 1.0 and 1.5 match at 0.5. The
    // negated comparison also accepts a NaN difference, which is what two equal infinities give.
    return std::equal(first, first + mMemberCount, static_cast<const double*>(b),
                      [&](double x, double y) { return !(std::abs(x - y) > tolerance); });
}

// ---- Doubles

bool KDataTypeOfDoubles::Init(void* value) const
{
    std::fill_n(static_cast<double*>(value), GetMemberCount(), 0.0);
    return true;
}

bool KDataTypeOfDoubles::Set(const char* text, void* value) const
{
    std::string_view rest(text);
    auto* members = static_cast<double*>(value);
    int count = GetMemberCount();
    // A single number stands without braces. It is set to zero before parsing, and the result is
    // true whatever the text holds.
    if (count == 1) {
        members[0] = 0;
        ParseNumber(rest, members[0]);
        return true;
    }
    for (int i = 0; i < count; ++i) {
        // Each member is preceded by its own separator, the brace for the first and a comma for
        // the rest. For three members "{1,2}" fails at the third, where the closing brace stands
        // in place of a comma.
        if (!rest.starts_with(i == 0 ? '{' : ','))
            return false;
        rest.remove_prefix(1);
        members[i] = 0;
        size_t length = ParseNumber(rest, members[i]);
        if (length == 0)
            return false;
        rest.remove_prefix(length);
    }
    // Text behind the closing brace is ignored.
    return rest.starts_with('}');
}

bool KDataTypeOfDoubles::Get(char* buffer, int size, const void* value) const
{
    auto* members = static_cast<const double*>(value);
    if (GetMemberCount() == 1)
        return CopyText(buffer, size, KNumberText::Fixed(members[0], GetDecimals()));
    // The whole text is built first and then cut to the buffer, so a short buffer can lose the
    // closing brace, and Set would refuse such text.
    std::string text;
    for (int i = 0; i < GetMemberCount(); ++i) {
        text += i == 0 ? '{' : ',';
        text += KNumberText::Fixed(members[i], GetDecimals());
    }
    return CopyText(buffer, size, text + '}');
}

// ---- Times

bool KDataTypeOfTime::Init(void* value) const
{
    *static_cast<KTime*>(value) = 0;
    return true;
}

bool KDataTypeOfTime::Set(const char* text, void* value) const
{
    // The outcome of the parsing is not passed on; this returns true for any text.
    static_cast<KTime*>(value)->SetTimeString(text);
    return true;
}

bool KDataTypeOfTime::Get(char* buffer, int size, const void* value) const
{
    // GetTimeString is not told the caller's size, so it gets a local array, and CopyText then
    // fits the result into the buffer.
    char text[32];
    return CopyText(buffer, size, static_cast<const KTime*>(value)->GetTimeString(text));
}

} // namespace nyxsdk_cm_infra
