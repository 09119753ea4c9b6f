#pragma once
#include <Arbor/KelRep.h>

class KelViewpoint;

// In which order selected or hovered reps are culled, so that it doesn't matter in which one they were
// chosen: where their outlines meet, that of the later one lies over the other. Small parts come after large
// ones, a part after the assembly that holds it, and of equal ones the nearest is the last. What isn't in the
// scene, as a face of a part there, comes after all that is. Main thread.
list<KelRep> SortMarks(const list<KelRep>& reps, const KelViewpoint& viewpoint);
