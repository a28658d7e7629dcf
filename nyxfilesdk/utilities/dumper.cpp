/*
 * Writes an object or property as an indented outline and walks what hangs under it without
 * recursion. KOutline keeps the open items on a stack, where each entry remembers how far its own
 * walk has come. Write asks the top entry for its next item: if there is one, Open writes it and
 * may push it, else the top entry is closed and popped. The stack's depth also sets the
 * indentation, so the order of writing, pushing and popping decides the layout.
 */
#include "nyxfilesdk/utilities/dumper.h"

#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/platform/file_system.h"

#include <algorithm>
#include <cinttypes>
#include <unordered_set>
#include <vector>

namespace nyxsdk_cm_infra
{

namespace
{

constexpr char kIndentation[] = ". . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . "
                                ". . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . ";
constexpr int kMostIndentation = 134;
static_assert(sizeof(kIndentation) == kMostIndentation + 1);

/// The object that the property is the root of; null for other properties.
const KNyxObject* GetObjectOf(const KNyxProperty& property)
{
    return property.IsRoot() ? property.GetNyxObject() : nullptr;
}

/// One dump. An item is an object, which goes by its root property, or a property.
class KOutline
{
public:
    KOutline(std::FILE* file, const KNyxDumperOptions& options)
        : mFile(file), mOptions(options), mItemsLeft(options.mMaxItems)
    {}

    void Write(const KNyxProperty& top)
    {
        Open({top});
        while (!mOpen.empty()) {
            // The item is a copy, and hasNested is set before Open, since Open may push to mOpen:
            // that changes what back() is and can move the entries.
            if (const KItem next = TakeNext(mOpen.back()); next.property.IsValid()) {
                mOpen.back().hasNested = true;
                Open(next);
            } else {
                Close();
            }
        }
    }

private:
    struct KItem
    {
        KNyxProperty property;
        const char* label = "";
    };
    enum EStage { eReferenceTo, eImplementations, eSources, eChildren };
    struct KOpenItem
    {
        KNyxProperty property;
        EStage stage;
        int index = 0;           // within the stage
        KNyxProperty child = {}; // the next one
        bool hasNested = false;
    };

    void Open(const KItem& item)
    {
        const KNyxObject* object = GetObjectOf(item.property);
        // Only objects enter mWritten, so the null of a plain property isn't found there, and
        // object can be used below whenever wasWritten is true.
        const bool wasWritten = mWritten.contains(object);
        // Such an item gets a single line and isn't pushed, so the walk goes on with its parent's
        // next item. An item that is only over the limit shows 0 for its number.
        if (wasWritten || mItemsLeft <= 0) {
            BeginLine(item.label);
            if (mOptions.mShowNumbers)
                std::fprintf(mFile, "%" PRIu64, wasWritten ? object->GetUniqueID() : 0);
            else if (const KNyxObject* owner = item.property.GetNyxObject())
                std::fputs(owner->GetName(), mFile);
            return;
        }
        --mItemsLeft;
        if (object) {
            // Goes in before anything below the object is walked, so a way back to it from there
            // ends instead of going round.
            mWritten.insert(object);
            WriteObject(*object, item.label);
        } else {
            WriteProperty(item.property, item.label);
        }
        // Pushed after its line is written, so that line is indented by its parents alone. A plain
        // property skips the stages that are for objects.
        mOpen.push_back({item.property, object ? eReferenceTo : eSources});
    }

    /// The next item below an open one; an invalid one after the last.
    KItem TakeNext(KOpenItem& open)
    {
        const KNyxProperty& property = open.property;
        const KNyxObject* next = nullptr;
        switch (open.stage) {
        case eReferenceTo:
            open.stage = eImplementations;
            if (mOptions.mFollowReferences && (next = property.GetNyxObject()->GetReferenceTo()))
                return {next->GetRootProperty(), "reference-to -> "};
            [[fallthrough]];
        case eImplementations:
            // The index rises only below the limit: with a limit of 2, the indices 0 and 1 are
            // asked for. A null ends the stage sooner.
            if (open.index < mOptions.mMaxImplementations &&
                (next = property.GetDstObject<KNyxImplementation>(open.index++)))
                return {next->GetRootProperty(), "implementation -> "};
            if (mOptions.mBindingEntries > 0)
                WriteBindings(KNyxCast<KNyxBindingTableBase>(property.GetNyxObject()));
            open.stage = eSources;
            open.index = 0;
            [[fallthrough]];
        case eSources:
            if (open.index < mOptions.mMaxConnections &&
                (next = property.GetSrcObject<KNyxObject>(open.index++)))
                return {next->GetRootProperty(), "connect-to -> "};
            open.stage = eChildren;
            open.index = 0;
            open.child = property.GetChild();
            [[fallthrough]];
        case eChildren:
            // Hands out the current child and keeps its sibling for the next call.
            if (open.index++ < mOptions.mMaxChildren && open.child.IsValid())
                return {std::exchange(open.child, open.child.GetSibling())};
        }
        return {};
    }

    void Close()
    {
        const bool hasNested = mOpen.back().hasNested;
        // Popped first, so that a brace on its own line stands as deep as the item that it closes.
        mOpen.pop_back();
        if (hasNested)
            BeginLine("}");
        else
            std::fputs(" }", mFile);
    }

    void WriteObject(const KNyxObject& object, const char* label)
    {
        // Both forms fill a margin of eight characters, which BeginLine leaves blank; a longer
        // number shifts its line to the right.
        if (mOptions.mShowNumbers)
            std::fprintf(mFile, "\n%-8" PRIu64, object.GetUniqueID());
        else
            std::fprintf(mFile, "\n%.8s", kIndentation);
        std::fprintf(mFile, "%.*s%s%s [%s] ", GetIndentation(), kIndentation, label, object.GetName(),
                     object.GetClassId().GetName());
        if (const KNyxDocument* document = mOptions.mShowDocument ? object.GetDocument() : nullptr)
            std::fprintf(mFile, "<%s>", document->GetName());
        std::fputs(" {", mFile);
    }

    void WriteProperty(const KNyxProperty& property, const char* label)
    {
        const ENyxType type = property.GetPropertyHandle().GetType();
        KString value;
        if (type == eBlob)
            value = "<blob>";
        else if (type != eReference)
            value = property.Get<KString>();
        BeginLine(label);
        std::fprintf(mFile, "%s [%s] { %s", property.GetName(), property.GetPropertyDataType().GetName(),
                     value.Buffer());
    }

    void WriteBindings(const KNyxBindingTableBase* table)
    {
        for (size_t i = 0; table && i < table->GetEntryCount(); ++i) {
            const KNyxBindingTableEntry& entry = table->GetEntry(i);
            BeginLine(entry.GetSource());
            std::fprintf(mFile, " [%s] <=> %s [%s]", entry.GetEntryType(true), entry.GetDestination(),
                         entry.GetEntryType(false));
        }
    }

    /// A line without a number in its margin.
    void BeginLine(const char* text)
    {
        std::fprintf(mFile, "\n        %.*s%s", GetIndentation(), kIndentation, text);
    }

    int GetIndentation() const
    {
        // Multiplied in 64 bits, as a large width times the depth can exceed an int. Width 2 gives
        // 6 for three open items and stays at 134 from 67 on. A negative width becomes 0, because
        // printf ignores a negative precision and would write the whole string.
        return int(std::clamp<int64_t>(mOptions.mIndentWidth * int64_t(mOpen.size()), 0, kMostIndentation));
    }

    std::FILE* mFile;
    const KNyxDumperOptions& mOptions;
    int mItemsLeft;
    std::vector<KOpenItem> mOpen; // the outermost first
    std::unordered_set<const KNyxObject*> mWritten;
};

} // namespace

KNyxDumper::KNyxDumper(const char* path, const char* mode)
{
    // A shared_ptr calls the deleter it was given even for a null pointer, so fclose is set only
    // for a file that was opened.
    if (std::FILE* file = path && mode ? platform::OpenStream(path, mode) : nullptr)
        mFile.reset(file, [](std::FILE* opened) { std::fclose(opened); });
}

KNyxDumper::KNyxDumper(std::FILE* stream) : mFile(stream, [](std::FILE*) {}) {}

void KNyxDumper::Dump(const KNyxObject* object, const KNyxDumperOptions& options)
{
    Dump(KNyxProperty::GetRootOf(object), options);
}

void KNyxDumper::Dump(const KNyxProperty& property, const KNyxDumperOptions& options)
{
    if (mFile && property.IsValid())
        KOutline(mFile.get(), options).Write(property);
}

} // namespace nyxsdk_cm_infra
