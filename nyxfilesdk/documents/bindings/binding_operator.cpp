/*
 * Evaluates binding operators: finds the function an operator names, lets it compute a value from
 * the operator's entries, and bounds the recursion between operators. Evaluate makes the function
 * on first use from the registry and calls it; the function reads its inputs through
 * EvaluateEntry, which takes them from the object, from the constants of the implementation or
 * from Evaluate of another operator. The functions must be registered for this to work. A value
 * that comes back belongs to the caller, who can release it with FreeEvaluationResult.
 */
#include "nyxfilesdk/documents/bindings/binding_operator.h"

#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/objects/properties/property_table.h"
#include "nyxfilesdk/platform/library.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxBindingOperator)

namespace
{

// Operators evaluate each other within their functions, which takes room on the stack. When each uses several
// others, the work for one result also grows with every layer, beyond all bounds.
constexpr int kMaxNesting = 200;
// The nesting limit alone wouldn't do. When each operator uses the next one twice, 14 layers
// already ask for 16,383 evaluations.
constexpr int kMaxEvaluations = 10'000;
// Both counters are per thread, so work on one thread doesn't use up the limits of another.
thread_local int gNesting = 0;
thread_local int gEvaluations = 0; // since the outermost one began

/// Invalid when there is none, or when it refers to other properties in place of a value.
KNyxProperty FindBoundProperty(const KNyxProperty& parent, const KNyxBindingTableEntry& entry)
{
    const KNyxProperty property = parent.FindHierarchical(entry.GetSource());
    return property.GetPropertyDataType() == DTReference ? KNyxProperty() : property;
}

} // namespace

// The registry

KMap<const char*, const KNyxBindingOperator::FunctionCreatorBase*, KCharCompare>
    KNyxBindingOperator::FunctionRegistry::sRegistry;

// The registry holds the address of the creator and of its name, so both must live until the entry
// is removed.
void KNyxBindingOperator::FunctionRegistry::RegisterFunctionCreator(const FunctionCreatorBase& creator)
{
    platform::KeepLibraryOf(creator.GetFunctionName()); // which the map keeps
    sRegistry.Insert(creator.GetFunctionName(), &creator);
}

void KNyxBindingOperator::FunctionRegistry::UnregisterFunctionCreator(const FunctionCreatorBase& creator)
{
    // Goes by the name alone, whichever creator is registered under it.
    sRegistry.Remove(creator.GetFunctionName());
}

const KNyxBindingOperator::FunctionCreatorBase*
KNyxBindingOperator::FunctionRegistry::FindCreator(const char* name)
{
    // A null name finds nothing and never reaches the comparison of strings.
    const auto* record = name ? sRegistry.Find(name) : nullptr;
    return record ? record->GetValue() : nullptr;
}

// The operator

static constexpr KNyxPropertyRow kProperties[] = {
    {PropertyMember<&KNyxBindingOperator::FunctionName>, KNyxBindingOperator::sFunctionName, &DTString,
     KNyxBindingOperator::sDefaultFunctionName},
    {PropertyMember<&KNyxBindingOperator::TargetName>, KNyxBindingOperator::sTargetName, &DTString,
     KNyxBindingOperator::sDefaultTargetName},
};

bool KNyxBindingOperator::ConstructProperties(bool forceSet)
{
    KNyxBindingTableBase::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kProperties, forceSet);
}

KNyxBindingOperator& KNyxBindingOperator::operator=(const KNyxBindingOperator& other)
{
    KNyxBindingTableBase::operator=(other);
    CopyPropertiesFrom(other);
    return *this;
}

KNyxObject* KNyxBindingOperator::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type, EInstanceData::eNone, "");
}

bool KNyxBindingOperator::InstantiateFunction() const
{
    // Looked up only while there is no function yet, then kept. A failed lookup leaves nothing
    // behind, so a function that is registered later is found by the next call.
    const FunctionCreatorBase* creator =
        mFunction ? nullptr : FunctionRegistry::FindCreator(FunctionName.Get());
    if (creator)
        mFunction.reset(creator->CreateFunction());
    return mFunction != nullptr;
}

bool KNyxBindingOperator::Evaluate(const KNyxObject* object, ENyxType* type, void** value) const
{
    // Only the outermost evaluation starts a new count; nested ones add to it.
    if (gNesting == 0)
        gEvaluations = 0;
    // The flag stops an operator that reaches itself through its entries, which would otherwise
    // recurse until the nesting limit. The function is made last, once the other conditions hold.
    if (!object || !type || !value || mIsEvaluating || gNesting == kMaxNesting ||
        gEvaluations == kMaxEvaluations || !InstantiateFunction())
        return false;
    ++gEvaluations;
    mIsEvaluating = true;
    ++gNesting;
    const bool isEvaluated = mFunction->Evaluate(this, object, type, value);
    // Nesting and flag go back, so the operator can be used again by the next input. The count
    // stays, since it limits the work as a whole and not its depth.
    --gNesting;
    mIsEvaluating = false;
    return isEvaluated;
}

bool KNyxBindingOperator::ReverseEvaluate(const KNyxObject* object, const void* result, void** value,
                                          ENyxType* type, bool setObject, int index) const
{
    // Value and type are left for the function to check. This call itself isn't counted, but
    // operators that it evaluates for its inputs are.
    return object && result && InstantiateFunction() &&
           mFunction->ReverseEvaluate(this, object, result, value, type, setObject, index);
}

void KNyxBindingOperator::FreeEvaluationResult(ENyxType type, void* value)
{
    // The type must be the one that came with the value, as it decides how the value is destroyed.
    if (value)
        nyxDestroy(type, value);
}

bool KNyxBindingOperator::EvaluateEntry(const KNyxObject* object, const char* entryName, ENyxType* type,
                                        void** value) const
{
    const KNyxBindingTableEntry* entry = GetEntryForDestination(entryName);
    if (!object || !type || !value || !entry)
        return false;
    const std::string_view entryType = entry->GetEntryType(true);
    KNyxProperty property;
    // Properties need nothing but the object. Constants and other operators are found through the
    // implementation, so an operator outside of one can't use them.
    if (entryType == KNyxPropertyEntryView::sEntryType) {
        property = FindBoundProperty(object->GetRootProperty(), *entry);
    } else if (const auto* implementation = GetDstObject<KNyxImplementation>()) {
        if (entryType == KNyxOperatorEntryView::sEntryType) {
            const KNyxBindingOperator* input = implementation->GetOperatorByTargetName(entry->GetSource());
            return input && input->Evaluate(object, type, value);
        }
        if (entryType == KNyxConstantEntryView::sEntryType)
            property = FindBoundProperty(implementation->GetConstants(), *entry);
    }

    // A source that wasn't found, or an entry type not handled above, arrives here with an invalid
    // property and fails at the test below.
    const ENyxType valueType = property.GetPropertyDataType().GetType();
    void* made = nyxCreate(valueType); // null for a compound and for no property
    if (!made)
        return false;
    // Read in the property's own type, so nothing is converted. The caller's type and value are
    // written only after this, so a failure here leaves them alone.
    property.Get(made, valueType);
    *type = valueType;
    *value = made;
    return true;
}

bool KNyxBindingOperator::GetEntryProperty(const KNyxObject* object, const char* entryName,
                                           KNyxProperty& property) const
{
    const KNyxBindingTableEntry* entry = GetEntryForDestination(entryName);
    // Only entries bound to the object itself have a property that the way back can write to.
    if (!object || !entry || KString::ViewOf(KNyxPropertyEntryView::sEntryType) != entry->GetEntryType(true))
        return false;
    const KNyxProperty found = FindBoundProperty(object->GetRootProperty(), *entry);
    if (found.IsValid())
        property = found;
    return found.IsValid();
}

} // namespace nyxsdk_cm_infra
