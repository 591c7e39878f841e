// Checks one cutting tool against several collision meshes, each with its own offset.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "collision/checking/colloptmesh.h"
#include "collision/checking/krtoolmanager.h"
#include "collision/primitives/krdynamicpos.h"

namespace cc {

// The triangles of all meshes are numbered through, in the order in which the meshes were added.
//
// Apart from its questions the set remembers colliding triangles, so that a caller can ask at many nearby
// positions whether one of them still collides before it asks the whole meshes again.
//
// A set serves one thread: the others take copies, which share the meshes and the finished tools.
class KR_EXPORT krCollOpMeshSet {
 public:
  using MeshPointer = misc::krAutoPointer<const CollOptMesh>;
  using ToolPointer = krToolManager::ToolPointer;
  using Triangles = std::vector<uint64_t>;  // ascending numbers

  struct Entry {
    uint64_t firstTriangle;  // the number of the mesh's first triangle
    krCollOpToolParams offsets;
    MeshPointer mesh;
    double tolerance;
    krToolManager manager;
    krCollToolPointer tool;  // grown by the offsets
  };

  krCollOpMeshSet(const ToolPointer& tool, const krCollOpPartsParams& parts, bool hasRoughOffsets = false);
  // Builds the tool for this mesh, of the set's parts or of some of them. What that raises leaves the set as
  // it was.
  void AddMesh(const MeshPointer& mesh, const krCollOpToolParams& offsets, double tolerance,
               const std::optional<krCollOpPartsParams>& parts = {});

  // For those who set up an offset ladder for each mesh.
  std::vector<Entry>& GetEntries() { return entries_; }
  const std::vector<Entry>& GetEntries() const { return entries_; }
  uint64_t GetTriangleCount() const;
  // A number beyond the last triangle raises a krException.
  const collTri& GetTriangleByIndex(uint64_t index) const;
  const ToolPointer& GetTool() const { return tool_; }
  // See krCollTool.
  bool WidensUpwards() const;

  bool CheckPosition(const krStaticPos& position) const;
  // The same, quicker for positions side by side: the triangle that was touched last is tried first. -1 for
  // none.
  bool CheckPosition(const krStaticPos& position, int64_t& lastTouched) const;
  bool CheckMove(const krDynamicPos& move) const;

  // Whether the tool collides. Remembers all triangles that it touches, and none when it is free.
  bool CheckPositionParts(const krStaticPos& position);
  // Whether one of the remembered triangles collides. Then only those that do stay remembered.
  bool CollectCollisions(const krStaticPos& position);
  // The same with a tool that is grown by further offsets and may tilt by an angle in degrees.
  bool CheckPositionWithOffset(const krStaticPos& position, const krCollOpToolParams& offsets, double angle);
  bool CollectCollisionsWithOffset(const krStaticPos& position, const krCollOpToolParams& offsets);
  bool CollectCollisionsWithOffsetAndTurn(const krStaticPos& position, const krCollOpToolParams& offsets,
                                          double angle);

  const Triangles& GetCollidingTriangles() const { return colliding_; }
  // In any order.
  void SetCollidingTriangles(Triangles triangles);
  // -1 without any.
  int64_t GetFirstCollidingIndex() const;

  // Where only a ball of the tool is checked: how high its centre lies above the tip.
  std::optional<double> GetBallHeight() const;
  // Whether the ball touches something wherever its centre stands within a reach of this one, or nowhere, or
  // neither.
  enum class Touch { Everywhere, Nowhere, Unknown };
  Touch CheckBall(const krStaticPos::Point& centre, double reach) const;
  // The triangle that the ball comes nearest to, and those that are so much farther off at most, in any
  // order. None where the ball is beyond the reach of all.
  Triangles FindNearest(const krStaticPos::Point& centre, double reach, double farther) const;
  // How far the ball is off the nearest one of some triangles, less than 0 where it collides, and the way
  // from there to its centre.
  struct Contact {
    double distance = 1e308;
    krStaticPos::Point away;
    uint64_t triangle = 0;
  };
  Contact GetContact(const krStaticPos::Point& centre, const Triangles& triangles) const;
  // Triangles that the ball may touch while its centre is within a reach of this one.
  Triangles FindNear(const krStaticPos::Point& centre, double reach) const;
  // Whether the ball touches one of them. What it can't touch within the reach any more is dropped.
  bool CheckNear(const krStaticPos& position, double reach, Triangles& near) const;

  // No point of the tool's axis, from the tip to the end of the tool, moves farther between the two
  // positions. Points beside the axis can.
  double GetMaxPositionDistance(const krStaticPos& a, const krStaticPos& b) const;
  // Tells sets with other offsets, tolerances, parts or tool lengths apart: 40 hexadecimal digits. Neither
  // the meshes nor the rest of the tool are in it.
  misc::krstring GetCacheKey() const;

 private:
  // The tool of each mesh comes from toolOf(entry).
  template <class ToolOf>
  bool CheckAll(const krStaticPos& position, const ToolOf& toolOf);
  template <class ToolOf>
  bool CheckRemembered(const krStaticPos& position, const ToolOf& toolOf);

  const Entry& GetEntry(uint64_t triangle) const;

  std::vector<Entry> entries_;
  Triangles colliding_;
  double toolLength_;
  ToolPointer tool_;
  krCollOpPartsParams parts_;
  bool hasRoughOffsets_;
};

}  // namespace cc
