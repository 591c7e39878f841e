// A mesh of five million triangles to and from memory in the binary format, against a copy of the same bytes.
#include <benchmark/benchmark.h>

#include "cadcam/binary/krbihelper.h"
#include "cadcam/binary/krbohelper.h"
#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

const Mesh& GetMesh() {
  static const Mesh mesh =
      misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus<double>(2500, 1000));
  return mesh;
}

void Write(misc::krMemoryIOStream& stream) {
  cadcam::krBOHelper(stream) << GetMesh();
}

void CopyMesh(benchmark::State& state) {
  misc::krMemoryIOStream written;
  Write(written);
  for (auto _ : state) {
    misc::krMemoryIOStream stream;
    stream.Write(written.GetHandle(), written.GetSize());
  }
}

void WriteMesh(benchmark::State& state) {
  GetMesh();
  for (auto _ : state) {
    misc::krMemoryIOStream stream;
    Write(stream);
  }
}

void ReadMesh(benchmark::State& state) {
  misc::krMemoryIOStream stream;
  Write(stream);
  for (auto _ : state) {
    stream.SetReadPosition(0);
    Mesh mesh;
    cadcam::krBIHelper(stream, {}) >> mesh;
  }
}

BENCHMARK(WriteMesh)->Unit(benchmark::kMillisecond)->MinTime(2);
BENCHMARK(ReadMesh)->Unit(benchmark::kMillisecond)->MinTime(2);
// Fresh memory takes the system a while: the first rounds count little.
BENCHMARK(CopyMesh)->Unit(benchmark::kMillisecond)->MinTime(2);

}  // namespace
