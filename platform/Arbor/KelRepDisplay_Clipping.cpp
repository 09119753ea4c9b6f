/*
 * Gathers the clipping planes of all sections that cut a draw into one block, and decides whether
 * the cuts are capped. A block with a count of 0 tells the caller to set no planes.
 */
#include <Arbor/KelCulledSections.h>
#include <Arbor/KelRepDisplay.h>

namespace KelRepDisplay {

KelClippingPlaneBlock GetClippingPlanes(const KelCulledSections::List& sections, const KelDrawnPart& part,
                                        const KelDrawnLook& look) {
    KelClippingPlaneBlock block;
    bool isCapped = false;
    for (const KelCulledSection& section : sections) {
        const KelClippingPlaneBlock& planes = section.m_Planes;
        const bool cuts = section.m_Rules.Cuts(look.m_Kind, part.m_IsUncut);
        for (uint32_t i = 0; cuts && i < planes.m_Count && block.m_Count < block.kMaxCount; ++i) {
            block.m_Points[block.m_Count] = planes.m_Points[i];
            block.m_Normals[block.m_Count] = planes.m_Normals[i];
            block.m_Keys[block.m_Count++] = planes.m_Keys[i];
        }
        // A section with m_CapsAll asks for caps even if it doesn't cut this draw itself. The
        // answer holds for the whole block.
        isCapped = isCapped || section.m_CapsAll || (cuts && section.m_Rules.m_IsCapped);
    }
    block.m_Capping.fill(isCapped && look.IsSolid() ? 1 : 0);
    return block;
}

}  // namespace KelRepDisplay
