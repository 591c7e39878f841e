// The library's parallel loop.
#pragma once

#include <cstdint>
#include <functional>
#include <iterator>
#include <type_traits>

#include "platform/os/krexport.h"

namespace misc {

enum class krParallelSchedule : uint32_t { Dynamic, Static, Guided };

struct krParallelForSettings {
  uint32_t chunkSize = 0;  // iterations that a thread takes at once; 0 chooses by their number
  krParallelSchedule schedule = krParallelSchedule::Dynamic;
  bool enabled = true;  // false runs the loop on the calling thread
  // Threads that find no iteration left help with the loops inside of the others'. For few and long ones.
  bool sharesInnerLoops = false;
};

// Calls body(i) for begin <= i < end. The body must be safe to run for several indices at once; it runs under
// the caller's floating-point settings. Inside another parallel loop it runs on the calling thread, unless
// that one shares its inner loops.
//
// When iterations throw, the exception of the lowest index is raised after the loop, whatever the number of
// threads; indices above a failed one are skipped as far as they haven't started. Exceptions outside the
// krException family become krException with code 0 and a text that contains theirs.
KR_EXPORT void krParallelFor(const krParallelForSettings& settings, int32_t begin, int32_t end,
                             const std::function<void(int32_t)>& body);

// The same for all items of an array: calls body(item, index), or body(item).
template <class Items, class Body>
void krParallelForEach(const krParallelForSettings& settings, Items&& items, const Body& body) {
  krParallelFor(settings, 0, static_cast<int32_t>(std::size(items)), [&](int32_t i) {
    const auto index = static_cast<size_t>(i);
    if constexpr (std::is_invocable_v<const Body&, decltype(items[index]), size_t>) {
      body(items[index], index);
    } else {
      body(items[index]);
    }
  });
}

// Which worker of the loop runs the caller: 0 to krOpenMPParams::GetWorkerCount() - 1, so that each can have
// its own of what serves one thread only. A thread keeps its number in inner loops. 0 outside of loops.
KR_EXPORT uint32_t GetWorkerNumber();

}  // namespace misc
