#pragma once

#include "nyxfilesdk/base/containers/ordered_map.h"
#include "nyxfilesdk/documents/bindings/binding_table.h"
#include "nyxfilesdk/objects/values/value_convert.h"

namespace nyxsdk_cm_infra
{

/// Computes a value for an object. Its entries say where the inputs come from, each by its destination name:
/// from a property of the object, a constant of the implementation or another operator. A function, found by
/// its name, does the rest.
class NYXSDK_API KNyxBindingOperator : public KNyxBindingTableBase
{
    NYX_OBJECT_CLASS(KNyxBindingOperator, KNyxBindingTableBase)

public:
    static constexpr const char* sFunctionName = "FunctionName";
    static constexpr const char* sTargetName = "TargetName";
    static constexpr const char* sDefaultFunctionName = "";
    static constexpr const char* sDefaultTargetName = "";

    KStringProperty FunctionName; // the function is made once: a later change has no effect on it
    KStringProperty TargetName;   // by which the implementation and its entries find the operator

    /// What an operator computes. Functions have no state.
    class NYXSDK_API Function
    {
    public:
        virtual ~Function() = default;
        /// Makes the value, which the caller frees with nyxDestroy. It may succeed without a value, and fail
        /// with one: begin with a null pointer, and free what is not null.
        virtual bool Evaluate(const KNyxBindingOperator* op, const KNyxObject* object, ENyxType* type,
                              void** value) const = 0;
        /// Finds the input that gives a result and, with setObject, stores it in the object's properties. The
        /// index chooses among several such inputs.
        virtual bool ReverseEvaluate(const KNyxBindingOperator* op, const KNyxObject* target,
                                     const void* result, void** value, ENyxType* type, bool setObject,
                                     int index) const = 0;
    };

    /// Makes functions of one class.
    class NYXSDK_API FunctionCreatorBase
    {
    public:
        /// Valid as long as the process runs.
        virtual const char* GetFunctionName() const = 0;
        /// The caller deletes it.
        virtual Function* CreateFunction() const = 0;

    protected:
        ~FunctionCreatorBase() = default;
    };

    /// Makes functions of a class with a static text FunctionName.
    template <class T>
    class FunctionCreator : public FunctionCreatorBase
    {
    public:
        const char* GetFunctionName() const override { return T::FunctionName; }
        Function* CreateFunction() const override { return new T; }
    };

    /// The functions of the whole process by their names.
    class NYXSDK_API FunctionRegistry
    {
    public:
        /// The creator must live until it is taken out. A name that is there keeps its creator.
        static void RegisterFunctionCreator(const FunctionCreatorBase& creator);
        /// Takes out the creator's name, whoever registered it.
        static void UnregisterFunctionCreator(const FunctionCreatorBase& creator);
        /// Null when there is none of that name.
        static const FunctionCreatorBase* FindCreator(const char* name);

        static KMap<const char*, const FunctionCreatorBase*, KCharCompare> sRegistry;
    };

    // The library's own functions. The first manager registers them, the last one takes them out.
    static void RegisterFunctions();
    static void UnregisterFunctions();

    // What functions read their inputs with.

    /// Makes the value of an input, as Function::Evaluate does. False for an input that is missing, that is
    /// bound to nothing, or that depends on this operator's own result.
    bool EvaluateEntry(const KNyxObject* object, const char* entryName, ENyxType* type, void** value) const;
    /// Leaves the result alone when there is no value or when it can't be converted.
    template <KNyxValue T>
    bool EvaluateEntry(const KNyxObject* object, const char* entryName, T* result) const
    {
        ENyxType type = eUndefined;
        void* value = nullptr;
        const bool isEvaluated = EvaluateEntry(object, entryName, &type, &value);
        if (isEvaluated && value)
            nyxConvertValue(result, GetValueType<T>(), value, type);
        FreeEvaluationResult(type, value);
        return isEvaluated;
    }
    /// The object's property that an input is bound to. False, with the property as it was, for an input that
    /// comes from elsewhere.
    bool GetEntryProperty(const KNyxObject* object, const char* entryName, KNyxProperty& property) const;

    /// Copies the entries and the properties, but neither the name nor the function.
    KNyxBindingOperator& operator=(const KNyxBindingOperator& other);
    /// An instance shares the properties and has no entries; a copy has no name.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;

    using KNyxObject::Evaluate;
    // As the functions of the same names do. False without a function.
    bool Evaluate(const KNyxObject* object, ENyxType* type, void** value) const;
    bool ReverseEvaluate(const KNyxObject* object, const void* result, void** value, ENyxType* type,
                         bool setObject, int index) const;
    static void FreeEvaluationResult(ENyxType type, void* value);

    /// Makes the function unless there is one. False when none has the name.
    bool InstantiateFunction() const;

private:
    mutable std::unique_ptr<Function> mFunction; // made when it is first needed
    mutable bool mIsEvaluating = false;
};

} // namespace nyxsdk_cm_infra
