/*
 * Checks how binding operators fetch their inputs and what the registered functions compute from
 * them, forwards and in reverse. The fixture holds an object with properties, an implementation
 * and one operator whose entries tie input names to sources. Evaluate and Reverse pick a function
 * from the registry by name and run it on that operator, then turn the result into text for
 * comparison. The function under test is therefore independent of the one the operator was created
 * with. Tests that need another operator or object replace the fixture's pointers before binding
 * inputs.
 */
#include "nyxfilesdk/documents/bindings/binding_operator.h"

#include "nyxfilesdk/documents/bindings/binding_functions.h"
#include "nyxfilesdk/documents/bindings/implementation.h"
#include "nyxfilesdk/objects/values/string_symbol.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/scene.h"
#include "nyxfilesdk/scene/settings/global_settings.h"
#include "tests/objects/manager_test.h"

#include <functional>
#include <variant>

using namespace nyxsdk_cm_infra;

namespace
{

using Vector = nyxVectorTemplate3<double>;
using Vector4 = nyxVectorTemplate4<double>;

// Helpers read mObject and mOperator at the moment they are called, so a test that swaps either
// pointer redirects the later SetInput, Evaluate and Reverse calls.
class BindingOperator : public ManagerTest
{
protected:
    // The source type decides where the source name is looked up: among the object's properties,
    // the implementation's constants or its other operators. Nothing checks here that the source
    // exists, so tests can bind names that lead nowhere.
    static void Bind(KNyxBindingTableBase& op, const char* input, const char* sourceType, const char* source)
    {
        KNyxBindingTableEntry& entry = op.AddNewEntry();
        entry.SetDestination(input);
        entry.SetSource(source);
        entry.SetEntryType(sourceType, true);
    }

    /// Feeds the input from a property of the object that has the same name.
    template <class T>
    KNyxProperty SetInput(const char* input, const T& value)
    {
        // The property's data type follows from T, so the C++ type of the argument matters: 1
        // gives an integer property, 1.5 a double one.
        KNyxProperty property = KNyxProperty::Create(mObject, input, GetNyxDataType(GetValueType<T>()));
        property.Set(value);
        // An input that is already bound keeps its entry, which avoids a second entry for the same
        // destination.
        if (!mOperator->GetEntryForDestination(input))
            Bind(*mOperator, input, "KNyxPropertyEntry", input);
        return property;
    }

    /// The result as "type: value", "nothing" for success without a value, "false" for a failure.
    KString Call(const char* function,
                 const std::function<bool(const KNyxBindingOperator::Function&, ENyxType*, void**)>& call)
    {
        // The lookup uses the given name, not the FunctionName of mOperator, so an operator made
        // for AddOp can supply inputs to any function.
        const auto* creator = KNyxBindingOperator::FunctionRegistry::FindCreator(function);
        if (!creator)
            return "no such function";
        // The created function belongs to the caller; the unique_ptr deletes it once the text is
        // built.
        const std::unique_ptr<KNyxBindingOperator::Function> made(creator->CreateFunction());
        ENyxType type = eUndefined;
        void* value = nullptr;
        // The outcome is recorded before the value is looked at. A failed call that still hands
        // out a value thus stays "false", and only a successful one becomes "type: value".
        KString text = call(*made, &type, &value) ? "nothing" : "false";
        if (value) {
            KString valueText;
            nyxConvertValue(&valueText, eKString, value, type);
            if (text == "nothing")
                text = KString(GetNyxDataType(type).GetName()) + ": " + valueText;
            // The function allocates the value and the caller must release it with the type that
            // was reported, also after a failure.
            nyxDestroy(type, value);
        }
        return text;
    }
    KString Evaluate(const char* function)
    {
        return Call(function, [&](const auto& made, ENyxType* type, void** value) {
            return made.Evaluate(mOperator, mObject, type, value);
        });
    }
    // Runs a function backwards: from a wanted result to the input that produces it. With
    // setObject the found input is also written to the bound property, otherwise it is only
    // returned. The index tells functions with several inputs which case to solve.
    template <class T>
    KString Reverse(const char* function, const T& result, int index = 0, bool setObject = true)
    {
        return Call(function, [&](const auto& made, ENyxType* type, void** value) {
            return made.ReverseEvaluate(mOperator, mObject, &result, value, type, setObject, index);
        });
    }

    // These initializers run in order of declaration: mOperator is made by mImplementation, which
    // must therefore stay above it.
    KNyxObject* mObject = Make("material");
    KNyxImplementation* mImplementation = KNyxImplementation::Create(mManager, "shader");
    KNyxBindingOperator* mOperator = mImplementation->AddNewBindingOperator("Operator", "AddOp");
};

/// Gives nothing, successfully.
class Answer : public KNyxBindingOperator::Function
{
public:
    // FunctionCreator takes the registry key from this constant, which is why the class can be
    // found as "Answer".
    static constexpr const char* FunctionName = "Answer";
    bool Evaluate(const KNyxBindingOperator*, const KNyxObject*, ENyxType*, void**) const override
    {
        return true;
    }
    bool ReverseEvaluate(const KNyxBindingOperator*, const KNyxObject*, const void*, void**, ENyxType*, bool,
                         int) const override
    {
        return false;
    }
};

} // namespace

// Follows one value through three kinds of source: Outer's X asks Operator, which adds the
// property X, 1.5, to the constant Offset, 2, giving 3.5. The double and the integer are both
// converted on the way to a float.
TEST_F(BindingOperator, TakesInputsFromPropertiesConstantsAndOperators)
{
    KNyxBindingOperator* outer = mImplementation->AddNewBindingOperator("Outer", "AssignOp");
    Bind(*outer, "X", "KNyxOperatorEntry", "Operator");
    SetInput("X", 1.5);
    // Constants are properties of the object returned by GetConstants, so they are found by name
    // there and not on mObject.
    KNyxProperty::Create(mImplementation->GetConstants(), "Offset", DTInteger).Set(2);
    Bind(*mOperator, "Y", "KNyxConstantEntry", "Offset");
    float sum = 0;
    EXPECT_TRUE(outer->EvaluateEntry(mObject, "X", &sum));
    EXPECT_EQ(sum, 3.5f);

    KNyxProperty property;
    EXPECT_TRUE(mOperator->GetEntryProperty(mObject, "X", property));
    EXPECT_STREQ(property.GetName(), "X");
    // Y comes from a constant, not from a property of the object. The failed call leaves the
    // output as it was, so it still names X.
    EXPECT_FALSE(mOperator->GetEntryProperty(mObject, "Y", property));
    EXPECT_STREQ(property.GetName(), "X");

    // A new name after the first evaluation doesn't change the result. If subtraction had taken
    // over, the sum would be 1.5 - 2 = -0.5.
    mOperator->FunctionName.Set("SubstractOp");
    EXPECT_TRUE(outer->EvaluateEntry(mObject, "X", &sum));
    EXPECT_EQ(sum, 3.5f) << "the function stays";
    KNyxBindingOperator* other = mImplementation->AddNewBindingOperator("Other", "no such function");
    Bind(*outer, "Z", "KNyxOperatorEntry", "Other");
    EXPECT_FALSE(outer->EvaluateEntry(mObject, "Z", &sum));
    other->FunctionName.Set("FloatToVector");
    EXPECT_FALSE(outer->EvaluateEntry(mObject, "Z", &sum)) << "it has no inputs";
}

// Covers the ways an input can fail: a compound, a plain reference, a missing property, a missing
// constant, an unknown entry type although the property exists, and "f", which has no entry at
// all.
TEST_F(BindingOperator, RefusesInputsWithoutAValue)
{
    KNyxProperty::Create(mObject, "Compound", DTCompound);
    KNyxProperty::Create(mObject, "Reference", DTReference);
    KNyxProperty::Create(mObject, "Node", DTReferenceObject);
    Bind(*mOperator, "a", "KNyxPropertyEntry", "Compound");
    Bind(*mOperator, "b", "KNyxPropertyEntry", "Reference");
    Bind(*mOperator, "c", "KNyxPropertyEntry", "missing");
    Bind(*mOperator, "d", "KNyxConstantEntry", "missing");
    Bind(*mOperator, "e", "NyxUnknownEntry", "Node");
    Bind(*mOperator, "node", "KNyxPropertyEntry", "Node");
    int value = 7;
    for (const char* input : {"a", "b", "c", "d", "e", "f"})
        EXPECT_FALSE(mOperator->EvaluateEntry(mObject, input, &value)) << input;
    // An object reference counts as found but has no value to copy, so the caller's variable keeps
    // its 7. Callers can't take success as proof that the variable was written.
    EXPECT_TRUE(mOperator->EvaluateEntry(mObject, "node", &value)) << "objects are connected there";
    EXPECT_EQ(value, 7);
}

// Evaluation recurses from operator to operator, so long chains and cycles must end in a failure
// rather than exhaust the stack.
TEST_F(BindingOperator, EndsWhereOperatorsNeedEachOther)
{
    // Each operator takes its input from the next one, the last from the first or from the object.
    constexpr int kCount = 250;
    SetInput("X", 5);
    for (int i = 0; i < kCount; ++i) {
        KNyxBindingOperator* op = mImplementation->AddNewBindingOperator(KString(i), "AssignOp");
        // Operator "0" reads the property X and operator i reads operator i - 1, so entering at i
        // passes through i + 1 operators.
        Bind(*op, "X", i ? "KNyxOperatorEntry" : "KNyxPropertyEntry", i ? KString(i - 1) : "X");
    }
    int value = 0;
    // Entering at 150 passes 151 operators and must still work, while entering at 249 passes 250
    // and must fail. The depth limit has to lie between the two.
    Bind(*mOperator, "near", "KNyxOperatorEntry", "150");
    Bind(*mOperator, "far", "KNyxOperatorEntry", KString(kCount - 1));
    EXPECT_TRUE(mOperator->EvaluateEntry(mObject, "near", &value));
    EXPECT_EQ(value, 5);
    EXPECT_FALSE(mOperator->EvaluateEntry(mObject, "far", &value));

    // Closes a ring: "0" now reads "150", which leads back down to "0". The same entry that just
    // gave 5 must now fail.
    KNyxBindingTableEntry& first = mImplementation->GetOperatorByTargetName("0")->GetEntry(0);
    first.SetEntryType("KNyxOperatorEntry", true);
    first.SetSource("150");
    EXPECT_FALSE(mOperator->EvaluateEntry(mObject, "near", &value));
}

// Both inputs of a layer ask the layer below, so the work doubles each time. The depth of 60 is
// less than the chain of 151 that is accepted elsewhere, so a depth limit alone wouldn't end this;
// the total amount of work must be bounded too.
TEST_F(BindingOperator, EndsWhereTheWorkDoublesWithEachLayer)
{
    SetInput("X", 1.0);
    SetInput("Y", 1.0);
    KString below = "Operator";
    float value = 0;
    for (int layer = 1; layer <= 60; ++layer) {
        KNyxBindingOperator* op = mImplementation->AddNewBindingOperator(KString(layer), "AddOp");
        Bind(*op, "X", "KNyxOperatorEntry", below);
        Bind(*op, "Y", "KNyxOperatorEntry", below);
        below = KString(layer);
        // A few layers still evaluate. Operator gives 1 + 1 = 2 and each layer doubles it, so
        // layer 4, which feeds X of layer 5, gives 32.
        if (layer == 5) {
            EXPECT_TRUE(op->EvaluateEntry(mObject, "X", &value));
        }
    }
    EXPECT_EQ(value, 32);
    // Without a bound, layer 59 would evaluate Operator 2^59 times.
    EXPECT_FALSE(mImplementation->GetOperatorByTargetName("60")->EvaluateEntry(mObject, "X", &value));
}

// Runs the registered functions with inputs of unsuitable types, without inputs and with inputs
// that refer back to themselves. Mostly the point is that they return at all.
TEST_F(BindingOperator, FunctionsBearAnyInputs)
{
    // The input names that the functions ask for. A function whose names are absent here would
    // fail early and hardly be exercised.
    const char* const inputs[] = {"X",
                                  "Y",
                                  "Z",
                                  "T",
                                  "R",
                                  "S",
                                  "predicate",
                                  "ifTrue",
                                  "ifFalse",
                                  "color",
                                  "float",
                                  "switch",
                                  "case_0",
                                  "default",
                                  "rho",
                                  "theta",
                                  "phi",
                                  "YUp",
                                  "StringEntry",
                                  "NodePosition",
                                  "NodeDirection",
                                  "round_corners_on",
                                  "round_corners_radius",
                                  "type",
                                  "force"};
    std::vector<const char*> functions;
    for (const auto& record : KNyxBindingOperator::FunctionRegistry::sRegistry)
        functions.push_back(record.GetKey());
    // Adding a built-in function breaks this count on purpose of the check: its input names then
    // belong in the list above. A function left registered by another test breaks it as well.
    ASSERT_EQ(functions.size(), 25u);
    // Names the operator after its function and binds all inputs to the same source. The name
    // matters below, where an operator is made its own source.
    auto bindAll = [&](const char* function, const char* sourceType, const char* source) {
        KNyxBindingOperator* op = mImplementation->AddNewBindingOperator(function, function);
        for (const char* input : inputs)
            Bind(*op, input, sourceType, source);
        return op;
    };

    // A property of each type: what doesn't convert counts as 0.
    for (int i = 0; i < KNyxSdkManager::GetNyxDataTypeCount(); ++i) {
        const KNyxDataType& type = KNyxSdkManager::GetNyxDataType(i);
        KNyxProperty::Create(mObject, KString(i), type);
        mOperator = bindAll("AddOp", "KNyxPropertyEntry", KString(i));
        // The results are dropped; these calls only have to come back and release their values
        // properly.
        for (const char* function : functions)
            Evaluate(function);
        // Undefined types and plain references yield no value, so AddOp fails on them. For the
        // others the sum is 0 + 0.
        const bool hasValue = type.GetType() != eUndefined && type != DTReference;
        EXPECT_EQ(Evaluate("AddOp"), hasValue ? "Float: 0.000000" : "false") << type.GetName();
        mOperator->Destroy();
    }

    // No property at all, and the function's own result.
    for (const char* function : functions) {
        mOperator = bindAll(function, "KNyxPropertyEntry", "");
        EXPECT_EQ(Evaluate(function), KString(function) == "TRSToMatrix" ? "nothing" : "false") << function;
        mOperator->Destroy();
        // The source is the operator's own name, so asking for an input evaluates the same
        // operator again, and the recursion has to be cut off.
        mOperator = bindAll(function, "KNyxOperatorEntry", function);
        const KString result = Evaluate(function);
        EXPECT_TRUE(result == "false" || result == "nothing" || KString(function) == "TRSToMatrix")
            << function;
    }
}

TEST_F(BindingOperator, FunctionsCompute)
{
    // The alternative held by the variant selects the property type, and with it the result type
    // of functions that pass a value through, such as "Integer: 1" from ConditionalOperator.
    struct KInput
    {
        const char* name;
        std::variant<double, bool, int, Vector, KString, nyxDistance> value;
    };
    // Distances are computed in metres: 250 cm is 2.5, so MultiplyDistOp with 2 gives 5 and
    // AddDistOp with 2 gives 4.5. A plain 250.0 isn't taken as a distance, and the product is 0.
    const nyxDistance distance(250, KNyxSystemUnit::cm);
    const struct
    {
        const char* function;
        std::vector<KInput> inputs;
        const char* result;
    } cases[] = {
        {"AssignOp", {{"X", KString("a")}}, "KString: a"},
        {"AddOp", {{"X", 1.5}, {"Y", 2}}, "Float: 3.500000"},
        {"AddOp", {{"X", 1.5}}, "false"},
        {"SubstractOp", {{"X", 1.5}, {"Y", 2}}, "Float: -0.500000"},
        {"MultiplyOp", {{"X", 1.5}, {"Y", true}}, "Float: 1.500000"},
        {"PowerOp", {{"X", 2.0}, {"Y", 3.0}}, "Float: 8.000000"},
        {"OneOverXOp", {{"X", 4.0}}, "Float: 0.250000"},
        {"MultiplyDistOp", {{"X", distance}, {"Y", 2.0}}, "Float: 5.000000"},
        {"MultiplyDistOp", {{"X", 250.0}, {"Y", 2.0}}, "Float: 0.000000"},
        {"AddDistOp", {{"X", distance}, {"Y", 2.0}}, "Float: 4.500000"},
        {"DegreeToRadian", {{"X", 180}}, "Float: 3.141593"},
        {"VectorDegreeToVectorRadian", {{"X", Vector(180, 0, -180)}}, "Vector: 3.141593,0.000000,-3.141593"},
        {"FloatToVector", {{"X", 1}, {"Y", 2}, {"Z", 3}}, "Vector: 1.000000,2.000000,3.000000"},
        {"SphericalToCartesian",
         {{"rho", 2.0}, {"theta", 0.0}, {"phi", 0.0}, {"YUp", true}},
         "Vector: 0.000000,2.000000,-0.000000"},
        {"SphericalToCartesian",
         {{"rho", 2.0}, {"theta", 0.0}, {"phi", 0.0}, {"YUp", false}},
         "Vector: 0.000000,0.000000,2.000000"},
        {"TRSToMatrix", {{"T", Vector()}, {"R", Vector()}}, "nothing"},
        {"ConditionalOperator",
         {{"predicate", KString("true")}, {"ifTrue", 1}, {"ifFalse", 2}},
         "Integer: 1"},
        {"ConditionalOperator", {{"predicate", 0}, {"ifTrue", 1}, {"ifFalse", 2}}, "Integer: 2"},
        {"ConditionalOperator", {{"ifTrue", 1}, {"ifFalse", 2}}, "false"},
        {"SwitchOperator", {{"switch", 1}, {"case_0", 5}, {"case_1", 6}, {"default", 7}}, "Integer: 6"},
        {"SwitchOperator", {{"switch", 2}, {"case_0", 5}, {"case_1", 6}, {"default", 7}}, "Integer: 7"},
        {"ExplicitColorAccessorOperator",
         {{"color", KString("red")}},
         "Vector4: 1.000000,1.000000,1.000000,1.000000"},
        {"ExplicitFloatAccessorOperator", {{"float", 1.5}}, "Float: 1.500000"},
        {"ExplicitFloatAccessorOperator", {}, "false"},
        {"SpotDistributionChooser", {{"X", 1}}, "Integer: 4"},
        {"SpotDistributionChooser", {{"X", 5}}, "Integer: 5"},
        {"RoundCornerRadiusSpiderBOF",
         {{"round_corners_on", false}, {"round_corners_radius", 2.0}},
         "Float: 0.000000"},
        {"LinearLightBOF", {{"type", 5}, {"force", false}}, "Bool: true"},
        {"LinearLightBOF", {{"type", 1}, {"force", false}}, "Bool: false"},
        {"LinearLightBOF", {{"type", 5}}, "false"},
        {"LightAreaTypeBOF", {{"type", 5}}, "Integer: 1"},
        {"LightAreaTypeBOF", {{"type", 2}}, "Integer: 2"},
    };
    for (const auto& test : cases) {
        // A fresh object and operator keep inputs of earlier cases out; otherwise AddOp without Y
        // would find an old one and succeed. Both must be replaced before SetInput, which writes
        // to the current pair.
        mObject = Make("object");
        mOperator = mImplementation->AddNewBindingOperator("op", test.function);
        for (const KInput& input : test.inputs)
            std::visit([&](const auto& value) { SetInput(input.name, value); }, input.value);
        EXPECT_EQ(Evaluate(test.function), test.result) << test.function;
    }
}

// Reverse evaluation writes to the bound property unless told not to, so the checks on x depend on
// the order of the calls.
TEST_F(BindingOperator, FunctionsFindInputsForResults)
{
    KNyxProperty x = SetInput("X", 1.0);
    EXPECT_EQ(Reverse("AddOp", 1.0f), "false");
    EXPECT_EQ(Reverse("DegreeToRadian", 3.1415927f), "Float: 180.000000");
    EXPECT_EQ(x.Get<float>(), 180);
    // Solves 1 / X = 4, giving 0.25, with setObject off, so X keeps the 180 from the call before.
    EXPECT_EQ(Reverse("OneOverXOp", 4.0f, 0, false), "Float: 0.250000");
    EXPECT_EQ(x.Get<float>(), 180) << "it was only asked";
    EXPECT_EQ(Reverse("ConditionalOperator", 1), "Integer: 1");
    // The vector returned holds rho, theta and phi: length 3 and two angles of pi / 2. The zero
    // vector has no direction, and its angles come back as 0.
    EXPECT_EQ(Reverse("SphericalToCartesian", Vector(0, 3, 0)), "Vector: 3.000000,1.570796,1.570796");
    EXPECT_EQ(Reverse("SphericalToCartesian", Vector()), "Vector: 0.000000,0.000000,0.000000");

    // What a switch gives back leads to the same result again.
    KNyxProperty chosen = SetInput("switch", 0);
    EXPECT_EQ(Reverse("SwitchOperator", 6.0f), "false") << "without a first case";
    SetInput("case_0", 5.0);
    SetInput("case_1", 6.0);
    // 6 equals case_1, so the switch is set to 1.
    EXPECT_EQ(Reverse("SwitchOperator", 6.0f), "Integer: 1");
    EXPECT_EQ(chosen.Get<int>(), 1);
    // No case holds 8, and the answer is -1, which is no case number.
    EXPECT_EQ(Reverse("SwitchOperator", 8.0f), "Integer: -1");
}

TEST_F(BindingOperator, FunctionsFindDistancesForResults)
{
    KNyxProperty x = SetInput("X", nyxDistance(1, KNyxSystemUnit::mm));
    EXPECT_EQ(Reverse("AddDistOp", 2.0f, 1), "false") << "there is no second input";
    KNyxProperty y = SetInput("Y", 7.0);
    // The whole 2 m goes into X, in X's own unit, hence 2000 mm, and Y is cleared to 0. Evaluating
    // forwards then gives 2 again.
    EXPECT_EQ(Reverse("AddDistOp", 2.0f, 1), "Float: 2000.000000");
    EXPECT_EQ(x.Get<nyxDistance>(), nyxDistance(2000, KNyxSystemUnit::mm));
    EXPECT_EQ(y.Get<float>(), 0);
    EXPECT_EQ(Evaluate("AddDistOp"), "Float: 2.000000");

    EXPECT_EQ(Reverse("MultiplyDistOp", nyxDistance(3, KNyxSystemUnit::m)), "Distance: 3.000000 m");
    EXPECT_EQ(Evaluate("MultiplyDistOp"), "Float: 3.000000");
    // This index succeeds without finding a value, unlike the failure for the missing input above.
    EXPECT_EQ(Reverse("MultiplyDistOp", 2.0f, 2), "nothing");
}

// These functions depend on the scene around the object or on a connected node, not just on
// property values.
TEST_F(BindingOperator, FunctionsLookAtTheScene)
{
    EXPECT_EQ(Evaluate("IsSceneYUp"), "false") << "there is none";
    KNyxScene* scene = KNyxScene::Create(mManager, "scene");
    scene->AddMember(mObject);
    scene->GetGlobalSettings().SetAxisSystem(KNyxAxisSystem::eZarnYUp);
    EXPECT_EQ(Evaluate("IsSceneYUp"), "Bool: true");
    scene->GetGlobalSettings().SetAxisSystem(KNyxAxisSystem::eZarnZUp);
    EXPECT_EQ(Evaluate("IsSceneYUp"), "Bool: false");

    KNyxNode* node = KNyxNode::Create(scene, "light");
    node->LclTranslation.Set(Vector(1, 2, 3));
    node->LclRotation.Set(Vector(0, 0, 90));
    // The scale must not show in the results: the position stays 1, 2, 3 and the direction keeps
    // length 1.
    node->LclScaling.Set(Vector(2, 2, 2));
    KNyxProperty target = KNyxProperty::Create(mObject, "Target", DTReferenceObject);
    for (const char* input : {"NodePosition", "NodeDirection"})
        Bind(*mOperator, input, "KNyxPropertyEntry", "Target");
    // The property exists, but no node is connected to it yet.
    EXPECT_EQ(Evaluate("NodePosition"), "false");
    target.ConnectSrcObject(node);
    EXPECT_EQ(Evaluate("NodePosition"), "Vector4: 1.000000,2.000000,3.000000,0.000000");
    // The unrotated direction is (0, -1, 0); turning it by 90 degrees about Z gives (1, 0, 0).
    EXPECT_EQ(Evaluate("NodeDirection"), "Vector4: 1.000000,-0.000000,-0.000000,0.000000");
}

TEST_F(BindingOperator, UVMapsHaveNumbers)
{
    KNyxProperty name = SetInput("StringEntry", KString("map"));
    const KString id = KString("Integer: ") + int(KNyxSymbol::LookupId("map", "UVMapName"));
    EXPECT_EQ(Evaluate("SymbolIDOp"), id);
    // Going backwards from 3 stores the name "UVChannel_3" in the property and returns a number.
    // Evaluating that name must give the same number.
    const KString channel = Reverse("SymbolIDOp", 3);
    EXPECT_EQ(name.Get<KString>(), "UVChannel_3");
    EXPECT_EQ(Evaluate("SymbolIDOp"), channel);
}

TEST_F(BindingOperator, HostsAddTheirOwnFunctions)
{
    using Registry = KNyxBindingOperator::FunctionRegistry;
    // The registry keeps pointers to the creators, as the comparison with &first shows, so they
    // must outlive their registration; static storage ensures that.
    static const KNyxBindingOperator::FunctionCreator<Answer> first, second;
    Registry::RegisterFunctionCreator(first);
    Registry::RegisterFunctionCreator(second);
    // With two creators of the same name the one registered first stays. Names are case-sensitive.
    EXPECT_EQ(Registry::FindCreator("Answer"), &first);
    EXPECT_EQ(Registry::FindCreator("answer"), nullptr);
    EXPECT_EQ(Evaluate("Answer"), "nothing");
    // Removal goes by name: passing second also takes out first. It also restores the registry,
    // which is shared between tests, to its built-in functions.
    Registry::UnregisterFunctionCreator(second);
    EXPECT_EQ(Registry::FindCreator("Answer"), nullptr);
}

// A function object can be used directly, without the registry. The caller then has to release the
// value itself, as Call does elsewhere.
TEST_F(BindingOperator, HasFunctionsThatHostsCanMakeThemselves)
{
    EXPECT_EQ(KNyxPropertyGet<float>(SetInput("X", 4.0)), 4);
    ENyxType type = eUndefined;
    void* value = nullptr;
    // An assertion rather than an expectation, because the value is dereferenced next and would be
    // null after a failure.
    ASSERT_TRUE(KNyxOneOverXBOF().Evaluate(mOperator, mObject, &type, &value));
    EXPECT_EQ(*static_cast<float*>(value), 0.25f);
    nyxDestroy(type, value);
}
