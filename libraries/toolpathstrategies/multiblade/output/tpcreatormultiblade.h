// The multiblade strategy: finishes blades and clears the channels between them, in five axes.
#pragma once

#include <optional>
#include <vector>

#include "engine/cuts/tpcreator.h"
#include "engine/link/krplannedstock.h"
#include "mathdef/krtcylcoordspace.h"
#include "toolpathstrategies/multiblade/cuts/krrotaryconfigurationspacegeo.h"
#include "toolpathstrategies/multiblade/output/krtpcontactinfostash.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

class krBodyInStock;
struct krStepOptions;
struct krTurnedBlank;

class TPCreatorMultiblade : public TPCreator {
 public:
  explicit TPCreatorMultiblade(const krTPCreatorArguments& arguments);
  void CreateToolPath() override;

 private:
  void CreateRawCuts(TPCuts& cuts);
  krTurnedBlank FindBlank() const;
  std::optional<krTurnedBlank> FindSolidBlank(krTurnedBlank blank) const;
  bool AreBladesAboveFirstLayer() const;
  bool WasCutBefore(const CIntersectionPoint::Point& p) const;
  std::optional<krBodyInStock> MakeBodyInStock(const krTurnedBlank& blank) const;
  krStepOptions GetStepOptions() const;
  void CreateLinks(TPCuts& cuts);
  void CheckAxisLimits(const TPCuts& cuts) const;
  void AttachContactInfo();

  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> axis_;  // of the part; empty until it is found
  misc::krAutoPointer<RotConfSpace::krRotaryConfigurationSpaceGeo> geometry_;  // as the layers have it
  misc::krAutoPointer<RotConfSpace::krContour> firstLayer_;  // its profile; empty without layers
  double layerHeight_ = 0;                                   // what stands above it
  bool beginsOnStock_ = false;                               // that the host hands in
  double shortWay_ = 0;                                      // over which tools turn a little only
  std::vector<krPlannedStock::Sample> doubtfulStock_;        // that roughing may have left
  krTPContactInfoStash contacts_;
  misc::krAutoPointer<RotConfSpace::krContactAndNormalFinder> contactFinder_;  // empty without layers
};

class TPCreatorFactoryMultiblade : public TPCreatorFactoryInterface {
 public:
  bool IsApplicable(const kr5axParams& params) const override;
  std::unique_ptr<TPCreatorBase> Create(const krTPCreatorArguments& arguments) const override;
  void RequireGeometry(const kr5axParams& params, const kr5axGeoSet& geometry) const override;
};

KR_EXPORT misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryMultiblade();
