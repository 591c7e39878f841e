// Opening a job of five million triangles, against zlib alone for the same bytes.
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <fstream>

#include "cadcam/mesh/tests/testmeshes.h"
#include "misc/files/krfileutils.h"
#include "platform/os/paths.h"
#include "shapedepot/krshapedepot.h"

namespace {

constexpr auto kMetric = measures::krUnitsFactory::Metric;

const misc::krstring& GetFile() {
  // The file is made by the first call only; later calls just return its path.
  static const misc::krstring path = [] {
    krMeshArray part;
    part.AddMesh(cadcam::test::MakeTorus<double>(2500, 1000));
    krShapeDepot job(kMetric);
    job.SetMachiningSurfaces(part);
    const misc::krstring file = misc::krFileUtils::CreateUniqueTempFile();
    job.Serialize(file);
    std::atexit([] { misc::krFileUtils::DeleteFile(path); });
    return file;
  }();
  return path;
}

void OpenJob(benchmark::State& state) {
  // This first call writes the file, so that the loop times the opening alone.
  GetFile();
  for (auto _ : state) krShapeDepot(kMetric).Deserialize(GetFile());
}

void Uncompress(benchmark::State& state) {
  std::ifstream file(os::ToNativePath(GetFile().Wide()), std::ios_base::binary);
  // The whole file is in memory before the loop, so no reading is timed.
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  uint32_t sizes[2];
  // The compressed size stands at byte 4, the full size at byte 8 and the zlib data from byte 12
  // on. Copying avoids reading integers through a pointer to characters.
  std::memcpy(sizes, &bytes[4], sizeof sizes);
  for (auto _ : state) {
    // The buffer is left unfilled, as clearing it first would add to the time.
    const auto data = std::make_unique_for_overwrite<Bytef[]>(sizes[1]);
    // zlib overwrites this with the size it wrote, so it is set anew in each round.
    uLongf size = sizes[1];
    uncompress(data.get(), &size, reinterpret_cast<const Bytef*>(&bytes[12]), sizes[0]);
    benchmark::DoNotOptimize(data[size - 1]);
  }
}

BENCHMARK(OpenJob)->Unit(benchmark::kMillisecond)->MinTime(5);
BENCHMARK(Uncompress)->Unit(benchmark::kMillisecond)->MinTime(5);

}  // namespace
