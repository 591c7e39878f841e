// The multiblade strategy: finishes blades and clears the channels between them, in five axes.
#pragma once

#include <optional>

#include "engine/cuts/tpcreator.h"
#include "mathdef/krtcylcoordspace.h"
#include "toolpathstrategies/multiblade/cuts/krrotaryconfigurationspacegeo.h"
#include "toolpathstrategies/multiblade/output/krleftovers.h"
#include "toolpathstrategies/multiblade/output/krroughingstock.h"
#include "toolpathstrategies/multiblade/output/krtpcontactinfostash.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

class TPCreatorMultiblade : public TPCreator {
 public:
  explicit TPCreatorMultiblade(const krTPCreatorArguments& arguments);
  void CreateToolPath() override;

 private:
  void CreateRawCuts(TPCuts& cuts);
  void CreateLinks(TPCuts& cuts);
  void CheckAxisLimits(const TPCuts& cuts) const;
  void AttachContactInfo();

  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> axis_;  // of the part; empty until it is found
  misc::krAutoPointer<RotConfSpace::krRotaryConfigurationSpaceGeo> geometry_;  // as the layers have it
  std::optional<RotConfSpace::krRoughingStock> stock_;  // of other jobs it is gone before
  RotConfSpace::krLeftovers leftovers_;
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
