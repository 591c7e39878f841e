/*
 * Makes the layers of a job, several at once where possible, and links them to a helix if asked.
 * CreateLayer is the one way to a layer: Series calls it from parallel workers and hands out the
 * results in order, and the transitions between turns go through it, too. ConnectHelix works on
 * the finished list, since whether a turn starts or ends a helix depends on its neighbours having
 * cuts.
 */
#include "toolpathstrategies/multiblade/layers/krlayermaker.h"

#include <algorithm>

#include "mathdef/krangles.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krlayerqueue.h"
#include "toolpathstrategies/multiblade/finishing/kranglechangeensurer.h"
#include "toolpathstrategies/multiblade/layers/helicaltransitions.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayercreator.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

krLayerMaker::Layer krLayerMaker::CreateLayer(krImpellerLayerInfo info) {
  const kr5axParams& job = shared_.job.params;
  // What is cut keeps clear of the blades between its points, too. A reference tool would touch fillets that
  // it nearly fits into at their foot.
  if (!info.isOfReferenceTool) info.extraBladeOffset = 0.5 * job.GetCutTolerance();
  info.isAdaptive = Helper::IsAdaptive(job);
  info.depth = shared_.progression.layerDistance;
  Layer layer = krImpellerLayerCreator(shared_, info).Create();
  // The adaptive layer is made first, then the walls without adaptive paths. The walls' layer
  // takes over the paths, their point creator and the plan, which goes behind its own. Coarse
  // layers do without.
  if (Helper::IsAdaptivePreFinish(job) && !info.isCoarse) {
    info.isAdaptive = false;
    info.isAdaptivePreFinish = true;
    const Layer walls = krImpellerLayerCreator(shared_, info).Create();
    std::swap(walls->adaptivePaths, layer->adaptivePaths);
    walls->adaptivePointCreator = layer->adaptivePointCreator;
    walls->plan.Append(layer->plan);
    layer = walls;
  }
  layer->layerHeight = info.depth;
  return layer;
}

// Drawings come one after another, too.
krLayerMaker::Series::Series(krLayerMaker& maker, int count, Describe describe)
    : maker_(maker),
      describe_(std::move(describe)),
      count_(count),
      atOnce_(maker.shared_.job.visualizer->IsShown() ? 1
                                                      : static_cast<int>(krOpenMPParams::GetWorkerCount())) {}

// A failure is raised only when its layer's turn comes, so the layers before it are still
// delivered.
krLayerMaker::Layer krLayerMaker::Series::Next() {
  if (next_ == made_.size()) MakeMore();
  const Made& made = made_[next_++];
  if (made.failure) std::rethrow_exception(made.failure);
  return made.layer;
}

void krLayerMaker::Series::MakeMore() {
  // With 10 layers and 4 at once, batches hold 4, 4 and 2. Asking beyond the count still makes one
  // layer at a time, because of the lower bound 1.
  made_.assign(static_cast<size_t>(std::clamp(count_ - begun_, 1, atOnce_)), {});
  next_ = 0;
  const auto queue = std::make_shared<krLayerQueue>();
  misc::krParallelForEach({.chunkSize = 1, .sharesInnerLoops = true}, made_, [&](Made& made, size_t i) {
    try {
      krImpellerLayerInfo info = describe_(begun_ + static_cast<int>(i));
      info.queue = queue;
      info.placeInQueue = i;
      made.layer = maker_.CreateLayer(info);
    } catch (...) {
      // Perhaps nobody asks for this layer.
      made.failure = std::current_exception();
    }
    // Stands behind the catch so that a failed layer gives up its place in the queue as well.
    queue->Leave(i);
  });
  // Workers read begun_ to find their layer's number, so it moves on only after all are done.
  begun_ += static_cast<int>(made_.size());
}

krLayerMaker::Layer krLayerMaker::CreateTransitionLayer(krImpellerLayerInfo info, krImpellerLayer& from,
                                                        krImpellerLayer& to) {
  // Fills in the transition that the next call reads. An empty result means that the two turns
  // stay unconnected.
  if (!SetEnds(from, to, info.transition)) return {};
  const auto blade = CreateHelicalTransition(from, to, *info.transition);
  if (!blade) return {};
  info.givenBlades.push_back(blade);
  const Layer between = CreateLayer(info);
  // Changes the tilt in both neighbours as well, so the limit on angle changes, given in degrees,
  // is applied to all three layers.
  if (!Helper::IsTiltLater(shared_.job.params) && SpreadTurnsOfTransition(from, *between, to)) {
    for (krImpellerLayer* layer : {&from, between.Get(), &to})
      krAngleChangeEnsurer(shared_.job.params.GetMaxAngleChange() * mathdef::kDegToRad).Do(*layer);
  }
  return between;
}

void krLayerMaker::ConnectHelix(const Describe& describe, const Describe& describeTransition,
                                Layers& layers) {
  if (!Helper::IsHelical(shared_.job.params)) return;
  // Layer i is found at i + 1, its neighbours at i and i + 2, so the first and last layers need no
  // special case.
  std::vector<bool> hasCuts{false};  // with one more at both ends
  for (const Layer& layer : layers) hasCuts.push_back(layer->GetBlades().MeasureLength() > 0);
  hasCuts.push_back(false);
  const auto ramps = PlaceRamps(layers);
  Layers connected;
  for (size_t i = 0; i < layers.size(); ++i) {
    krImpellerLayerInfo info = describe(static_cast<int>(i));
    // Read before the flags change below: they tell what was planned, not what missing neighbours
    // make of it.
    const bool continues = !info.isHelixStart, isWhole = info.isHelixStart || info.isHelixEnd;
    info.isHelixStart |= !hasCuts[i];
    info.isHelixEnd |= !hasCuts[i + 2];
    Layer layer = layers[i];
    // Only a turn planned for the middle of a helix is made anew when a neighbour has no cuts; it
    // has to start or end the helix now.
    if (hasCuts[i + 1] && !isWhole && (info.isHelixStart || info.isHelixEnd)) {
      info.isHelixCorner = false;
      layer = CreateLayer(info);
      layer->place = layers[i]->place;
    }
    if (i > 0 && continues) {
      shared_.progress.SetExpectedLayers(layers.size() - i);
      krImpellerLayerInfo way = describeTransition(static_cast<int>(i));
      // Blends go over to the hub half way, and their rounds are alike. The topmost turn may only run round
      // the blade's tip, where tools lean otherwise: a short way down would turn them too fast.
      if (!Helper::IsBlendFinish(shared_.job.params) && i > 1) way.transition->ramp = ramps[i];
      // The last one in the list is the turn before, in its new form if it was remade.
      if (const Layer between = CreateTransitionLayer(way, *connected.back(), *layer)) {
        between->place = (connected.back()->place + layer->place) / 2;
        connected.push_back(between);
      }
    }
    connected.push_back(layer);
  }
  layers = connected;
}

void krLayerMaker::SetLayerCount(int count, int stepsPerLayer) {
  uint64_t steps = std::max(0, count);
  // Ten turns have nine transitions between them, 19 steps. Zero is left out, as the unsigned 2 *
  // 0 - 1 would wrap round.
  if (Helper::IsHelical(shared_.job.params) && steps > 0) steps = 2 * steps - 1;
  // Adaptive paths take longest: each channel is a step more.
  const uint64_t channels =
      Helper::IsAdaptive(shared_.job.params) ? steps * shared_.wheel.separateBlades.size() : 0;
  // Walls double the steps only after the channels are counted, because each layer has its
  // adaptive paths just once.
  if (Helper::IsAdaptivePreFinish(shared_.job.params)) steps *= 2;
  shared_.progress.SetSteps(steps);
  shared_.progress.SetProgressStep(misc::MakeAutoPointer<krProgressStep>(steps * stepsPerLayer + channels));
}

}  // namespace RotConfSpace
