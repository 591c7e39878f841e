/*
 * Draws from two threads into a viewer that records its calls, and compares the record at the end.
 */
#include "engine/job/visualizer.h"

#include <gtest/gtest.h>

#include <thread>

namespace glimpse {
namespace {

struct Recorder : Viewer {
  void Add(const Drawing& drawing) override { drawings.push_back(drawing); }
  void SetGroupVisibility(const std::string& group, bool visible) override {
    log += group + (visible ? " on;" : " off;");
  }
  void Show() override { log += "show;"; }
  void Clear() override { log += "clear;"; }
  void RegisterCallback(const std::string& entry, std::function<void(const std::string&)>) override {
    log += entry + ";";
  }
  std::vector<Drawing> drawings;
  std::string log;
};

TEST(Visualizer, EachThreadDrawsIntoItsOwnGroup) {
  const auto recorder = std::make_shared<Recorder>();
  const std::vector<Visualizer::Point> points = {{0, 1e-40, 1e-30}, {1, 2, 3}, {4, 5, 6}};
  // Dropped, as no viewer is set yet.
  Visualizer::AddPoints(points);
  Visualizer::SetViewer(recorder);
  // Just one of the two slashes at the end is cut off.
  Visualizer::SetGroupVisibilityOnce("08_Slicing/rails//", true);
  Visualizer::SetColour(1, 0, 0);
  Visualizer::AddPolyline(points);
  // A new thread starts with a canvas of its own, so this goes to "Default" and not to the group
  // chosen above.
  std::thread([&] { Visualizer::AddTriangles(points); }).join();
  Visualizer::AddPolyline({});
  Visualizer::SetGroupVisibilityOnce("", false);
  Visualizer::Show();
  Visualizer::SetViewer(nullptr);
  Visualizer::Show();
  EXPECT_EQ(recorder->log, "08_Slicing/rails/ on; off;show;");
  ASSERT_EQ(recorder->drawings.size(), 2u);
  EXPECT_EQ(recorder->drawings[0].group, "08_Slicing/rails/");
  EXPECT_EQ(recorder->drawings[0].colour, (std::array<float, 3>{1, 0, 0}));
  // 1e-40 is below the smallest normal float, about 1.2e-38, and becomes 0, while 1e-30 stays. The
  // middle point appears twice, as the end of one line and the start of the next.
  EXPECT_EQ(recorder->drawings[0].coordinates, (std::vector<float>{0, 0, 1e-30f, 1, 2, 3, 1, 2, 3, 4, 5, 6}));
  EXPECT_EQ(recorder->drawings[1].group, "Default");
  EXPECT_EQ(recorder->drawings[1].coordinates.size(), 9u);
}

}  // namespace
}  // namespace glimpse
