#pragma once
#include <Satchel/KelRecord.h>

// True while the host captures a session or replays one. The pictures of such runs are compared, so several
// settings take fixed values then.
inline bool vNEIsCapturingOrReplaying() {
    const KelRecord* record = KelRecord::GetMain();
    return record != nullptr && (record->IsCapture() || record->IsReplay());
}
