/*
 * Computes the library's binding functions: forward from an object's inputs to a value and, for
 * some, back from a result to an input. An operator calls one of the public classes, which hands
 * the call to the class of the same name in bodies; there KFunction checks the pointers and packs
 * them into a KCall. The body reads its inputs by entry name through the operator, which may
 * evaluate further operators on the way. What it gives is a newly made value that the caller has
 * to destroy. Bodies keep nothing between calls, so a fresh one serves each call.
 */
#include "nyxfilesdk/documents/bindings/binding_functions.h"

#include "nyxfilesdk/math/matrix.h"
#include "nyxfilesdk/objects/values/string_symbol.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"

#include <cmath>

namespace nyxsdk_cm_infra
{
namespace
{

/// What the public classes of the same names do.
namespace bodies
{

using KNumbers = nyxVectorTemplate3<double>;
using KFourNumbers = nyxVectorTemplate4<double>;

constexpr double kRadians = 0.017453292519943295; // in a degree
constexpr double kDegrees = 57.29577951308232;    // in a radian

/// What a function is asked for, with what it needs to answer.
struct KCall
{
    // Everything here is borrowed from the caller, so a KCall must not outlive the call it was
    // made for. Its methods are const and still write the answer, because they change what mType
    // and mValue point to, not the pointers.
    const KNyxBindingOperator& mOperator;
    const KNyxObject& mObject;
    ENyxType* mType;
    void** mValue;
    // For the way back
    const void* mResult = nullptr;
    // Asks the way back to store the input in the object as well, not just to return it.
    bool mSetObject = false;
    // Tells which kind of result was handed in. KDistanceFunction is the one body that looks at
    // it.
    int mIndex = 0;

    template <class T>
    bool Read(const char* input, T& value) const
    {
        return mOperator.EvaluateEntry(&mObject, input, &value);
    }
    /// Hands on an input as it is.
    bool Pass(const char* input) const { return mOperator.EvaluateEntry(&mObject, input, mType, mValue); }

    // Makes a new value with each call and leaves it to the caller, so a body should give once per
    // call. The cast holds because GetValueType<T> picks the type that nyxCreate makes. The answer
    // is true so that Give can end a chain of reads: when a read fails, nothing is made.
    template <class T>
    bool Give(const T& value) const
    {
        *mType = GetValueType<T>();
        *mValue = nyxCreate(*mType);
        *static_cast<T*>(*mValue) = value;
        return true;
    }

    /// The object's property that feeds the input; invalid when it comes from elsewhere.
    KNyxProperty GetProperty(const char* input) const
    {
        // Stays invalid when the lookup fails, since GetEntryProperty assigns it on success alone.
        KNyxProperty property;
        mOperator.GetEntryProperty(&mObject, input, property);
        return property;
    }
    // T must be the type of the result that was handed in, as the pointer doesn't carry it.
    // Forward calls leave mResult null, so this is for Reverse alone.
    template <class T>
    const T& GetResult() const
    {
        return *static_cast<const T*>(mResult);
    }
    /// Gives the input that was found and, when asked to, stores it in the object.
    template <class T>
    bool GiveInput(const char* input, const T& value) const
    {
        // Given before the store is tried, so the caller receives the value, and has to destroy
        // it, even when no property can take it and the answer is false.
        Give(value);
        return !mSetObject || Store(input, value);
    }
    /// False when no property feeds the input. A property may refuse the value.
    template <class T>
    bool Store(const char* input, const T& value) const
    {
        KNyxProperty property = GetProperty(input);
        property.Set(value);
        return property.IsValid();
    }
};

/// Base of all functions here. Most know no way back.
class KFunction : public KNyxBindingOperator::Function
{
public:
    bool Evaluate(const KNyxBindingOperator* op, const KNyxObject* object, ENyxType* type,
                  void** value) const final
    {
        // The fields for the way back keep their defaults here. With the pointers checked once,
        // the bodies can use references and write the answer without tests of their own.
        return op && object && type && value && Evaluate(KCall{*op, *object, type, value});
    }
    // Value comes before type in this signature, the other way round than in Evaluate and in
    // KCall. Both are void pointers or close to it, so mind the order when passing them on.
    bool ReverseEvaluate(const KNyxBindingOperator* op, const KNyxObject* target, const void* result,
                         void** value, ENyxType* type, bool setObject, int index) const final
    {
        return op && target && result && value && type &&
               Reverse(KCall{*op, *target, type, value, result, setObject, index});
    }

protected:
    virtual bool Evaluate(const KCall& call) const = 0;
    // Without an override the way back fails and leaves type and value untouched.
    virtual bool Reverse(const KCall&) const { return false; }
};

// Choices

class KNyxAssignBOF : public KFunction
{
protected:
    // The result has whatever type the input has, since Pass lets the operator write type and
    // value directly.
    bool Evaluate(const KCall& call) const override { return call.Pass("X"); }
};

class KNyxConditionalBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        bool predicate = false;
        const bool isKnown = call.Read("predicate", predicate);
        // A branch is passed on even when the predicate can't be read, yet the answer is then
        // false. So a failure may come with a value, which KNyxSwitchBOF has to reckon with.
        return call.Pass(predicate ? "ifTrue" : "ifFalse") && isKnown;
    }
    // The result is taken as the predicate itself, in the form of an int, not as the value of one
    // of the branches.
    bool Reverse(const KCall& call) const override
    {
        call.GiveInput("predicate", call.GetResult<int>());
        return true;
    }
};

class KNyxSwitchBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        int index = 0;
        if (!call.Read("switch", index))
            return false;
        // A case may fail with a value, which the caller must not get.
        ENyxType type = eUndefined;
        // Kept apart from the call's own outputs, so that these stay untouched until the case has
        // succeeded and default can still fill them.
        void* value = nullptr;
        const bool isKnown =
            call.mOperator.EvaluateEntry(&call.mObject, KString("case_") + index, &type, &value);
        if (value && isKnown) {
            *call.mType = type;
            *call.mValue = value;
        } else if (value) {
            nyxDestroy(type, value);
        }
        // Default serves both when the number has no case and when its case fails. With case_0 and
        // case_1 alone, a switch of 7 ends here.
        return isKnown || call.Pass("default");
    }
    bool Reverse(const KCall& call) const override
    {
        // The type of case_0 decides how the result is read for all cases: as three doubles for a
        // vector, otherwise as a float. The caller must hand in a result of that type.
        const KNyxProperty first = call.GetProperty("case_0");
        if (!first.IsValid())
            return false;
        const bool isVector = first.GetPropertyDataType().GetType() == eVector;
        // With the cases 0.5, 1 and 2, a result of 1 gives 1 as the switch, and a result of 3
        // gives -1.
        call.GiveInput("switch", isVector ? Find<KNumbers>(call) : Find<float>(call));
        return true;
    }

private:
    /// The number of the first case with the result; -1 when there is none.
    template <class T>
    static int Find(const KCall& call)
    {
        // The entry count is an upper bound, as switch and default are counted too. With these two
        // and two cases it is 4, so case_2 and case_3 are also tried, and their reads fail. A gap
        // in the numbers therefore doesn't end the search.
        for (int i = 0; size_t(i) < call.mOperator.GetEntryCount(); ++i) {
            T value = T(std::nanf("")); // which is equal to nothing
            if (call.Read(KString("case_") + i, value) && value == call.GetResult<T>())
                return i;
        }
        return -1;
    }
};

/// Gives a property as a T, even when its value can't be converted: then it is the initial one.
template <class T>
class KExplicitAccessor : public KFunction
{
protected:
    KExplicitAccessor(const char* input, const T& initial) : mInput(input), mInitial(initial) {}

    bool Evaluate(const KCall& call) const override
    {
        const KNyxBindingTableEntry* entry = call.mOperator.GetEntryForDestination(mInput);
        if (!entry)
            return false;
        if (KString::ViewOf(entry->GetEntryType(true)) != KNyxPropertyEntryView::sEntryType)
            return true;
        const KNyxProperty property = call.mObject.FindPropertyHierarchical(entry->GetSource());
        if (!property.IsValid())
            return false;
        T value = mInitial;
        property.Get(&value, GetValueType<T>());
        // The answer is a T whatever type the property has, where Pass would hand on the
        // property's own type.
        return call.Give(value);
    }
    bool Reverse(const KCall&) const override { return true; }

private:
    // Not a copy, so the text must live as long as the function. The derived classes pass
    // literals.
    const char* mInput;
    T mInitial;
};

class KNyxExplicitColorAccessorBOF : public KExplicitAccessor<KFourNumbers>
{
public:
    KNyxExplicitColorAccessorBOF() : KExplicitAccessor("color", {1.0}) {}
};

class KNyxExplicitFloatAccessorBOF : public KExplicitAccessor<float>
{
public:
    KNyxExplicitFloatAccessorBOF() : KExplicitAccessor("float", 0) {}
};

// Arithmetic

/// Two floats become one.
template <auto Combine>
class KFloatFunction : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        float x = 0, y = 0;
        // Y is read only after X succeeded, and a failed read ends the chain before a value is
        // made.
        return call.Read("X", x) && call.Read("Y", y) && call.Give(float(Combine(x, y)));
    }
};

using KNyxAddBOF = KFloatFunction<[](float x, float y) { return x + y; }>;

using KNyxSubstractBOF = KFloatFunction<[](float x, float y) { return x - y; }>;

using KNyxMultiplyBOF = KFloatFunction<[](float x, float y) { return x * y; }>;

using KNyxPowerBOF = KFloatFunction<[](float x, float y) { return std::exp(std::log(x) * y); }>;

class KNyxOneOverXBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        float x = 0;
        // An X of 0 gives an infinity, not a failure.
        return call.Read("X", x) && call.Give(float(1.0 / x));
    }
    bool Reverse(const KCall& call) const override
    {
        // The function is its own inverse: an X of 4 gives 0.25, and 0.25 leads back to 4.
        return call.GiveInput("X", 1 / call.GetResult<float>());
    }
};

/// A distance in metres and a float become a float. With the neutral operand the distance stays as it is.
template <auto Combine, float neutral>
class KDistanceFunction : public KFunction
{
protected:
    // X is brought to metres first, so its unit doesn't affect the result: 250 cm and a Y of 2
    // give 5 as a product and 4.5 as a sum.
    bool Evaluate(const KCall& call) const override
    {
        nyxDistance x;
        float y = 0;
        return call.Read("X", x) && call.Read("Y", y) &&
               call.Give(float(Combine(x.valueAs(KNyxSystemUnit::m), y)));
    }
    /// The result is the distance itself for index 0, and its length in metres for index 1.
    bool Reverse(const KCall& call) const override
    {
        nyxDistance x;
        // The index also settles the type behind the result pointer: a nyxDistance for 0, a float
        // for 1. Reading the wrong one would misread the caller's memory.
        if (call.mIndex == 0) {
            x = call.GetResult<nyxDistance>();
            call.Give(x);
        } else if (call.mIndex != 1) {
            return true;
        } else if (call.Read("X", x)) {
            // The length is turned back into the unit that X has now, so the property keeps its
            // unit. For an X in centimetres, a result of 3 becomes 300 cm, and the caller gets the
            // bare number 300.
            const nyxDistance length(call.GetResult<float>(), KNyxSystemUnit::m);
            const float value = float(length.valueAs(x.unit()));
            x = nyxDistance(value, x.unit());
            call.Give(value);
        } else {
            return false;
        }
        // Y is checked before X is stored, so that the object doesn't end up with a new X beside
        // an old Y. The neutral operand makes the forward way yield the stored distance again: 300
        // cm times 1, or plus 0, is 3 metres.
        return !call.mSetObject ||
               (call.GetProperty("Y").IsValid() && call.Store("X", x) && call.Store("Y", neutral));
    }
};

using KNyxMultiplyDistBOF = KDistanceFunction<[](double x, double y) { return x * y; }, 1.0f>;

using KNyxAddDistBOF = KDistanceFunction<[](double x, double y) { return x + y; }, 0.0f>;

// Two overloads, so that KRadianFunction can be written once for floats and vectors. The product
// is formed in double and narrowed only for the float.
float Scale(float x, double factor) { return float(x * factor); }
KNumbers Scale(const KNumbers& x, double factor) { return {x[0] * factor, x[1] * factor, x[2] * factor}; }

template <class T>
class KRadianFunction : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        T x{};
        // A vector is converted component by component: (180, 90, 0) becomes about (3.1416,
        // 1.5708, 0).
        return call.Read("X", x) && call.Give(Scale(x, kRadians));
    }
    bool Reverse(const KCall& call) const override
    {
        return call.GiveInput("X", Scale(call.GetResult<T>(), kDegrees));
    }
};

using KNyxDegreeToRadian = KRadianFunction<float>;

using KNyxVectorDegreeToVectorRadian = KRadianFunction<KNumbers>;

// Vectors and matrices

class KNyxFloatToVectorBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        float x = 0, y = 0, z = 0;
        return call.Read("X", x) && call.Read("Y", y) && call.Read("Z", z) && call.Give(KNumbers(x, y, z));
    }
};

class KNyxTRSToMatrixBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        KNumbers t, r, s;
        if (call.Read("T", t) && call.Read("R", r) && call.Read("S", s))
            call.Give<nyxVectorTemplate4<KFourNumbers>>(KNyxXMatrix(t, r, s));
        return true;
    }
};

class KNyxSphericalToCartesianBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        float rho = 0, theta = 0, phi = 0;
        bool isYUp = false;
        if (!call.Read("rho", rho) || !call.Read("theta", theta) || !call.Read("phi", phi) ||
            !call.Read("YUp", isYUp))
            return false;
        // Phi is the angle from the Z axis and theta the turn around it, starting at X, both in
        // radians. A rho of 2 with theta 0 and phi a quarter turn gives about (2, 0, 0).
        const float x = rho * std::sin(phi) * std::cos(theta);
        const float y = rho * std::sin(phi) * std::sin(theta);
        const float z = rho * std::cos(phi);
        // Turns the point about the X axis so that Z up becomes Y up: (0, 0, 1) goes to (0, 1, 0).
        // The minus sign keeps it a rotation; without it the scene would be mirrored.
        return call.Give(isYUp ? KNumbers(x, z, -y) : KNumbers(x, y, z));
    }
    /// The way back from a scene in which Z points up.
    bool Reverse(const KCall& call) const override
    {
        const KNumbers& point = call.GetResult<KNumbers>();
        const float x = float(point[0]), y = float(point[1]), z = float(point[2]);
        const float rho = std::sqrt(x * x + y * y + z * z);
        // Gives rho, theta and phi as one vector and stores nothing in the object. For (0, 3, 0)
        // that is 3 and two angles of about 1.5708. The test keeps the origin from a division by
        // zero, and atan2 finds the right quadrant where a plain quotient could not.
        return call.Give(rho > 0 ? KNumbers(rho, std::atan2(y, x), std::acos(z / rho)) : KNumbers());
    }
};

// The scene

class KNyxIsYup : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        const KNyxScene* scene = call.mObject.GetScene();
        const auto* settings = scene ? scene->GetSrcObject<KNyxGlobalSettings>() : nullptr;
        int sign = 0;
        // Fails for an object without a scene, or a scene without settings, instead of assuming an
        // axis. The sign of the up axis plays no part.
        return settings && call.Give(settings->GetAxisSystem().GetUpVector(sign) != KNyxAxisSystem::eZAxis);
    }
};

/// Where the node is that is connected into a property of the object; null without one.
const KNyxXMatrix* FindNodePlace(const KCall& call, const char* input)
{
    auto* node = call.GetProperty(input).GetSrcObject<KNyxNode>();
    return node ? &node->GetGlobalFromCurrentTake(0, KNyxNode::eSourceSet, true) : nullptr;
}

class KNyxNodePositionBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        const KNyxXMatrix* place = FindNodePlace(call, "NodePosition");
        return place && call.Give<KFourNumbers>(place->GetT());
    }
};

/// Where a light on the node shines: down its Y axis.
class KNyxNodeDirectionBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        const KNyxXMatrix* place = FindNodePlace(call, "NodeDirection");
        if (!place)
            return false;
        // Row 1 of the matrix is where the node's Y axis points, with the node's scale in it. The
        // fourth number is 0 because this is a direction, not a point. For a node that is scaled
        // by 3 but not turned, the row (0, 3, 0) becomes (0, -1, 0) once normalized.
        KNyxVector4 direction(-place->Get(1, 0), -place->Get(1, 1), -place->Get(1, 2), 0);
        direction.Normalize();
        return call.Give<KFourNumbers>(direction);
    }
};

class KNyxSymbolIDBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        KString name;
        return call.Read("StringEntry", name) && call.Give(GetId(name));
    }
    bool Reverse(const KCall& call) const override
    {
        // Here the result is a channel number, not an id such as Evaluate gives: 2 becomes the
        // name UVChannel_2. The caller gets the id of that name, while the object gets the name
        // itself.
        const KString name = KString("UVChannel_") + call.GetResult<int>();
        call.Give(GetId(name));
        return !call.mSetObject || call.Store("StringEntry", name);
    }

private:
    // Both directions look names up in this one category, so the same name leads to the same id.
    static int GetId(const char* uvMap) { return int(KNyxSymbol::LookupId(uvMap, "UVMapName")); }
};

// Lights and materials of one renderer

class KNyxSpotDistributionChooserBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        int x = 0;
        // Only 1 is renumbered, to 4; a 0 or 2 stays as it is.
        return call.Read("X", x) && call.Give(x == 1 ? 4 : x);
    }
};

class KNyxRoundCornersRadiusSpiderBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        bool isOn = false;
        float radius = 0;
        // Folds the switch into the radius: off means 0. The radius must be readable even then, or
        // the function fails.
        return call.Read("round_corners_on", isOn) && call.Read("round_corners_radius", radius) &&
               call.Give(isOn ? radius : 0.0f);
    }
};

// Shared by the next two functions, which have to agree on the number of a linear light.
constexpr int kLinearLight = 5;

class KNyxLinearLightBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        // Both are fetched as properties of the object, so the function fails when a constant or
        // another operator feeds either input.
        const KNyxProperty type = call.GetProperty("type"), force = call.GetProperty("force");
        return type.IsValid() && force.IsValid() &&
               call.Give(type.Get<int>() == kLinearLight || force.Get<bool>());
    }
};

class KNyxLightAreaTypeBOF : public KFunction
{
protected:
    bool Evaluate(const KCall& call) const override
    {
        const KNyxProperty property = call.GetProperty("type");
        const int type = property.Get<int>();
        // A linear light counts as type 1, so 5 becomes 1 and other types keep their number.
        return property.IsValid() && call.Give(type == kLinearLight ? 1 : type);
    }
};

} // namespace bodies

// Each body declares an Evaluate for a KCall, which hides the inherited one that takes pointers.
// Seen as the base class, that one can be called again. The reference may lead to a temporary, so
// it must be used within the same expression.
const KNyxBindingOperator::Function& AsFunction(const KNyxBindingOperator::Function& body) { return body; }

// The creators are static because the registry keeps their addresses. Registering and
// unregistering therefore pass the very same objects. Class means the public class here, as this
// stands outside bodies.
void ForEachCreator(void (*change)(const KNyxBindingOperator::FunctionCreatorBase&))
{
#define CHANGE(Class, name)                                                                                  \
    static const KNyxBindingOperator::FunctionCreator<Class> creatorOf##Class;                               \
    change(creatorOf##Class);
    NYX_BINDING_FUNCTIONS(CHANGE)
}

} // namespace

// The same name means the public class before the parentheses and its counterpart in bodies within
// them. A row in the table without a body thus fails to compile.
#define DEFINE(Class, name)                                                                                  \
    bool Class::Evaluate(const KNyxBindingOperator* op, const KNyxObject* object, ENyxType* type,            \
                         void** value) const                                                                 \
    {                                                                                                        \
        return AsFunction(bodies::Class()).Evaluate(op, object, type, value);                                \
    }                                                                                                        \
    bool Class::ReverseEvaluate(const KNyxBindingOperator* op, const KNyxObject* target, const void* result, \
                                void** value, ENyxType* type, bool setObject, int index) const               \
    {                                                                                                        \
        return AsFunction(bodies::Class())                                                                   \
            .ReverseEvaluate(op, target, result, value, type, setObject, index);                             \
    }
NYX_BINDING_FUNCTIONS(DEFINE)

void KNyxBindingOperator::RegisterFunctions() { ForEachCreator(FunctionRegistry::RegisterFunctionCreator); }
void KNyxBindingOperator::UnregisterFunctions()
{
    // An operator that has already made its function keeps it; only new lookups fail from now on.
    ForEachCreator(FunctionRegistry::UnregisterFunctionCreator);
}

} // namespace nyxsdk_cm_infra
