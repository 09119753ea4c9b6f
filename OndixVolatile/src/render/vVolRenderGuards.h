#pragma once
#include <cstdint>

#include "batching/vVolBatcher.h"
#include "render/vVolStateTracker.h"

// Undo at the end of a scope what a draw changes for itself.

class vVolStateGuard {
public:
    explicit vVolStateGuard(vVolStateTracker& tracker, int32_t mask = vVolStateTracker::eAllStates)
        : m_Tracker(tracker), m_Mask(mask) {
        tracker.PushState(mask);
    }
    vVolStateGuard(const vVolStateGuard&) = delete;
    vVolStateGuard& operator=(const vVolStateGuard&) = delete;
    ~vVolStateGuard() { m_Tracker.PopState(m_Mask); }

private:
    vVolStateTracker& m_Tracker;
    int32_t m_Mask;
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

private:
    vVolBatcher* m_Batcher = nullptr;
};
