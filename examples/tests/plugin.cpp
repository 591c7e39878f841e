// A plugin of some other program. It does what fails easily at the library's border: it uses templates that
// call into the library, catches exceptions by their type, and is unloaded while the library's threads sleep.
#include <atomic>
#include <vector>

#include "mathdef/krtpoint.h"
#include "misc/krexception.h"
#include "misc/streams/krbasictypes.h"
#include "misc/threads/krparallelfor.h"

namespace {

bool ArraysReturn() {
  const std::vector<cadcam::krTPoint3d<double>> written{{1, 2, 3}, {4, 5, 6}};
  misc::krMemoryIOStream stream;
  misc::krBOBasicTypes(stream).WriteArray<double>(written.data(), written.size());
  stream.SetReadPosition(0);
  std::vector<cadcam::krTPoint3d<double>> read;
  misc::krBIBasicTypes(stream).ReadArray<double>(read, written.size());
  return read == written;
}

bool ExceptionsAreCaught() {
  try {
    misc::krMemoryIOStream().SetReadPosition(1);
  } catch (const misc::krIdxRangeException<size_t>& exception) {
    return exception.GetIndex() == 1;
  }
  return false;
}

bool LoopsRun() {
  std::atomic<int> sum = 0;
  misc::krParallelFor({}, 0, 1000, [&](int32_t i) { sum += i; });
  return sum == 999 * 1000 / 2;
}

}  // namespace

extern "C" bool Run() {
  return ArraysReturn() && ExceptionsAreCaught() && LoopsRun();
}
