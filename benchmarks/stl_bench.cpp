// Reading and writing STL files of a torus, points made one.
#include <benchmark/benchmark.h>

#include <cmath>
#include <filesystem>

#include "cadcam/stl/krstlreader.h"
#include "cadcam/stl/krstlwriter.h"

namespace {

using Mesh = cadcam::krTMesh<double>;

Mesh Torus(int around, int across) {
  Mesh::Points points;
  Mesh::Triangles triangles;
  // Both indices wrap round, so the last row and column join the first and the mesh closes without
  // doubled points: with 1000 by 500, index(1000, 3) is 3 again.
  const auto index = [&](int i, int j) { return static_cast<uint32_t>(i % around * across + j % across); };
  for (int i = 0; i < around; ++i) {
    for (int j = 0; j < across; ++j) {
      const double a = 2 * M_PI * i / around, b = 2 * M_PI * j / across, radius = 40 + 15 * std::cos(b);
      points.emplace_back(radius * std::cos(a), radius * std::sin(a), 15 * std::sin(b));
      // Both triangles of a cell run the same way round, with their normals pointing out of the
      // tube.
      triangles.emplace_back(index(i, j), index(i + 1, j), index(i + 1, j + 1));
      triangles.emplace_back(index(i, j), index(i + 1, j + 1), index(i, j + 1));
    }
  }
  return Mesh(points, triangles, measures::krUnitsFactory::Metric);
}

void WriteAndRead(benchmark::State& state, bool binary, bool read) {
  const int millions = static_cast<int>(state.range(0));
  // 1000 * 500 cells of two triangles make a million, and more millions only make the grid finer
  // across the tube.
  const Mesh mesh = Torus(1000, 500 * millions);
  const misc::krstring path((std::filesystem::temp_directory_path() / "kr_bench.stl").string());
  // Reading needs the file before the loop. For writing, it means that each timed round replaces a
  // file that is already there.
  cadcam::krSTLWriter::WriteFile(path, mesh, {.binary = binary});
  for (auto _ : state) {
    if (!read) {
      cadcam::krSTLWriter::WriteFile(path, mesh, {.binary = binary});
      continue;
    }
    // Each round reads into an empty mesh, so the count below is that of one reading.
    Mesh result(measures::krUnitsFactory::Metric);
    cadcam::krSTLReader::ReadFile(path, result);
    if (result.GetNumberOfTriangles() != mesh.GetNumberOfTriangles())
      state.SkipWithError("triangles are missing");
  }
  std::filesystem::remove(misc::ToNarrowString(path));
}

// The flags are binary and read. Reading is also timed with ten million triangles, writing with
// one million only.
BENCHMARK_CAPTURE(WriteAndRead, read_binary, true, true)
    ->Arg(1)
    ->Arg(10)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(WriteAndRead, read_ascii, false, true)
    ->Arg(1)
    ->Arg(10)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(WriteAndRead, write_binary, true, false)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(WriteAndRead, write_ascii, false, false)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
