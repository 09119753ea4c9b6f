#pragma once

// Gives a pooled host object back. The items are plain heap objects here, so it deletes.
template <class T>
void KelPoolRelease(T* item) {
    delete item;
}
