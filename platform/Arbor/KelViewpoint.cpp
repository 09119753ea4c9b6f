/*
 * Keeps the reps that a camera draws, its rectangle on the support, the texts for its passes and
 * its filled display lists. The lists of reps hold bare pointers and m_HeldReps the references, so
 * adding, sharing and clearing change both. A new text is published at once, a modification when
 * its outermost pair ends. Filled display lists go back to the pool on reset and in the
 * destructor.
 */
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelViewpoint.h>

#include <algorithm>
#include <utility>

const KelMetaClass* KelViewpoint::MetaObject() {
    static const KelMetaClass meta("KelViewpoint", KelBaseUnknown::MetaObject());
    return &meta;
}

KelViewpoint::KelViewpoint() {
    // Lists that are filled again save the system from clearing megabytes of new memory in each frame. Never
    // destroyed: viewpoints may end during exit.
    static auto& s_Pool = *new KelDisplayListPool;
    m_DisplayListPool = &s_Pool;
}

KelViewpoint::KelViewpoint(const KelViewpoint& other) : KelBaseUnknown(other) {
    *this = other;
}

// Filled display lists stay with their viewpoint, as two would otherwise give back the same one.
// The count of open modifications isn't taken over either.
KelViewpoint& KelViewpoint::operator=(const KelViewpoint& other) {
    if (this == &other) {
        return *this;
    }
    m_V3DViewpoint = other.m_V3DViewpoint;
    m_MainDialogViewpoint = other.m_MainDialogViewpoint;
    m_Priority = other.m_Priority;
    m_PLMViewMode = other.m_PLMViewMode;
    m_ShowSpace = other.m_ShowSpace;
    m_AAMode = other.m_AAMode;
    // The exchange returns the old texts, so equal ones publish nothing. The event itself waits
    // until all else is copied.
    const bool hasOtherAlgos = std::exchange(m_Algos, other.m_Algos) != other.m_Algos;
    m_SpriteUpToDate = other.m_SpriteUpToDate;
    m_GLViewport = other.m_GLViewport;
    m_Viewport = other.m_Viewport;
    m_PixelRatio = other.m_PixelRatio;
    m_SceneGraph = other.m_SceneGraph;
    m_DisplayListPool = other.m_DisplayListPool;
    m_SourceRoots = other.m_SourceRoots;
    if (!m_HasOwnLights) {
        m_LitAs = other.m_LitAs;
    }
    ShareReps(other);
    if (hasOtherAlgos) {
        _Publish(VIEWPOINT_ALGO_MODIFIED);
    }
    return *this;
}

KelViewpoint::~KelViewpoint() {
    ResetFilledDisplayList();
}

const char* KelViewpoint::GetAlgo(int text) const {
    // A negative index becomes a huge one here, so a single comparison rejects both ends.
    const auto i = static_cast<size_t>(text);
    return i < m_Algos.size() ? m_Algos[i].c_str() : "";
}

void KelViewpoint::SetAlgo(int text, const char* value) {
    const auto i = static_cast<size_t>(text);
    if (i < m_Algos.size()) {
        m_Algos[i] = value ? value : "";
        _Publish(VIEWPOINT_ALGO_MODIFIED);
    }
}

void KelViewpoint::EndModification(int notify) {
    // With two pairs open, the first end only counts from 2 to 1; the second reaches 0, and its
    // notify alone decides. An end without a beginning does nothing.
    if (m_Modifications > 0 && --m_Modifications == 0 && notify) {
        _Publish(VIEWPOINT_MODIFIED);
    }
}

void KelViewpoint::GetGLViewport(int& x, int& y, int& width, int& height) const {
    x = m_GLViewport[0];
    y = m_GLViewport[1];
    width = m_GLViewport[2];
    height = m_GLViewport[3];
}

void KelViewpoint::CreateViewport(float width, float height, float, float) {
    m_Viewport = {0.0f, 0.0f, width, height};
}

void KelViewpoint::CreateViewportFrom(float x, float y, float halfWidth, float halfHeight, float, float,
                                      float, float) {
    // Centre (50, 40) with half sizes 10 and 5 gives the corner (40, 35) and a size of 20 x 10.
    m_Viewport = {x - halfWidth, y - halfHeight, 2 * halfWidth, 2 * halfHeight};
}

KelViewportRectangle KelViewpoint::GetViewport() const {
    const auto& [x, y, width, height] = m_GLViewport;
    return width > 0 && height > 0
               ? KelViewportRectangle{static_cast<float>(x), static_cast<float>(y), static_cast<float>(width),
                                      static_cast<float>(height)}
               : m_Viewport;
}

void KelViewpoint::AddRootRep(KelRep* rep) {
    if (rep) {
        m_RootReps.Append(rep);
        m_HeldReps.emplace_back(rep);
    }
}

void KelViewpoint::AddRep(KelRep* rep) {
    if (rep) {
        m_RepLists[eReps].Append(rep);
        m_HeldReps.emplace_back(rep);
    }
}

void KelViewpoint::RemoveRep(KelRep* rep) {
    m_RepLists[eReps].Remove(rep);
    // A rep added both as a root and by AddRep is held twice: 2 > 1 drops one reference. For a
    // root alone 1 > 1 fails, and it stays held.
    const auto getHeld = [](const KelReference<KelRep>& reference) { return reference.Get(); };
    // As a root it stays, and so does that reference.
    if (std::ranges::count(m_HeldReps, rep, getHeld) >
        std::count(m_RootReps.begin(), m_RootReps.end(), rep)) {
        m_HeldReps.erase(std::ranges::find(m_HeldReps, rep, getHeld));
    }
}

void KelViewpoint::ShareReps(const KelViewpoint& other) {
    m_RepLists = other.m_RepLists;
    m_RootReps = other.m_RootReps;
    std::vector<KelReference<KelRep>> held;
    for (KelRep* root : m_RootReps) {
        held.emplace_back(root);
    }
    for (const list<KelRep>& reps : m_RepLists) {
        for (KelRep* rep : reps) {
            held.emplace_back(rep);
        }
    }
    // The old references end with the local vector, after the new ones are taken, so reps in both
    // sets survive.
    m_HeldReps.swap(held);
}

void KelViewpoint::RemoveAllReps() {
    // Must come before the roots are cleared: IsTop finds them here afterwards. The pointers are
    // only compared, as no reference is kept.
    m_SourceRoots.insert(m_RootReps.begin(), m_RootReps.end());
    m_RepLists = {};
    m_RootReps.Clear();
    m_HeldReps.clear();
}

void KelViewpoint::ResetFilledDisplayList() {
    for (KelPooledDisplayList* displayList : m_FilledDisplayLists) {
        if (m_Shared.Contains(displayList)) {
            continue;
        }
        // Without a pool the list is deleted at the end of this pass.
        std::unique_ptr<KelPooledDisplayList> owned(displayList);
        if (m_DisplayListPool) {
            m_DisplayListPool->GiveBack(std::move(owned));
        }
    }
    m_FilledDisplayLists.Clear();
    m_Shared.Clear();
}
