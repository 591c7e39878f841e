// fingerprint SEED... [OPTION...]: prints a line for each random job with a hash over the bits of all its
// moves. Equal lines from two states of the library mean equal paths. Options are those of joboptions.h.
// Eight at once: seq 27 | xargs -P8 -n1 build/release/trials/fingerprint | sort -n
#include <omp.h>

#include <bit>
#include <cstdlib>
#include <iostream>
#include <string_view>

#include "platform/os/messagebox.h"
#include "trials/randomjob.h"
#include "trials/wholeshaft.h"

using namespace trials;

namespace {

// Any changed bit changes it.
class Hash {
 public:
  void Add(uint64_t bits) { value_ = std::rotl((value_ ^ bits) * 0x100000001b3, 29); }
  void Add(double number) { Add(std::bit_cast<uint64_t>(number)); }
  void Add(const cadcam::krCNCMove& move) {
    const auto& p = move.GetPosition();
    const auto& axis = move.GetToolOrientation();
    for (const double number : {p.x, p.y, p.z, axis.x, axis.y, axis.z, move.GetMoveScalar()}) Add(number);
    Add(uint64_t{move.GetMoveFlags()} << 1 | move.GetMoveBoolean());
  }
  uint64_t Get() const { return value_; }

 private:
  uint64_t value_ = 0xcbf29ce484222325;
};

void Print(krShapeDepot&& job) {
  interact::krUpdateHandlerGeneric handler;
  job.SetUpdateHandler(handler);
  krShapeDepot::krCollisionsReport report;
  Hash hash;
  size_t count = 0;
  for (const auto& pass : job.CalcToolPath(report).GetChildren())
    for (const auto& slice : pass->GetChildren())
      for (const auto& section : slice->GetChildren()) {
        hash.Add(static_cast<uint64_t>(section->GetKind()));
        for (const auto& move : *section) hash.Add(*move), ++count;
      }
  std::cout << ' ' << std::hex << hash.Get() << std::dec << " moves=" << count;
}

}  // namespace

int main(int count, char** arguments) {
  // One thread, and nothing that earlier runs have stored.
  omp_set_num_threads(1);
  setenv("KR_USE_ENVIRONMENT_VARS", "1", true);
  setenv("KR_tpengine_OpenmpParams_ThreadCount", "1", true);
  setenv("KR_tpengine_Caching_Enabled", "0", true);

  JobOptions options;
  std::vector<std::string_view> seeds(arguments + 1, arguments + count);
  options.Take(seeds);
  int warnings = 0;
  os::SetMessageBoxHandler([&](const std::wstring&, const std::wstring&, uint32_t) {
    ++warnings;
    return 1;
  });
  for (const std::string_view seed : seeds) {
    warnings = 0;
    std::cout << seed;
    try {
      const uint64_t number = std::strtoull(seed.data(), nullptr, 10);
      Print(options.isShaft ? std::move(MakeShaft(number, options)->depot)
                            : RandomJob(number, options).depot);
    } catch (const misc::krException& e) {
      std::cout << " error: " << misc::ToNarrowString(e.GetMessageWithHistory());
    }
    std::cout << " warnings=" << warnings << std::endl;
  }
}
