/*
 * Lists the binding functions in one table and declares a public class for each row. The table
 * takes a macro as its argument, so the declarations here and the definitions and creators in
 * binding_functions.cpp all come from the same rows and can't drift apart. A new function needs a
 * row here and a class of the same name among the bodies there. The text in a row is what an
 * operator's FunctionName is looked up by, so changing it cuts off operators that carry the former
 * name.
 */
#pragma once

#include "nyxfilesdk/documents/bindings/binding_operator.h"

namespace nyxsdk_cm_infra
{

// The library's own functions for binding operators: their classes, and the names that operators call them
// by.
// clang-format off
#define NYX_BINDING_FUNCTIONS(ROW) \
    ROW(KNyxAssignBOF,                     "AssignOp") \
    ROW(KNyxConditionalBOF,                "ConditionalOperator") \
    ROW(KNyxSwitchBOF,                     "SwitchOperator") \
    ROW(KNyxExplicitColorAccessorBOF,      "ExplicitColorAccessorOperator") \
    ROW(KNyxExplicitFloatAccessorBOF,      "ExplicitFloatAccessorOperator") \
    ROW(KNyxAddBOF,                        "AddOp") \
    ROW(KNyxSubstractBOF,                  "SubstractOp") \
    ROW(KNyxMultiplyBOF,                   "MultiplyOp") \
    ROW(KNyxPowerBOF,                      "PowerOp") \
    ROW(KNyxOneOverXBOF,                   "OneOverXOp") \
    ROW(KNyxMultiplyDistBOF,               "MultiplyDistOp") \
    ROW(KNyxAddDistBOF,                    "AddDistOp") \
    ROW(KNyxDegreeToRadian,                "DegreeToRadian") \
    ROW(KNyxVectorDegreeToVectorRadian,    "VectorDegreeToVectorRadian") \
    ROW(KNyxFloatToVectorBOF,              "FloatToVector") \
    ROW(KNyxTRSToMatrixBOF,                "TRSToMatrix") \
    ROW(KNyxSphericalToCartesianBOF,       "SphericalToCartesian") \
    ROW(KNyxIsYup,                         "IsSceneYUp") \
    ROW(KNyxNodePositionBOF,               "NodePosition") \
    ROW(KNyxNodeDirectionBOF,              "NodeDirection") \
    ROW(KNyxSymbolIDBOF,                   "SymbolIDOp") \
    ROW(KNyxSpotDistributionChooserBOF,    "SpotDistributionChooser") \
    ROW(KNyxRoundCornersRadiusSpiderBOF,   "RoundCornerRadiusSpiderBOF") \
    ROW(KNyxLinearLightBOF,                "LinearLightBOF") \
    ROW(KNyxLightAreaTypeBOF,              "LightAreaTypeBOF")
// clang-format on

#define NYX_DECLARE_BINDING_FUNCTION(Class, name)                                                            \
    class NYXSDK_API Class : public KNyxBindingOperator::Function                                            \
    {                                                                                                        \
    public:                                                                                                  \
        static constexpr const char* FunctionName = name;                                                    \
        bool Evaluate(const KNyxBindingOperator* op, const KNyxObject* object, ENyxType* type,               \
                      void** value) const override;                                                          \
        bool ReverseEvaluate(const KNyxBindingOperator* op, const KNyxObject* target, const void* result,    \
                             void** value, ENyxType* type, bool setObject, int index) const override;        \
    };
// Each row becomes an exported class without data, whose two overrides are defined by another pass
// over the table. FunctionName is a literal, so it stays valid for as long as the library is
// loaded. The table itself stays defined after this, since binding_functions.cpp expands it again.
NYX_BINDING_FUNCTIONS(NYX_DECLARE_BINDING_FUNCTION)
#undef NYX_DECLARE_BINDING_FUNCTION

} // namespace nyxsdk_cm_infra
