/*
 * Connects the inserts of a parsed drawing to their blocks and estimates the memory that building
 * it takes. The walk goes depth first from the main block, with a stack of its own instead of
 * recursion, so deep nesting can't exhaust the call stack. A block is summed up when all its
 * inserts are done, because its size contains theirs.
 */
#include "nyxfilesdk/nyxioplugins/dxf/dxf_drawing.h"

#include "nyxfilesdk/base/text/text.h"

namespace nyxsdk_cm_infra
{

namespace
{

// Rather too little than too much: a drawing that fits is not to be refused.
constexpr double kNodeBytes = 2000, kMeshBytes = 2000, kFaceBytes = 24;

double CountBytes(const std::optional<KDxfShape>& shape)
{
    if (!shape)
        return 0;
    return kMeshBytes + double(shape->points.View().size_bytes()) + shape->faces.GetCount() * kFaceBytes;
}

} // namespace

double LinkDxfBlocks(KDxfDrawing& drawing, KString& message)
{
    // The pointers stay valid while try_emplace adds blocks, since an unordered_map doesn't move
    // its elements.
    std::vector<std::pair<KDxfBlock*, size_t>> open{{&drawing.main, 0}}; // each with its next insert
    while (!open.empty()) {
        KDxfBlock& block = *open.back().first;
        if (const size_t next = open.back().second++; next < block.inserts.size()) {
            KDxfInsert& insert = block.inserts[next];
            const auto [found, isMissing] = drawing.blocks.try_emplace(insert.blockName);
            if (isMissing) // the next ones find it empty
                message += KString("Left out: inserts of block \"") + insert.blockName.c_str() +
                           "\", which the file lacks\n";
            if (!found->second.givesNode)
                continue;
            // An open block is still on the stack, so linking to it would close a ring and
            // instances would nest without end.
            if (found->second.state == KDxfBlock::eOpen) {
                message += KString("Left out: an insert of block \"") + insert.blockName.c_str() +
                           "\" inside that block itself\n";
                continue;
            }
            insert.block = &found->second;
            if (insert.block->state == KDxfBlock::eUnseen) {
                insert.block->state = KDxfBlock::eOpen;
                open.emplace_back(insert.block, 0);
            }
            continue;
        }
        if (&block != &drawing.main) // whose inserts the entities count
            std::erase_if(block.inserts, [](const KDxfInsert& insert) { return !insert.block; });
        block.bytes = kNodeBytes + CountBytes(block.shape);
        // A double, because nested arrays multiply: ten levels of ten copies each already make
        // 10^10 nodes. A block linked earlier is not walked again; its sum is reused here.
        for (const KDxfInsert& insert : block.inserts)
            block.bytes += insert.block ? insert.block->bytes * double(insert.GetCount()) : 0;
        block.state = KDxfBlock::eLinked;
        open.pop_back();
    }

    double bytes = drawing.main.bytes;
    for (const auto& [name, layer] : drawing.layers)
        bytes += CountBytes(layer.shape);
    for (const KDxfEntity& entity : drawing.entities)
        bytes += entity.shape ? kNodeBytes + CountBytes(entity.shape) : 0;
    return bytes;
}

} // namespace nyxsdk_cm_infra
