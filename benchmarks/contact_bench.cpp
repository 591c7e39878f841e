// A tool element and a mesh triangle: their distance, and when they touch along a move. A million small
// triangles around each element.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "collision/contact/asytonne.h"
#include "collision/contact/bewegung.h"
#include "collision/contact/dreieck.h"
#include "collision/contact/kegelstumpf.h"
#include "collision/contact/kugel.h"
#include "collision/contact/linse.h"
#include "collision/contact/torus.h"

namespace {

using prof::Vektor;

// Triangles of about 1 mm within 5 mm of a tool of the given radius and height.
std::vector<prof::Dreieck> makeTriangles(double radius, double height) {
  std::mt19937 random(1);
  // For radius 10 and height 20 the middles lie within 15 of the axis in x and in y, and from -5
  // to 25 in z.
  std::uniform_real_distribution<double> wide(-radius - 5, radius + 5), high(-5, height + 5), near(-0.5, 0.5);
  std::vector<prof::Dreieck> triangles;
  while (triangles.size() < 1000000) {
    const Vektor p(wide(random), wide(random), high(random));
    // Each corner is at most 0.5 from the middle along each axis, so a triangle fits into a cube
    // of 1 mm.
    const auto corner = [&] { return p + Vektor(near(random), near(random), near(random)); };
    const Vektor a = corner(), b = corner();
    triangles.emplace_back(a, b, corner());
  }
  return triangles;
}

// Calls work(triangle) for each triangle and gives the time of one call.
template <class Work>
void measureWork(benchmark::State& state, const Work& work) {
  // There is one such list for each type of work: one for the distances and one for the moves. All
  // elements of a kind thus meet the same triangles, laid out for radius 10 and height 20 whatever
  // their own size. The list is not const because the work of measureMove takes its triangle by
  // plain reference.
  static std::vector<prof::Dreieck> triangles = makeTriangles(10, 20);
  for (auto _ : state) {
    // Adding up the results and handing over the sum keeps the compiler from dropping the calls.
    double sum = 0;
    for (prof::Dreieck& triangle : triangles) sum += work(triangle);
    benchmark::DoNotOptimize(sum);
  }
  // A rate is the count divided by the time, and inverting it gives seconds per triangle: 10
  // rounds over a million triangles in 0.5 s show as 50 ns.
  state.counters["per triangle"] =
      benchmark::Counter(static_cast<double>(state.iterations() * triangles.size()),
                         benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

void measure(benchmark::State& state, const prof::Werkzeug& element) {
  // The axis has length 1, as 0.36 + 0.64 = 1, and leans about 37 degrees from z, while the block
  // of triangles stands upright.
  const prof::Tippunkt tip(Vektor(0, 0, 0), Vektor(0.6, 0, 0.8));
  measureWork(state, [&](const prof::Dreieck& triangle) {
    // Both start from zero for each triangle, so nothing passes from one call to the next through
    // them.
    int corner = 0, edge = 0;
    return dreieckAbstand(tip, element, triangle, corner, edge).abstand;
  });
}

void measureMove(benchmark::State& state, const prof::Werkzeug& element) {
  // The move is about 2.2 mm long and turns the axis by little more than one degree. The end
  // direction has to be normalized, as its numbers give a length of about 1.006.
  const prof::Bewegung motion({0, 0, 0}, {0.6, 0, 0.8}, {2, 1, 0}, Vektor(0.61, 0.02, 0.8).Normalized());
  measureWork(state, [&](prof::Dreieck& triangle) {
    return motion.KollisionsIntervall(element, triangle).has_value();
  });
}

BENCHMARK_CAPTURE(measure, Kugel, prof::Kugel(10, 0))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measure, Zylinder_flach, prof::Zylinder_flach(20, 10, 0))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measure, Konus_links_hoch, prof::Konus_links_hoch(20, 5, 10, 0))
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measure, Torus, prof::Torus(7, 3, 0))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measure, Linse, prof::Linse(8, 20, 0))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measure, AsyTonne, prof::AsyTonne(6, 8, 20, 30, 0))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measureMove, Kugel, prof::Kugel(10, 0))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measureMove, Zylinder_flach, prof::Zylinder_flach(20, 10, 0))
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measureMove, AsyTonne, prof::AsyTonne(6, 8, 20, 30, 0))->Unit(benchmark::kMillisecond);

}  // namespace
