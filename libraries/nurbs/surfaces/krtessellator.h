// Turns NURBS surfaces into triangle meshes.
//
// Failures aren't raised: whoever asks gets the best mesh there is, and a code and message that tell what
// became of it. A tessellator serves one thread at a time; it uses several itself.
#pragma once

#include "cadcam/mesh/krmesharray.h"
#include "nurbs/surfaces/krsurfarray.h"

namespace lattix {
struct GridSettings;
}

class KR_EXPORT krTessellator {
 public:
  using Units = measures::krUnitsFactory::Units;
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  // The numbers are part of reports and of hosts.
  enum TessErrorCode : uint32_t {
    NoError = 0,
    FirstMethodFailed = 1,  // a second one made the mesh; that of several surfaces together lacks some
    AttachedMesh = 3,       // the second one failed, too: the result is the attached mesh, if any
    EmptyMesh = 4           // in reports only
  };

  class KR_EXPORT TessellationParams {
   public:
    const double& GetTriangulationTolerance() const { return tolerance_; }
    void SetTriangulationTolerance(const double& tolerance) { tolerance_ = tolerance; }
    // Whether there is a limit for the edges of cells, whose diagonals may be longer.
    const bool& GetMaximumEdgeLengthFlg() const { return hasMaximumEdgeLength_; }
    void SetMaximumEdgeLengthFlg(const bool& flag) { hasMaximumEdgeLength_ = flag; }
    const double& GetMaximumEdgeLength() const { return maximumEdgeLength_; }
    // A negative length raises krKRShapeDepotException 1998.
    void SetMaximumEdgeLength(const double& length);

   private:
    double tolerance_ = 0;
    bool hasMaximumEdgeLength_ = false;
    double maximumEdgeLength_ = 0;
  };

  class SurfaceTessellationReport {
   public:
    const TessErrorCode& GetErrorCode() const { return code_; }
    const misc::krstring& GetErrorMessage() const { return message_; }
    void SetErrorCode(const TessErrorCode& code) { code_ = code; }
    void SetErrorMessage(const misc::krstring& message) { message_ = message; }

   private:
    TessErrorCode code_ = NoError;
    misc::krstring message_;
  };
  using Reports = std::vector<SurfaceTessellationReport>;

  // The limit for edges counts; the tolerance comes with each call.
  const TessellationParams& GetTesselationParams() const { return params_; }
  void SetTesselationParams(const TessellationParams& params) { params_ = params; }
  // Meshes get a normal of unit length for each point, on the outer side of the surface, and the corners of
  // their triangles refer to it. Off at first.
  void SetPopulateVertexNormals(bool flag) { populateVertexNormals_ = flag; }
  // Of the last surface that was tessellated.
  TessErrorCode GetTessellationErrorCode() const { return last_.GetErrorCode(); }
  const SurfaceTessellationReport& GetLastReport() const { return last_; }

  // The tolerance is how far the mesh may be from the surface. Without units those of the attached mesh
  // count, or else metric ones. The result is never an empty pointer.
  Mesh GetTessellationFromSurf(const krSurface& surface, double tolerance);
  Mesh GetTessellationFromSurf(const krSurface& surface, double tolerance, Units units);
  // One mesh and one report for each surface, in their order; a mesh may be empty.
  misc::krAutoPointer<krMeshArray> GetTessellationFromSurfArray(const krSurfArray& surfaces,
                                                                double tolerance);
  misc::krAutoPointer<krMeshArray> GetTessellationFromSurfArray(const krSurfArray& surfaces, double tolerance,
                                                                Reports& reports);
  misc::krAutoPointer<krMeshArray> GetTessellationFromSurfArray(const krSurfArray& surfaces, double tolerance,
                                                                Units units);
  misc::krAutoPointer<krMeshArray> GetTessellationFromSurfArray(const krSurfArray& surfaces, double tolerance,
                                                                Units units, Reports& reports);
  // One mesh for all surfaces, which share the points of their common borders: that of a solid is closed.
  // Surfaces that can't be cut into triangles are left out, which the last report says.
  // Whether surfaces are reversed doesn't count, so that neighbours may face opposite sides: a volume or an
  // STL file needs meshtools::OrientMesh first. Without units those of the first attached mesh count, or else
  // metric ones.
  Mesh GetSeamlessTessellationFromSurfArray(const krSurfArray& surfaces, double tolerance);
  Mesh GetSeamlessTessellationFromSurfArray(const krSurfArray& surfaces, double tolerance, Units units);

 private:
  lattix::GridSettings GetSettings(double tolerance) const;
  misc::krAutoPointer<krMeshArray> TessellateAll(const krSurfArrayInt& surfaces, double tolerance,
                                                 const Units* units, Reports& reports);
  Mesh Tessellate(const krSurfaceInt& surface, double tolerance, const Units* units,
                  SurfaceTessellationReport& report) const;

  TessellationParams params_;
  bool populateVertexNormals_ = false;
  SurfaceTessellationReport last_;
};
