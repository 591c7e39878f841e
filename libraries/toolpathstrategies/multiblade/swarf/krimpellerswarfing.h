// Leads a tool round a blade that it cuts with its side.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "toolpathstrategies/multiblade/swarf/fitrails.h"
#include "toolpathstrategies/multiblade/swarf/krflattip.h"
#include "toolpathstrategies/multiblade/swarf/krswarfrest.h"

class krImpellerSwarfing {
 public:
  using Point = krSwarfFlank::Point;
  using Section = std::vector<krSwarfPathPoint>;

  // The rails run round the foot and the top of the blade. The tool follows the lower one and leaves what
  // shall remain on the blade. Its way runs on straight at both ends by the lengths of the extensions, at the
  // start turned away from the blade by their angle. The drive surfaces may lack what closes the whole blade.
  // The tip goes down to the floor. Without the lines along the blade the tool leans wherever it fits best.
  krImpellerSwarfing(const krSwarfTool& tool, const krSwarfParams& params,
                     const meshtools::krMeshes& driveSurfaces, const std::vector<Point>& lowerRail,
                     const std::vector<Point>& upperRail, const krBullNoseDropper& floor,
                     krSwarfLean lean = krSwarfLean::Little, const krBlockedTest& isBlocked = {},
                     const meshtools::krMeshes& whole = {},
                     const RotConfSpace::krBladeRulings& rulings = RotConfSpace::krBladeRulings({}));

  // Empty when the tool gets nowhere.
  Section CalculateToolpath() const;

  // For what passes leave on this blade, measured along the tool's lines.
  krSwarfRest MakeRest() const { return krSwarfRest(flank_, rails_); }
  // The same all over the blade. Beside a low end the tool's lines may run along the blade, all above a strip
  // at its foot.
  krSwarfRest MakeEvenRest() const;
  // The same along the blade's own lines. They leave out its ends and the corner at the floor, but begin
  // right above wide fillets.
  krSwarfRest MakeSideRest(const RotConfSpace::krBladeRulings& rulings) const;

 private:
  // Two points of the tool's axis, beside the rails.
  struct Place {
    krRailPair rails;  // from which it was found
    Point lower, upper;
    krSwarfPathPoint position;
  };

  // Moves a position to where it cuts nothing. False if there is no such place.
  using GiveWayStep = std::function<bool(krSwarfPathPoint&)>;

  Point GetCenter(const cc::krStaticPos& tool) const;
  std::optional<Place> PlaceTool(const krRailPair& rails) const;
  double GetWay(const cc::krStaticPos& from, const cc::krStaticPos& to) const;
  void LevelTurns(std::vector<Place>& places) const;
  std::optional<Place> PlaceBetween(const Place& from, const Place& to) const;
  void KeepTipsInOrder(std::vector<Place>& places) const;
  bool CanGo(const krSwarfPathPoint& from, const krSwarfPathPoint& to) const;
  void AddPlaces(const Place& from, const Place& to, int depth, Section& section) const;
  krRailPair MakeRails(const krSwarfPathPoint& position) const;
  bool GiveWay(const krRailPair& beside, krSwarfPathPoint& position) const;
  bool AddWay(const krSwarfPathPoint& from, const krSwarfPathPoint& to, const GiveWayStep& giveWay,
              int halvings, Section& section) const;
  bool PushOff(krSwarfPathPoint& position) const;
  Section TurnEvenly(std::span<const krSwarfPathPoint> stretch) const;
  void SpreadTurns(Section& section) const;
  Section Extend(const krSwarfPathPoint& end, const Point& way, double length) const;
  void AddExtensions(Section& section) const;

  krSwarfTool tool_;
  krSwarfParams params_;
  krSwarfFlank flank_;
  krBullNoseDropper floor_;
  std::optional<krFlatTip> flatTip_;
  std::vector<krRailPair> pairs_;  // beside the blade, straight across it
  std::vector<krRailPair> rails_;  // as they fit it best
  double fastestTurn_;             // for each unit of the way
};
