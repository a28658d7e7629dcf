#pragma once

#include "nyxfilesdk/scene/constraints/constraint.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;

/// Bends a chain of joints so that its end reaches for an effector. Pole vectors say to which side it bends.
/// It has no sources and no constrained object.
class NYXSDK_API KNyxConstraintSingleChainIK : public KNyxWeightedConstraint
{
    NYX_OBJECT_CLASS(KNyxConstraintSingleChainIK, KNyxWeightedConstraint)

public:
    // The values are those of the host.
    enum ESolverType : int {};
    enum EPoleVectorType : int {};
    enum EEvalTS : int {};

    KNyxProperty FirstJoint, EndJoint; // the joints are their destinations
    KNyxProperty Effector;             // the object is its source
    KNyxProperty PoleVectorObjects;
    KNyxTypedProperty<ESolverType> SolverType;
    KNyxTypedProperty<EPoleVectorType> PoleVectorType;
    KNyxTypedProperty<EEvalTS> EvaluateTSAnim;
    KVectorProperty PoleVector;
    KNumberProperty Twist;

    double GetWeight() const { return Weight.Get(); }
    void SetSolverType(ESolverType type) { SolverType.Set(type); }
    ESolverType GetSolverType() const { return SolverType.Get(); }
    void SetPoleVectorType(EPoleVectorType type) { PoleVectorType.Set(type); }
    EPoleVectorType GetPoleVectorType() const { return PoleVectorType.Get(); }
    void SetEvalTS(EEvalTS evaluate) { EvaluateTSAnim.Set(evaluate); }
    EEvalTS GetEvalTS() const { return EvaluateTSAnim.Get(); }
    /// The fourth component is not kept; the getter returns 1.
    void SetPoleVector(KNyxVector4 v) { PoleVector.Set({v[0], v[1], v[2]}); }
    KNyxVector4 GetPoleVector() const { return PoleVector.Get(); }
    void SetTwist(double twist) { Twist.Set(twist); }
    double GetTwist() const { return Twist.Get(); }

    // Null takes the object away.
    void SetFirstJointObject(KNyxObject* joint) { FirstJoint.SetDstObject(joint); }
    KNyxObject* GetFirstJointObject() const { return FirstJoint.GetDstObject(); }
    void SetEndJointObject(KNyxObject* joint) { EndJoint.SetDstObject(joint); }
    KNyxObject* GetEndJointObject() const { return EndJoint.GetDstObject(); }
    void SetEffectorObject(KNyxObject* effector) { Effector.SetSrcObject(effector); }
    KNyxObject* GetEffectorObject() const { return Effector.GetSrcObject(); }

    /// The weight is in percent. An object that is one already gets a new weight.
    void AddPoleVectorObject(KNyxObject* object, double weight);
    int GetConstraintPoleVectorCount() const { return PoleVectorObjects.GetSrcObjectCount(); }
    KNyxObject* GetPoleVectorObject(int index) const { return PoleVectorObjects.GetSrcObject(index); }
    /// 100 for null and for an object that was never one.
    double GetPoleVectorObjectWeight(KNyxObject* object) const { return GetWeightOf(object); }

    EConstraintType GetConstraintType() const override { return eSingleChainIK; }

protected:
    bool ConstructProperties(bool forceSet) override;
};

class NYXSDK_API KNyxConstraintUtils
{
public:
    /// Whether a chain reaches for the node.
    static bool IsNodeSingleChainIKEffector(KNyxNode* node);
};

} // namespace nyxsdk_cm_infra
