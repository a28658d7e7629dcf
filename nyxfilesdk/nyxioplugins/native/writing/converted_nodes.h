#pragma once

#include "nyxfilesdk/objects/weak_pointer.h"

#include <deque>

namespace nyxsdk_cm_infra
{

class KNyxNode;
class KNyxNodeAttribute;
class KNyxScene;

/// As long as it lives, the nodes of a scene are as the oldest programs need them: their values, takes and
/// geometries show without the source pivots what they showed with them, and NURBS surfaces are of the older
/// class. What is converted are copies, which take the places of the originals for that time.
class KConvertedNodes
{
public:
    KConvertedNodes() = default;
    KConvertedNodes(const KConvertedNodes&) = delete;
    KConvertedNodes& operator=(const KConvertedNodes&) = delete;
    ~KConvertedNodes();

    /// Curves are sampled at the rate where they must be.
    void Convert(KNyxScene& scene, double frameRate);

private:
    /// A converted copy of a node, outside the scene.
    class KTwin
    {
    public:
        explicit KTwin(KNyxNode& node) : mNode(node) {}
        KTwin(const KTwin&) = delete;
        KTwin& operator=(const KTwin&) = delete;
        ~KTwin();

        void TakeOver(double frameRate);

    private:
        /// A value that an instance has from the node. Meanwhile it is its own.
        struct KHeldValue
        {
            KHeldValue(KNyxNode& instance, int id);
            KHeldValue(const KHeldValue&) = delete;
            KHeldValue& operator=(const KHeldValue&) = delete;
            ~KHeldValue();

            KNyxWeakPointer<KNyxNode> mInstance;
            int mId;
        };

        void HoldInstances();
        void ExchangeMotion();

        std::deque<KHeldValue> mHeldValues; // end last
        KNyxNode& mNode;
        KNyxWeakPointer<KNyxNode> mCopy;
        bool mIsExchanged = false;
        KNyxNodeAttribute* mGeometry = nullptr; // the node's default attribute, behind its own
        int mDefaultIndex = 0;                  // of before
    };

    std::deque<KTwin> mTwins;
};

} // namespace nyxsdk_cm_infra
