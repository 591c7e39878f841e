// One function object made of several lambdas, as VisitWith takes it.
#pragma once

namespace cadcam {

template <class... Functions>
struct krOverloaded : Functions... {
  using Functions::operator()...;
};

}  // namespace cadcam
