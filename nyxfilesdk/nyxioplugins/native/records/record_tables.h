#pragma once

#include "nyxfilesdk/nyxioplugins/native/records/property_values.h"
#include "nyxfilesdk/objects/missing_original.h"

#include <functional>
#include <tuple>

namespace nyxsdk_cm_infra
{

// How the records of an object are told: one table for each kind of object, which writes and reads it.
//
//     // clang-format off
//     constexpr KWord kLookWords[] = {{0, "Plain"}, {1, "Framed"}};
//
//     constexpr KField<KNyxRemark> kRemarkFields[] = {
//         // record      what it holds
//         {"Version",    Constant<100>()},
//         {kProperties,  Properties()},
//         {"Position",   Values<&KNyxRemark::SetPosition, &KNyxRemark::GetX, &KNyxRemark::GetY>()},
//         {"Look",       Word<kLookWords, &KNyxRemark::SetLook, &KNyxRemark::GetLook>()},
//         {"Size",       Property<&KNyxRemark::Size>(), eReadEarly},
//         {"Points",     {WritePoints, ReadPoints}},
//         {"OldColor",   {nullptr, ReadOldColor}, 0, kBefore7},
//     };
//     // clang-format on
//     const KRecordBody kRemarkBody = BodyOf<kRemarkFields>();
//
// A row of the table in object_kinds.cpp names the body. The order of the rows is that of the file. For what
// no helper fits, a row has two functions of its own; each does the whole record, or none, or several:
//
//     void WritePoints(KRecordWriter& out, const char* name, KNyxRemark& remark);
//     void ReadPoints(KRecordReader& in, const char* name, KNyxRemark& remark);

/// The two functions of a row. Null for what is only read or only written.
template <class T>
struct KFieldAccess
{
    void (*write)(KRecordWriter& out, const char* name, T& object) = nullptr;
    /// Also runs when there is no such record.
    void (*read)(KRecordReader& in, const char* name, T& object) = nullptr;
    /// Whether both would be written alike. Null for a row that is always written.
    bool (*isSame)(T& a, T& b) = nullptr;
};

enum EFieldFlag : unsigned {
    eReadEarly = 1,  // ahead of the rows without it: what the properties say then wins
    eUnlessSame = 2, // is left out when the object that this one was made from has the same
};

template <class T>
struct KField
{
    using KOwner = T;

    const char* name;
    KFieldAccess<T> access;
    unsigned flags = 0;             // EFieldFlag
    unsigned layouts = kAllLayouts; // that have the record
};

// Helpers that make both functions of a row. They fit any class that has the members, or one below it.
//
// Tables of different files may have one name. GCC 14 then gives the functions that a template makes for them
// one name as well, and the linker takes either for both. So each template that is made for a table also has
// the argument Here, a type that no other place has.

/// Wraps the functions of a helper for the class of the table.
template <class Helper>
struct KAccessMaker
{
    template <class T>
    constexpr operator KFieldAccess<T>() const
    {
        if constexpr (requires(T & object) { Helper::IsSame(object, object); })
            return {Helper::template Write<T>, Helper::template Read<T>, Helper::template IsSame<T>};
        else
            return {Helper::template Write<T>, Helper::template Read<T>};
    }
};

/// Texts are kept as such while they are read.
template <class Getter, class T>
using KGotten = std::conditional_t<std::is_same_v<std::invoke_result_t<Getter, T&>, const char*>, KString,
                                   std::remove_cvref_t<std::invoke_result_t<Getter, T&>>>;

/// Clang gives lambdas of different files one name when a reference binds to them as arguments of templates.
template <auto Function>
constexpr auto CopyOf()
{
    return Function;
}

template <auto Set, auto... Get>
struct KValuesHelper
{
    template <class T>
    static void Write(KRecordWriter& out, const char* name, T& object)
    {
        out.Put(name, std::invoke(CopyOf<Get>(), object)...);
    }
    template <class T>
    static void Read(KRecordReader& in, const char* name, T& object)
    {
        if constexpr (!std::is_null_pointer_v<decltype(Set)>) {
            std::tuple<KGotten<decltype(Get), T>...> values;
            std::apply(
                [&](auto&... value) {
                    if (in.Get(name, value...))
                        std::invoke(CopyOf<Set>(), object, value...);
                },
                values);
        }
    }
    template <class T>
    static bool IsSame(T& a, T& b)
    {
        return ((KGotten<decltype(Get), T>(std::invoke(CopyOf<Get>(), a)) == std::invoke(CopyOf<Get>(), b)) &&
                ...);
    }
};
/// The results of the getters, which are the arguments of the setter. All may be functions that take the
/// object first. Without a setter, nullptr, the record is only written.
template <auto Set, auto... Get>
constexpr KAccessMaker<KValuesHelper<Set, Get...>> Values()
{
    return {};
}

/// A number that is always the same and that nobody reads.
template <int number>
constexpr auto Constant()
{
    return Values<nullptr, [](const auto&) { return number; }>();
}

template <auto absent, auto Set, auto Get>
struct KValueOrHelper : KValuesHelper<Set, Get>
{
    template <class T>
    static void Read(KRecordReader& in, const char* name, T& object)
    {
        KGotten<decltype(Get), T> value = absent;
        in.Get(name, value);
        std::invoke(CopyOf<Set>(), object, value);
    }
};
/// A value that is set to another one when there is no such record.
template <auto absent, auto Set, auto Get>
constexpr KAccessMaker<KValueOrHelper<absent, Set, Get>> ValueOr()
{
    return {};
}

template <auto Member>
struct KMemberHelper
{
    template <class T>
    static void Write(KRecordWriter& out, const char* name, T& object)
    {
        out.Put(name, object.*Member);
    }
    template <class T>
    static void Read(KRecordReader& in, const char* name, T& object)
    {
        in.Get(name, object.*Member);
    }
    template <class T>
    static bool IsSame(T& a, T& b)
    {
        return a.*Member == b.*Member;
    }
};
/// A member that holds the value itself.
template <auto Variable>
constexpr KAccessMaker<KMemberHelper<Variable>> Member()
{
    return {};
}

template <auto Member>
struct KPropertyHelper
{
    template <class T>
    static void Write(KRecordWriter& out, const char* name, T& object)
    {
        out.Put(name, (object.*Member).Get());
    }
    template <class T>
    static void Read(KRecordReader& in, const char* name, T& object)
    {
        auto value = (object.*Member).Get();
        if (in.Get(name, value))
            (object.*Member).Set(value);
    }
    template <class T>
    static bool IsSame(T& a, T& b)
    {
        return (a.*Member).CompareValue(b.*Member);
    }
};
/// A typed property of the object.
template <auto Member>
constexpr KAccessMaker<KPropertyHelper<Member>> Property()
{
    return {};
}

/// Readers drop the first part of a name with "::" in it. This puts an empty one in front.
KString WithPrefix(const char* name);

/// A word that stands for a number in files. The first one of a list also stands for all that is not in it.
struct KWord
{
    int value;
    const char* text;
};
const char* GetWord(std::span<const KWord> words, int value);
int FindWord(std::span<const KWord> words, const char* text, bool ignoreCase = false);

template <const auto& Words, auto Set, auto Get, class Here>
struct KWordHelper
{
    template <class T>
    static void Write(KRecordWriter& out, const char* name, T& object)
    {
        out.Put(name, GetWord(Words, int(std::invoke(CopyOf<Get>(), object))));
    }
    template <class T>
    static void Read(KRecordReader& in, const char* name, T& object)
    {
        KString word;
        if (in.Get(name, word))
            std::invoke(CopyOf<Set>(), object, KGotten<decltype(Get), T>(FindWord(Words, word)));
    }
    template <class T>
    static bool IsSame(T& a, T& b)
    {
        return std::invoke(CopyOf<Get>(), a) == std::invoke(CopyOf<Get>(), b);
    }
};
/// A number that the file tells by a word.
template <const auto& Words, auto Set, auto Get, class Here = decltype([] {})>
constexpr KAccessMaker<KWordHelper<Words, Set, Get, Here>> Word()
{
    return {};
}

template <class Helper>
struct KReadOnlyHelper : Helper
{
    template <class T>
    static void Write(KRecordWriter&, const char*, T&)
    {}
};
/// What another helper reads, without writing it.
template <class Helper>
constexpr KAccessMaker<KReadOnlyHelper<Helper>> ReadOnly(KAccessMaker<Helper>)
{
    return {};
}

inline constexpr const char* kProperties = "Properties70";
/// The block of properties and the flags of the object.
struct KPropertiesHelper
{
    template <class T>
    static void Write(KRecordWriter& out, const char*, T& object)
    {
        WriteProperties(out, object);
        WriteObjectFlags(out, object);
    }
    template <class T>
    static void Read(KRecordReader& in, const char*, T& object)
    {
        ReadProperties(in, object);
        ReadObjectFlags(in, object);
    }
};
constexpr KAccessMaker<KPropertiesHelper> Properties() { return {}; }

// Running a table

template <class T, size_t count>
void WriteFields(KRecordWriter& out, const KField<T> (&fields)[count], std::type_identity_t<T>& object)
{
    T* original = nullptr;
    if constexpr (std::is_base_of_v<KNyxObject, T>)
        original = KNyxCast<T>(out.GetOriginal(object));
    for (const KField<T>& field : fields) {
        if (!out.Is(field.layouts))
            continue;
        bool isSame = original && field.flags & eUnlessSame && field.access.isSame &&
                      field.access.isSame(*original, object);
        if constexpr (std::is_base_of_v<KNyxObject, T>)
            isSame = isSame && !IsRecordKept(object, field.name);
        if (field.access.write && !isSame)
            field.access.write(out, field.name, object);
    }
}

template <class T, size_t count>
void ReadFields(KRecordReader& in, const KField<T> (&fields)[count], std::type_identity_t<T>& object)
{
    for (unsigned turn : {unsigned(eReadEarly), 0u}) {
        for (const KField<T>& field : fields) {
            if (!field.access.read || (field.flags & eReadEarly) != turn || !in.Is(field.layouts))
                continue;
            if constexpr (std::is_base_of_v<KNyxObject, T>) {
                if (field.flags & eUnlessSame && InheritsFromMissing(object) &&
                    in.GetFile().FieldGetInstanceCount(field.name) > 0)
                    KeepRecord(object, field.name);
            }
            field.access.read(in, field.name, object);
        }
    }
}

/// A record whose block has a table of its own.
template <const auto& Fields, class T = typename std::remove_cvref_t<decltype(Fields[0])>::KOwner,
          class Here = decltype([] {})>
constexpr KFieldAccess<T> Block()
{
    return {[](KRecordWriter& out, const char* name, T& object) {
                auto block = out.OpenBlock(name);
                WriteFields(out, Fields, object);
            },
            [](KRecordReader& in, const char* name, T& object) {
                if (auto block = in.OpenBlock(name))
                    ReadFields(in, Fields, object);
            }};
}

/// What the block of an object's record holds.
struct KRecordBody
{
    void (*write)(KRecordWriter& out, KNyxObject& object) = nullptr;
    /// False when the object is not wanted.
    bool (*read)(KRecordReader& in, KNyxObject& object) = nullptr;
    /// For kinds whose class does not follow from their type and subtype alone.
    kNyxClassId (*findClass)(KRecordReader& in) = nullptr;
    /// For kinds that also have objects which files leave out.
    bool (*isWorthRecord)(KNyxObject& object) = nullptr;
    /// For objects whose type name is not their subtype in files.
    KString (*getSubtype)(const KNyxObject& object) = nullptr;
};

/// Writes and reads the body by the table. The kind's other functions are told by their names:
/// BodyOf<kPoseFields>({.getSubtype = GetPoseType})
template <const auto& Fields, class Here = decltype([] {})>
constexpr KRecordBody BodyOf(KRecordBody body = {})
{
    using T = typename std::remove_cvref_t<decltype(Fields[0])>::KOwner;
    body.write = [](KRecordWriter& out, KNyxObject& object) {
        WriteFields(out, Fields, static_cast<T&>(object));
    };
    body.read = [](KRecordReader& in, KNyxObject& object) {
        ReadFields(in, Fields, static_cast<T&>(object));
        return true;
    };
    return body;
}

} // namespace nyxsdk_cm_infra
