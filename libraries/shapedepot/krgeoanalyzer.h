// Tells users what in their geometry may make a calculation fail.
#pragma once

#include "cadcam/mesh/krmesharray.h"
#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"

class KR_EXPORT krGeoAnalyzer {
 public:
  using Units = measures::krUnitsFactory::Units;

  class AnalysisParams {
   public:
    // What counts as equal: lengths, for trim loops differences of parameters.
    double GetTolerance() const { return tolerance_; }
    void SetTolerance(const double& tolerance) { tolerance_ = tolerance; }
    Units GetUnits() const { return units_; }  // that meshes should have
    void SetUnits(const Units& units) { units_ = units; }

   private:
    double tolerance_ = 1e-6;
    Units units_ = measures::krUnitsFactory::Metric;
  };

  // Hosts keep the numbers.
  enum HintType : uint32_t {
    TRIM_LOOP_NO_UV_POINTS = 0,
    TRIM_LOOP_TOO_FEW_UV_POINTS = 1,
    TRIM_LOOP_NOT_CLOSED = 2,
    TRIM_LOOP_MULTIPLE_LOOPS = 3,
    TRIM_LOOP_OUTSIDE_DOMAIN = 4,
    CURVE_NO_CONTROL_POINTS = 5,
    CURVE_NEARLY_CLOSED = 6,
    CURVE_DUPLICATED_CONTROL_POINTS = 7,
    MESH_EMPTY = 8,
    MESH_UNITS_DIFFER = 9
  };
  struct Hint {
    HintType type;
    misc::krstring message;
  };
  using Hints = std::vector<Hint>;

  static Hints Analyze(const cadcam::krTMesh<double>& mesh, const AnalysisParams& params);
  // Curves of parameter planes have no hints.
  static Hints Analyze(const krCurve& curve, const AnalysisParams& params);
  // The trim loops, and the attached mesh.
  static Hints Analyze(const krSurface& surface, const AnalysisParams& params);
  // The messages start with the number of the element.
  static Hints Analyze(const krMeshArray& meshes, const AnalysisParams& params);
  static Hints Analyze(const krCurvArray& curves, const AnalysisParams& params);
  static Hints Analyze(const krSurfArray& surfaces, const AnalysisParams& params);
};
