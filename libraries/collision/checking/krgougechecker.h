// Checks a revolved tool against the mesh of a part: does it collide, where does it touch, how does it get
// free.
//
// Lengths are in the units of tool and mesh, which must be the same. Directions may have any length but 0.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krrevolvedtool.h"

class KR_EXPORT krGougeCheckerGeo {
 public:
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  const Mesh& GetMesh() const { return mesh_; }
  // The mesh is shared; don't change it while a checker has it.
  void SetMesh(const Mesh& mesh) { mesh_ = mesh; }

 private:
  Mesh mesh_;
};

// There is nothing to set so far.
struct krGougeCheckerParams {};

struct krGougeCheckerStaticCheckParams {
  cadcam::krTPoint3d<double> position;  // of the tool's tip
  cadcam::krTPoint3d<double> toolAxis;  // from the tip towards the shank
};
struct krGougeCheckerStaticCheckResult {
  bool isColliding = false;
};

struct krGougeCheckerDynamicCheckParams {
  cadcam::krTPoint3d<double> startPosition, startToolAxis;
  cadcam::krTPoint3d<double> endPosition, endToolAxis;
};
struct krGougeCheckerDynamicCheckResult {
  bool isColliding = false;
};

// The tool moves from position + minDistance * direction to position + maxDistance * direction.
struct krGougeCheckerProjectParams {
  cadcam::krTPoint3d<double> position, toolAxis, direction;
  double minDistance = 0, maxDistance = 0;
};
struct krGougeCheckerProjectResult {
  enum Status : uint32_t {
    Blocked,    // the tool collides on the whole way
    NoContact,  // it is free on the whole way
    Contact,
  };
  Status status = Blocked;
  // Where the tool enters the mesh for the last time, in lengths of the direction. Written only for Contact.
  double distance = 0;
};

struct krGougeCheckerDegougeParams {
  cadcam::krTPoint3d<double> position, toolAxis, direction;
};
struct krGougeCheckerDegougeResult {
  // How far the tool must move until it is free, in lengths of the direction; 0 when it is free already.
  double distance = 0;
};

// Raised by a question that can't be answered. Its code of the krException is always 0.
class KR_EXPORT krGougeCheckerInputException : public misc::krException {
 public:
  enum Error : uint32_t {
    MeshMissing,
    ToolMissing,
    BadToolAxis,
    EqualStartAndEnd,
    EqualMinAndMax,
    BadProjectionDirection,
    BadRetractDirection,
  };

  explicit krGougeCheckerInputException(uint32_t error);
  uint32_t GetInputErrorCode() const { return error_; }

 private:
  uint32_t error_;
};

// Set the geometry and the tool, in any order, then ask. The first question prepares the mesh, which takes
// much longer than the questions.
//
// A checker serves one thread, and so do its copies, which all share one state. Give each other thread a
// checker from CloneForMultiThreading.
class KR_EXPORT krGougeChecker {
 public:
  using Tool = misc::krAutoPointer<cadcam::krRevolvedTool>;

  krGougeChecker();
  // The copy is another handle to the same checker.
  krGougeChecker(const krGougeChecker& other) = default;
  // Takes over the geometry, the tool and the prepared mesh; the two stay separate checkers.
  krGougeChecker& operator=(const krGougeChecker& other);

  // Prepares the source's mesh if nobody did, and shares it with the target. Several threads may take clones
  // of one source at once.
  static void CloneForMultiThreading(krGougeChecker& source, krGougeChecker& target);

  const krGougeCheckerGeo& GetGeo() const;
  void SetGeo(const krGougeCheckerGeo& geo);
  const krGougeCheckerParams& GetParams() const;
  void SetParams(const krGougeCheckerParams& params);
  const Tool& GetTool() const;
  void SetTool(const Tool& tool);

  // All raise krGougeCheckerInputException for a missing mesh or tool and for a question without sense.
  void StaticCheck(const krGougeCheckerStaticCheckParams& params, krGougeCheckerStaticCheckResult& result);
  void DynamicCheck(const krGougeCheckerDynamicCheckParams& params, krGougeCheckerDynamicCheckResult& result);
  void Project(const krGougeCheckerProjectParams& params, krGougeCheckerProjectResult& result);
  void Degouge(const krGougeCheckerDegougeParams& params, krGougeCheckerDegougeResult& result);

 private:
  misc::krAutoPointer<class krGougeCheckerInt> state_;
};
