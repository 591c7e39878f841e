/*
 * Converts objects that store lengths between metric and inch: the base class holds the unit and
 * picks the factor, and the derived class multiplies its lengths in Scale.
 */
#include "mathdef/krunits.h"

namespace measures {
namespace {

void RequireKnown(krUnitsFactory::Units units) {
  if (units != krUnitsFactory::Metric && units != krUnitsFactory::Inch) throw krmeasuresException(2141);
}

}  // namespace

double krUnitsFactory::GetScaleFactor(Units from, Units to) {
  if (from == to) return 1.0;
  if (from == Metric && to == Inch) return MetricToInch();
  if (from == Inch && to == Metric) return InchToMetric();
  throw krmeasuresException(2146);
}

krMeasurable::krMeasurable(krUnitsFactory::Units units) : units_(units) {
  RequireKnown(units);
}
krMeasurable::~krMeasurable() = default;

void krMeasurable::ChangeUnits(krUnitsFactory::Units units, bool keepValues) {
  if (units == units_) return;
  RequireKnown(units);
  // Kept values still go through Scale, with factor 1, so that measurable members learn the new
  // unit.
  const double factor = keepValues ? 1.0 : krUnitsFactory::GetScaleFactor(units_, units);
  // Scale runs before the unit is stored: it still sees the old one in GetUnits, which also stays
  // if Scale throws.
  Scale(units, factor);
  units_ = units;
}

}  // namespace measures

krmeasuresException::krmeasuresException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code,
                    code == 2141   ? L"Unknown Units"
                    : code == 2146 ? L"Undefined ScaleFactor"
                                   : L"Unknown error.",
                    earlier) {}
