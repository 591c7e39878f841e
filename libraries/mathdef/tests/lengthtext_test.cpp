/*
 * Checks how lengths and places are put into words for metric and inch jobs. The numbers keep
 * their value in both; the unit decides the decimals, as a rule two for mm and four for inch.
 */
#include "mathdef/lengthtext.h"

#include <gtest/gtest.h>

namespace {

using measures::krUnitsFactory;

TEST(LengthText, TellsPlacesInTheUnitsOfTheJob) {
  // The y rounds to zero and has to lose its minus sign with it.
  const cadcam::krTPoint3d<double> place(4.118, -0.00004, -30.5);
  EXPECT_EQ(measures::GetPlaceText(place, krUnitsFactory::Metric).Wide(),
            L" One such place is at x 4.12 mm, y 0.00 mm, z -30.50 mm.");
  EXPECT_EQ(measures::GetPlaceText(place, krUnitsFactory::Inch).Wide(),
            L" One such place is at x 4.1180 inch, y 0.0000 inch, z -30.5000 inch.");
}

TEST(LengthText, ShowsADigitOfFineLengths) {
  // Lengths too small for the usual decimals get as many as their first digit needs, so 0.0042 mm
  // gives 0.004. Below 1e-6 mm the text falls back to 0.00.
  const struct {
    double length;
    krUnitsFactory::Units units;
    const wchar_t* text;
  } cases[] = {
      {1.005e-2, krUnitsFactory::Metric, L"0.01 mm"},   {0.0096, krUnitsFactory::Metric, L"0.01 mm"},
      {0.0042, krUnitsFactory::Metric, L"0.004 mm"},    {-0.0006, krUnitsFactory::Metric, L"-0.0006 mm"},
      {1e-6, krUnitsFactory::Metric, L"0.000001 mm"},   {9e-7, krUnitsFactory::Metric, L"0.00 mm"},
      {0, krUnitsFactory::Metric, L"0.00 mm"},          {0.00012, krUnitsFactory::Inch, L"0.0001 inch"},
      {0.00004, krUnitsFactory::Inch, L"0.00004 inch"},
  };
  for (const auto& [length, units, text] : cases)
    EXPECT_EQ(measures::GetLengthText(length, units).Wide(), text);
}

}  // namespace
