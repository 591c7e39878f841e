// The base of the toolpath strategies.
//
// A strategy derives a creator, whose CreateToolPath fills a TPCuts and then runs the stages below in their
// order; CollCtrl only if it doesn't keep the tool off the part by itself. What a job switches on and a stage
// can't do raises krTpengineEx.
#pragma once

#include "cadcam/toolpath/krtoolpath.h"
#include "engine/cuts/krtpoperationsprogressdata.h"
#include "engine/cuts/tpcuts.h"
#include "engine/job/c5axistool.h"
#include "engine/job/krtpcreatorarguments.h"
#include "engine/job/tpcreatorfactoryinterface.h"
#include "engine/slicer/krsplittool.h"
#include "params/kr5axparams.h"

class TPCreator : public TPCreatorBase {
 protected:
  explicit TPCreator(const krTPCreatorArguments& arguments);

  // Gives every point its tool axis. Without a tilt strategy points keep what they have.
  void Tilt(const krToolAxisControlParams& toolAxisControl);
  // Marks the points at which the tool collides, as far as the job asks for it.
  void CollCtrl(TPCuts& cuts);
  // Makes a section of every contour, in the units of the job. Feed rates are those of the parameters.
  cadcam::krToolPath CreateRealTP(const TPCuts& cuts);
  // Makes it the result of the calculation.
  void Write(cadcam::krToolPath toolPath);
  void PostWrite();
  // For strategies that take the stock off layer by layer. What more is known of the layers follows, each
  // sentence with a blank before it.
  static void WarnOfEmptyToolPath(const misc::krstring& more = {});
  // Of what stays since the tool is too short. A tolerance doesn't count.
  void WarnOfMissingLength(const RotConfSpace::krMissingLength& missing) const;
  // Of a stock that the job's stock type leaves out, if it reaches farther from the axis than the toolpath
  // takes for granted.
  void WarnOfUnusedStock(double reach, double assumedReach) const;
  // Of a stepover that is wider than the tool.
  void WarnOfRidges(double stepover) const;
  // Of layers that are thicker than the tool's flutes are long.
  void WarnOfShortFlutes(double depthStep, double thickestLayer) const;
  // Tells the host which moves of the result collide.
  void SetDetailedCollisionInfo();

  const krTPCreatorArguments arguments_;
  kr5axParams params_;  // the strategy's own: it may change them
  const C5AxisTool tool_;
  krTpOperationsProgressData progress_;
};

// Where layers lie that have no cuts, by their distances from the axis: a sentence for WarnOfEmptyToolPath.
misc::krstring GetLayersText(const std::vector<double>& distances, measures::krUnitsFactory::Units units);
