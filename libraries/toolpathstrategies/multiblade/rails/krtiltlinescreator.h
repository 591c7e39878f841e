// Places short lines along the tool's axis round blades, which tell how tools are to lean there.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/rails/krsidetiltreportcreator.h"

namespace RotConfSpace {

class krTiltLinesCreator {
 public:
  // The blend value, of the layer between hub and shroud, goes into every line.
  krTiltLinesCreator(const misc::krAutoPointer<krToolPositionCreator>& positionCreator, double blendValue)
      : positionCreator_(positionCreator), blendValue_(blendValue) {}

  // One of these comes first. Four lines at the system points, where the tool leans away from the blade by
  // the largest side tilt, in radians, or as far as it is free.
  void SetSideTiltMode(const misc::krAutoPointer<krSideTiltReportCreator>& reports, double maxSideTilt);
  // 40 lines, in the directions of the blade's rulings.
  void SetSwarfTiltMode() { mode_ = Mode::SwarfTilt; }
  // Lines at the system points that were found on the blade, as the tool leans there already.
  void SetSystemPointMode() { mode_ = Mode::SystemPoints; }

  // Gives the lines to the blades' tilt rails. Blades without a rail lose their slices.
  void CreateTiltLines(krBlades& blades) const;

 private:
  enum class Mode { None, SideTilt, SwarfTilt, SystemPoints };

  std::vector<double> DefineTiltLineLocations(const krBlade& blade) const;
  void Tilt(const krBlade& blade, krToolPosition& position) const;

  misc::krAutoPointer<krToolPositionCreator> positionCreator_;
  double blendValue_;
  Mode mode_ = Mode::None;
  misc::krAutoPointer<krSideTiltReportCreator> reports_;
  double maxSideTilt_ = 0;
};

}  // namespace RotConfSpace
