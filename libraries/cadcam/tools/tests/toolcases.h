// Cases for the tools: one row makes a tool from its own values, and one check tries the row.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "cadcam/toolparts/krtool.h"

namespace cadcam::test {

using Values = std::vector<double>;
using Tool = misc::krAutoPointer<krTool>;

constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr auto kInch = measures::krUnitsFactory::Inch;

// The codes of what an action raises and of its cause; 0 stands for none.
struct Codes {
  int code = 0, cause = 0;
  bool operator==(const Codes&) const = default;
  friend std::ostream& operator<<(std::ostream& out, const Codes& codes) {
    return out << codes.code << " over " << codes.cause;
  }
};
inline Codes CodesOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const misc::krException& exception) {
    const auto& history = exception.GetHistory();
    return {static_cast<int>(exception.GetErrorCode()),
            history.empty() ? 0 : static_cast<int>(history.front().first)};
  }
  return {};
}

enum class Kind { Length, Number };

// Values that aren't checked have no codes; the others are refused when bad or not finite.
struct ToolValue {
  double value;
  Kind kind = Kind::Length;
  Codes refusal = {};
  Values bad = {};
};

struct ToolCase {
  // Cutting width; lengths of flutes, shoulder and arbor from the tip.
  struct Measures {
    double width, flute, shoulder, overall;
  };

  template <class Make, class Concrete>
  ToolCase(const char* name, std::vector<ToolValue> values, const Measures& measures, const Make& make,
           Values (*read)(const Concrete&))
      : name(name),
        values(std::move(values)),
        measures{measures.width, measures.flute, measures.shoulder, measures.overall},
        make([=](const Values& v) -> Tool { return misc::MakeAutoPointer<Concrete>(make(v)); }),
        read([=](const krTool& tool) { return read(dynamic_cast<const Concrete&>(tool)); }) {}

  const char* name;
  std::vector<ToolValue> values;
  Values measures;
  std::function<Tool(const Values&)> make;
  std::function<Values(const krTool&)> read;
};

inline void ExpectNear(const Values& values, const Values& expected, const char* what) {
  ASSERT_EQ(values.size(), expected.size()) << what;
  for (size_t i = 0; i < values.size(); ++i) EXPECT_NEAR(values[i], expected[i], 1e-9) << what << " " << i;
}

inline Values GetMeasures(const krTool& tool) {
  return {tool.GetBoundingBox(CuttingPart).GetSizeX(), tool.GetFluteLength(), tool.GetShoulderLength(),
          tool.GetOverallLength()};
}

// The tool has its values and measures, also as a clone and after a change of units, and refuses bad values.
inline void CheckTool(const ToolCase& row) {
  SCOPED_TRACE(row.name);
  Values values, inches;
  for (const ToolValue& value : row.values) {
    values.push_back(value.value);
    inches.push_back(value.kind == Kind::Length ? value.value / 25.4 : value.value);
  }
  const Tool tool = row.make(values);
  ExpectNear(row.read(*tool), values, "values");
  ExpectNear(GetMeasures(*tool), row.measures, "measures");

  const Tool clone = tool->Clone();
  EXPECT_EQ(row.read(*clone), row.read(*tool));
  EXPECT_EQ(GetMeasures(*clone), GetMeasures(*tool));
  clone->ChangeUnits(kInch);
  ExpectNear(row.read(*clone), inches, "inch values");
  EXPECT_NEAR(clone->GetOverallLength() * 25.4, row.measures.back(), 1e-9);
  clone->ChangeUnits(kMetric);
  ExpectNear(row.read(*clone), values, "values after inch");
  ExpectNear(GetMeasures(*clone), row.measures, "measures after inch");
  ExpectNear(GetMeasures(*tool), row.measures, "measures of the original");

  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  for (size_t i = 0; i < values.size(); ++i) {
    if (row.values[i].refusal == Codes{}) continue;
    Values bad = row.values[i].bad;
    bad.insert(bad.end(), {std::numeric_limits<double>::quiet_NaN(), kInfinity, -kInfinity});
    for (const double value : bad) {
      Values wrong = values;
      wrong[i] = value;
      EXPECT_EQ(CodesOf([&] { row.make(wrong); }), row.values[i].refusal) << "value " << i << ": " << value;
    }
  }
}

}  // namespace cadcam::test
