/*
 * Checks the text that WriteToolText makes of cadcam tools: the class line first, then dimensions,
 * then holder and arbor. GetText collects each result in a new stream, and the tests look for
 * pieces of it, with the blanks that line up the labels.
 */
#include "shapedepot/dump/tooltext.h"

#include <gtest/gtest.h>

#include <sstream>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/everytool.h"
#include "cadcam/turningtools/krturningtools.h"

namespace {

std::wstring GetText(const cadcam::krTool& tool) {
  std::wostringstream stream;
  WriteToolText(stream, tool);
  return stream.str();
}

TEST(ToolText, ABullMillHasItsDimensionsAndSolids) {
  const std::wstring text = GetText(cadcam::krBullMill());
  EXPECT_EQ(0u, text.find(L"class cadcam::krBullMill\nGetCornerRadius     = "));
  EXPECT_NE(text.npos, text.find(L"\nGetCornerRadiusType = corner\nGetShoulderLength   = "));
  EXPECT_NE(text.npos, text.find(L"\nHOLDER RevolvedSolid\nHOLDER X="));
  EXPECT_NE(text.npos, text.find(L"\nARBOR RevolvedSolid\nARBOR X="));
}

// All but four kinds can be described.
TEST(ToolText, EveryToolNamesItsClass) {
  size_t failures = 0;
  // A tool either gives a text that ends with a line break or throws exactly this message. Other
  // exceptions fail the test.
  for (const auto& tool : cadcam::test::MakeEveryTool()) {
    try {
      const std::wstring text = GetText(*tool);
      EXPECT_EQ(0u, text.find(L"class cadcam::kr"));
      EXPECT_EQ(L'\n', text.back());
    } catch (const misc::krException& failure) {
      EXPECT_EQ(L"krToolLoggerVisitor: Not implemented!", failure.GetMessage());
      ++failures;
    }
  }
  EXPECT_EQ(4u, failures);
}

TEST(ToolText, GrooveToolsNameTheirForm) {
  const std::wstring text =
      GetText(cadcam::krGrooveTurningTool(measures::krUnitsFactory::Metric, cadcam::krGrooveType::D));
  // The form's text brings its own blank, so two follow the equals sign.
  EXPECT_NE(text.npos, text.find(L"\nType =  Type D\nParameter A = "));
  EXPECT_NE(text.npos, text.find(L"\nHOLDER TurningSolidDefinition\nHOLDER Groove\nHOLDER "));
}

}  // namespace
