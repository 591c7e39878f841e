// One function object made of several lambdas, as VisitWith takes it.
#pragma once

namespace cadcam {

template <class... Functions>
struct krOverloaded : Functions... {
  using Functions::operator()...;
};
template <class... Functions>
krOverloaded(Functions...) -> krOverloaded<Functions...>;  // clang 14 doesn't find it by itself

}  // namespace cadcam
