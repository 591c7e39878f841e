// Links cuts that are in the job's coordinates, as those of impellers are. The tool retracts along its axis
// and travels around a clearance body.
#pragma once

#include <optional>
#include <set>

#include "engine/link/krbodyinstock.h"
#include "engine/link/krclearancebody.h"
#include "engine/link/krlayerlinker.h"
#include "engine/link/krstandingstock.h"
#include "engine/link/kruncutstock.h"

class krCartesianLinker : public krLayerLinker {
 public:
  // Round a cut material may stand up to its height along the points' normals. All but that must outlive the
  // linker.
  krCartesianLinker(const kr5axParams& params, double toolDiameter, krLinkCollisionUtils& collisions,
                    const krClearanceBody& clearance, double materialHeight)
      : krLayerLinker(params, toolDiameter, collisions),
        clearance_(clearance),
        materialHeight_(materialHeight) {}
  // The job begins on this blank. Without one, each cut finds its layer free but for the material round it.
  void SetBlank(const krTurnedBlank& blank, const krToolOutline& tool,
                krStandingStock::IsSolid isSolid = {}) {
    isSolid_ = std::move(isSolid);
    blank_.emplace(blank);
    tool_ = tool;
  }
  // What other jobs may have left: links pass through it at feed only.
  void SetRest(const krTurnedBlank& rest, const krToolOutline& tool) {
    restOutline_.emplace(rest);
    tool_ = tool;
  }
  // How far above a place on a cut they may have left something that has no outline; 0 for most places.
  // Tools that come down there feed from that height on.
  using GetRestHeight = std::function<double(const CIntersectionPoint& place)>;
  void SetRestHeight(GetRestHeight getHeight) { getRestHeight_ = std::move(getHeight); }
  // LinkReachableCuts then takes out the places at which shank or holder would run into stock, and chooses
  // links on which they don't. It must outlive the linker.
  void KeepOutOfStock(const krBodyInStock& body) { body_ = &body; }
  // Rather than turning in stock by more than the angle, in radians, within a short way of its ball, the tool
  // goes up between two cuts.
  void SetSharpTurn(double angle, double shortWay) {
    sharpTurn_ = angle;
    shortWay_ = shortWay;
  }
  // Arcs that lead into cuts and out of them may come from their sides, too, where nothing stands.
  void LeadToSides() { leadsToSides_ = true; }
  // Whether it did take out any.
  bool HasShortenedCuts() const { return hasShortenedCuts_; }
  // As AddRealLinks, but takes out cuts in which the tool has room, while it finds no way in or out. Returns
  // whether there were any. Where that goes for all cuts they stay, with links that are marked as colliding.
  bool LinkReachableCuts(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress);
  // In the middle of the first one that it took out.
  const std::optional<CIntersectionPoint>& GetEnclosedPlace() const { return enclosedPlace_; }

 protected:
  double GetGap(const CContour& from, const CContour& to) const override;
  bool MayStayDown(const CContour&, const CContour&) const override { return true; }
  bool IsTooSharp(const CContour& link) const override;
  Contour ConvertToJob(const CContour& contour) const override;
  CIntersectionPoint Lift(const CIntersectionPoint& point, double height) const override;
  double GetClearanceHeight(const CIntersectionPoint& point) const override {
    return clearance_.GetDistance(point);
  }
  bool IsLeadingAway(const CIntersectionPoint& place) const override {
    return clearance_.IsLeadingAway(place);
  }
  std::vector<CIntersectionPoint> GetWay(const CIntersectionPoint& from,
                                         const CIntersectionPoint& to) const override {
    return clearance_.GetWay(from, to);
  }
  std::vector<CIntersectionPoint> GetWayOut(const CIntersectionPoint& place) const override {
    return clearance_.GetWayOut(place);
  }
  double GetMaterialHeight(const CIntersectionPoint& place) const override;
  void PrepareStock(const TPCuts& cuts) override;
  double GetUncutHeight(const CIntersectionPoint& place, size_t cutsDone, double lowest) const override;
  double GetHeightInBlank(const CIntersectionPoint& place, size_t cutsDone, double lowest) const;
  double GetStandingHeight(const std::function<CIntersectionPoint(double)>& getPlace, size_t cutsDone,
                           double lowest, double highest) const override;
  bool IsStockInWay(const std::vector<CIntersectionPoint>& way, size_t cutsDone,
                    bool isRapid) const override {
    return (blank_ && standing_.IsInWay(way, cutsDone, isRapid)) ||
           (restOutline_ && rest_.IsInWay(way, cutsDone, isRapid));
  }
  bool MayRidgesBeInWay(const std::vector<CIntersectionPoint>& way) const override {
    return blank_ && standing_.MayRidgesBeInWay(way);
  }
  bool IsBodyInStock(const Contours& way) const override;
  Contour BuildBlendSplineLink(const CContour& from, const CContour& to) const override;
  bool IsRampAllowed(const CContour&) const override { return false; }  // it has leads instead
  // Arcs that touch the cut. Other types of leads raise.
  Contours BuildLeads(const CContour& cut, bool isLeadIn, const krLeadController& lead) const override;

 private:
  TPCuts LinkClearCuts(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress);
  std::set<const CContour*> FindEnclosedCuts(const TPCuts& linked);

  const krClearanceBody& clearance_;
  const double materialHeight_;
  double sharpTurn_ = 0, shortWay_ = 0;  // 0: no turn is too sharp
  bool leadsToSides_ = false;
  krUncutStock stock_;
  std::optional<krBlankMap> blank_;
  krToolOutline tool_;
  krStandingStock::IsSolid isSolid_;
  krStandingStock standing_;
  std::optional<krBlankMap> restOutline_;
  krStandingStock rest_;
  GetRestHeight getRestHeight_;
  const krBodyInStock* body_ = nullptr;
  krBodyInStock::ClearCuts clear_;
  bool hasShortenedCuts_ = false;
  std::optional<CIntersectionPoint> enclosedPlace_;
};
