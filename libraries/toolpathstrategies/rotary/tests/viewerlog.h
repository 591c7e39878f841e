// Notes what the drawings for developers show.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/job/visualizer.h"

// Drawings, shows and clears are added to one text in the order of the calls, as in
// "walls;show;clear;", and callbacks are kept for tests to invoke; their names and visibility
// changes leave no trace.
struct ViewerLog : glimpse::Viewer {
  void Add(const glimpse::Drawing& drawing) override { log += drawing.group + ";"; }
  void SetGroupVisibility(const std::string&, bool) override {}
  void Show() override { log += "show;"; }
  void Clear() override { log += "clear;"; }
  void RegisterCallback(const std::string&, std::function<void(const std::string&)> function) override {
    callbacks.push_back(std::move(function));
  }
  std::string log;
  std::vector<std::function<void(const std::string&)>> callbacks;
};
