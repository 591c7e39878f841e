/*
 * Checks what the debug drawing of blades, cuts and tilt maps sends to a viewer. A recorder takes
 * the viewer's place and sorts the drawings by group name. The visualizer is set to one stage, so
 * drawings meant for another stage must not arrive. The test then looks at names, counts and
 * coordinates.
 */
#include "toolpathstrategies/multiblade/tilting/showpositions.h"

#include <gtest/gtest.h>

#include <map>

#include "engine/job/visualizer.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using Stage = krMultibladeDebugVisualizer::Stage;

struct Recorder : glimpse::Viewer {
  void Add(const glimpse::Drawing& drawing) override { groups[drawing.group].push_back(drawing); }
  void SetGroupVisibility(const std::string&, bool) override {}
  void Show() override {}
  void Clear() override {}
  void RegisterCallback(const std::string&, std::function<void(const std::string&)>) override {}
  std::map<std::string, std::vector<glimpse::Drawing>> groups;
};

TEST(ShowPositions, DrawsIntoGroupsOfItsStage) {
  const auto recorder = std::make_shared<Recorder>();
  glimpse::Visualizer::SetViewer(recorder);
  const krMultibladeDebugVisualizer visualizer(Stage::Tilting);
  const krDebugGroup group{visualizer, Stage::Tilting, "test"};
  const test::Channel channel;
  auto blade = std::make_shared<krBlade>();
  blade->push_back(
      channel.MakeSlice([](double) { return 0; }, {{10, 20, 30}}));  // rises along the left flank
  blade->SetSysPtTVals({5, 15, 15, 50});
  krBlades blades;
  blades.push_back(blade);
  ShowBlades(group, blades);
  ShowBlades({visualizer, Stage::Roughing, "hidden"}, blades);
  ShowCutPositions(group / "cut", *blade->front()->front());
  const collMap::krSweepPolySet map = collMap::MakeRectangle(1, 0.5, {0, 1});
  ShowMap(group / "flat", map);
  ShowMapOnSphere(group / "ball", map, collMap::krVirtualRotator({0, 0, 1}), {1, 2, 3});
  // The viewer is shared by the whole process, so it is taken out again before other tests run.
  // The recorder lives on through the local pointer.
  glimpse::Visualizer::SetViewer(nullptr);

  auto& groups = recorder->groups;
  // Asking for a missing group adds an empty one, so a wrong name shows as a size of 0.
  EXPECT_EQ(groups["32_Tilting/test/SphereCenter"].size(), 1);
  EXPECT_EQ(groups["32_Tilting/test/BladePosValues"].front().text, "-1.000000");
  // Only one flank has a slice; there t = 15 lies half-way between the first two positions.
  const auto& points = groups["32_Tilting/test/SystemPoints"];
  ASSERT_EQ(points.size(), 2);
  EXPECT_FLOAT_EQ(points[0].coordinates[2], 15);
  EXPECT_EQ(groups["32_Tilting/test/cut"].size(), 6);
  // Flat drawings hold two coordinates for each point, here nine points.
  EXPECT_EQ(groups["32_Tilting/test/flat"].front().coordinates.size(), 2 * 9);
  const auto& ball = groups["32_Tilting/test/ball"];
  ASSERT_EQ(ball.size(), 2);
  for (const auto& part : ball) {
    for (size_t i = 0; i < part.coordinates.size(); i += 3) {
      // Three coordinates for each point. Less the centre (1, 2, 3) they must have length 1, as
      // the map is drawn on a unit sphere.
      EXPECT_NEAR(
          std::hypot(part.coordinates[i] - 1, part.coordinates[i + 1] - 2, part.coordinates[i + 2] - 3), 1,
          1e-5);
    }
  }
  // Also catches the blades drawn for the roughing stage, whose group would not begin like this.
  for (const auto& [name, drawings] : groups) EXPECT_TRUE(name.starts_with("32_Tilting/test")) << name;
}

}  // namespace
