#pragma once

namespace interact {

// The code of the krmiscException that ends an operation when the host wants to stop.
constexpr unsigned int kUserBreak = 6000;

}  // namespace interact
