#pragma once
#include "batching/vVolBatcher.h"
#include "render/vVolStateTracker.h"

// Undo at the end of a scope what a draw changes for itself.

class vVolStateGuard {
public:
    explicit vVolStateGuard(vVolStateTracker& tracker) : m_Tracker(tracker) {
        tracker.PushState(vVolStateTracker::eAllStates);
    }
    vVolStateGuard(const vVolStateGuard&) = delete;
    vVolStateGuard& operator=(const vVolStateGuard&) = delete;
    ~vVolStateGuard() { m_Tracker.PopState(vVolStateTracker::eAllStates); }

private:
    vVolStateTracker& m_Tracker;
};

// Keeps the draws of the scope in the sequence of their neighbours, unless somebody around does so already.
class vVolGroupingGuard {
public:
    explicit vVolGroupingGuard(bool wanted) {
        vVolBatcher* const batcher = vVolBatcher::GetInstance();
        if (wanted && batcher && !batcher->m_Sort.m_IsGrouping) {
            batcher->m_Sort.m_IsGrouping = true;
            m_Batcher = batcher;
        }
    }
    vVolGroupingGuard(const vVolGroupingGuard&) = delete;
    vVolGroupingGuard& operator=(const vVolGroupingGuard&) = delete;
    ~vVolGroupingGuard() {
        if (m_Batcher) {
            m_Batcher->m_Sort.m_IsGrouping = false;
        }
    }

    bool IsNew() const { return m_Batcher != nullptr; }

private:
    vVolBatcher* m_Batcher = nullptr;
};
