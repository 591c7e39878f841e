// Tidies up where cuts were taken out.
#pragma once

#include "engine/cuts/tpcuts.h"

// And the passes that have no others.
inline void RemoveEmptySlices(TPCuts& cuts) {
  for (pass& p : cuts.GetPassList())
    std::erase_if(p.GetSliceList(), [](const slice& s) { return s.GetContList().empty(); });
  std::erase_if(cuts.GetPassList(), [](const pass& p) { return p.GetSliceList().empty(); });
}
