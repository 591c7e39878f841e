// Where a tool meets the part and its stock, layer by layer.
#pragma once

#include <optional>

#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/rotary/radiallayers.h"
#include "toolpathstrategies/rotary/unrolled/slicerresult.h"

namespace kr::Rotary {

struct StockAndPartSlices {
  SlicerResult part;
  std::optional<SlicerResult> stock;  // none where the stock doesn't reach
  ConeNormalDistance layer;
};

// One for each layer, in their order. The progress may be empty.
std::vector<StockAndPartSlices> CreateStockAndPartSlices(
    const rotary::krRotaryConfig& config, const std::vector<ConeNormalDistance>& layers,
    const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress);

}  // namespace kr::Rotary
