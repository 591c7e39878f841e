// The multiblade strategy: finishes blades and clears the channels between them, in five axes.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "platform/tpengine/cuts/tpcreator.h"
#include "platform/tpengine/impeller/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/krtpcontactinfostash.h"

class TPCreatorMultiblade : public TPCreator {
 public:
  explicit TPCreatorMultiblade(const krTPCreatorArguments& arguments);
  void CreateToolPath() override;

 private:
  void CreateRawCuts(TPCuts& cuts);
  void CreateLinks(TPCuts& cuts);
  void AttachContactInfo();

  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> axis_;  // of the part; empty until it is found
  krTPContactInfoStash contacts_;
  misc::krAutoPointer<RotConfSpace::krContactAndNormalFinder> contactFinder_;  // empty without layers
};

class TPCreatorFactoryMultiblade : public TPCreatorFactoryInterface {
 public:
  bool IsApplicable(const kr5axParams& params) const override;
  std::unique_ptr<TPCreatorBase> Create(const krTPCreatorArguments& arguments) const override;
};

KR_EXPORT misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryMultiblade();
