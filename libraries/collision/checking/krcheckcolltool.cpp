/*
 * Finds out whether, where and when primitives of a tool touch the triangles of a mesh, for a
 * position or a move. A query turns its position or move into a Tippunkt or Motion, then takes the
 * primitives in turn and walks the mesh with two callbacks: one rejects boxes, the other gets a
 * part of a triangle with its number and tests the whole triangle looked up by that number.
 * Returning true from the second callback ends the walk. Primitives that are meshes leave this
 * path and go to krMeshChecker or IsMeshTouching.
 */
#include "collision/checking/krcheckcolltool.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "cadcam/intersect/krparameterintervals.h"
#include "collision/checking/krcheckcollmesh.h"
#include "collision/checking/krmovingpiece.h"
#include "collision/primitives/krcontactfailure.h"

namespace cc {

namespace {

using namespace detail_;
using cadcam::krSlab;

// Contacts from VisitContacts that are no longer than this are dropped, so a touch at a single
// instant, say from 0.3 to 0.3, doesn't count.
constexpr double kShortest = 1e-12;  // of a stretch of a move in which a tool collides

// Calls visit(triangle's number) for each triangle that the piece touches where it stands, perhaps several
// times for large ones, until it returns true. Returns whether it did.
template <class Visit>
bool VisitTouched(const CollOptMesh& mesh, const Standing& piece, const Visit& visit) {
  // Several parts of a long triangle may lie near the piece: the whole one is asked for once.
  std::array<uint32_t, 16> missed;
  // Marks the slots as empty: with zeros, triangle 0 would count as missed before it was tested.
  missed.fill(~0u);
  size_t next = 0;
  return mesh.Visit([&](const Box& box, const krSlab& slab) { return piece.MayTouch(box, slab); },
                    [&](uint32_t number, const collTri& part) {
                      // Only misses are remembered, so a touched triangle can reach visit once for
                      // each of its parts.
                      if (std::ranges::find(missed, number) != missed.end()) return false;
                      if (!piece.MayTouch(part)) return false;
                      if (piece.IsTouching(mesh.GetTriangles()[number])) return visit(number);
                      // After 16 misses the oldest is overwritten; a forgotten triangle is merely
                      // tested again.
                      missed[next++ % missed.size()] = number;
                      return false;
                    });
}

// Sets bit n for part n: if parts 0 and 2 collide, the mask is 1 | 4 = 5.
template <class IsColliding>
uint32_t GetPartMask(const krCollTool& tool, const IsColliding& isColliding) {
  uint32_t mask = 0;
  for (int part = 0; part < krCollTool::PartCount; ++part) {
    if (isColliding(tool.GetPrimitives(static_cast<krCollTool::Part>(part)))) mask |= 1u << part;
  }
  return mask;
}

}  // namespace

bool CheckPosition(const CollOptMesh& mesh, krCollPrimitives primitives, const krStaticPos& position,
                   uint32_t* touched) try {
  const Tippunkt tip(position.point, position.axis);
  return std::any_of(primitives.begin(), primitives.end(), [&](const krCollPrimitive& primitive) {
    if (IsMesh(primitive)) return krMeshChecker(mesh, primitive).IsTouching(position);
    return VisitTouched(mesh, Standing(primitive, tip), [&](uint32_t number) {
      if (touched) *touched = number;
      return true;
    });
  });
} catch (...) {
  // This call must not return: the handler of a function with a result may not run off its end.
  ThrowContactFailure();
}

bool CheckMove(const CollOptMesh& mesh, krCollPrimitives primitives, const krDynamicPos& move) try {
  const Motion motion(move);
  return std::any_of(primitives.begin(), primitives.end(), [&](const krCollPrimitive& primitive) {
    // The flag is true where the first contact is enough, as here, and false in GetCheckInfo,
    // which needs them all.
    if (IsMesh(primitive)) return !krMeshChecker(mesh, primitive).GetContacts(move, true).empty();
    const Moving piece(primitive, motion, 0, 1);
    return mesh.Visit([&](const Box& box, const krSlab& slab) { return piece.MayTouch(box, slab); },
                      [&](uint32_t number, const collTri& part) {
                        return piece.IsTouching(mesh.GetTriangles()[number], part);
                      });
  });
} catch (...) {
  ThrowContactFailure();
}

uint32_t CheckPositionParts(const CollOptMesh& mesh, const krCollTool& tool, const krStaticPos& position) {
  return GetPartMask(tool, [&](krCollPrimitives part) { return CheckPosition(mesh, part, position); });
}

uint32_t CheckMoveParts(const CollOptMesh& mesh, const krCollTool& tool, const krDynamicPos& move) {
  return GetPartMask(tool, [&](krCollPrimitives part) { return CheckMove(mesh, part, move); });
}

std::vector<uint32_t> GetCollidingTriangles(const CollOptMesh& mesh, krCollPrimitives primitives,
                                            const krStaticPos& position) try {
  const Tippunkt tip(position.point, position.axis);
  std::vector<uint32_t> touched;
  for (const krCollPrimitive& primitive : primitives) {
    if (IsMesh(primitive)) {
      krMeshChecker(mesh, primitive).CollectTouched(position, touched);
      continue;
    }
    VisitTouched(mesh, Standing(primitive, tip), [&](uint32_t number) {
      touched.push_back(number);
      return false;
    });
  }
  // Several primitives, or several parts of one triangle, may report the same number: 7, 3, 7
  // becomes 3, 7. krCollOpMeshSet::CheckAll relies on this order.
  std::sort(touched.begin(), touched.end());
  touched.erase(std::unique(touched.begin(), touched.end()), touched.end());
  return touched;
} catch (...) {
  ThrowContactFailure();
}

bool IsTouching(krCollPrimitives primitives, const krStaticPos& position, const collTri& triangle) try {
  const Tippunkt tip(position.point, position.axis);
  return std::any_of(primitives.begin(), primitives.end(), [&](const krCollPrimitive& primitive) {
    if (IsMesh(primitive)) return IsMeshTouching(primitive, position, triangle);
    return Standing(primitive, tip).IsTouching(triangle);
  });
} catch (...) {
  ThrowContactFailure();
}

// Lowers free to the earliest start of a contact found so far and searches only before it. If the
// first primitive collides from 0.6 on, the next is tried from 0 to 0.6, and a contact there from
// 0.2 on leaves 0.2. Without contacts the result is 1.
double GetCollisionFreeFraction(const CollOptMesh& mesh, krCollPrimitives primitives,
                                const krDynamicPos& move) try {
  const Motion motion(move);
  double free = 1;
  for (const krCollPrimitive& primitive : primitives) {
    if (IsMesh(primitive)) {
      const auto contacts = krMeshChecker(mesh, primitive).GetContacts(move, true);
      if (!contacts.empty()) free = std::min(free, contacts[0]);
      // Hardly anything earlier is left to find, so such a tiny rest is given as exactly 0.
      if (free <= kShortest) return 0;
      continue;
    }
    Moving piece(primitive, motion, 0, free);
    mesh.Visit([&](const Box& box, const krSlab& slab) { return piece.MayTouch(box, slab); },
               [&](uint32_t number, const collTri& part) {
                 if (!piece.MayTouch(part)) return false;
                 const double before = free;
                 piece.VisitContacts(mesh.GetTriangles()[number], [&](double from, double to) {
                   if (to - from > kShortest) free = std::min(free, from);
                 });
                 // Both callbacks share this piece, so the shorter range also applies to boxes
                 // that are still to come.
                 if (free < before) piece.SetRange(0, free);
                 return free <= kShortest;
               });
    if (free <= kShortest) return 0;
  }
  return free;
} catch (...) {
  ThrowContactFailure();
}

std::vector<double> GetCheckInfo(const CollOptMesh& mesh, krCollPrimitives primitives,
                                 const krDynamicPos& move, interact::krUpdateHandlerExecutant* progress) try {
  using namespace cadcam::krContourArcFitterInternal;
  const Motion motion(move);
  std::vector<double> colliding;
  for (const krCollPrimitive& primitive : primitives) {
    if (progress) {
      // The reference points into the array, so the difference is the primitive's index: the third
      // of four gives 2 / 4.
      const auto done = static_cast<double>(&primitive - primitives.data());
      progress->SetFraction(done / static_cast<double>(primitives.size()));
    }
    if (IsMesh(primitive)) {
      const auto contacts = krMeshChecker(mesh, primitive).GetContacts(move, false);
      for (size_t i = 0; i < contacts.size(); i += 2) {
        if (contacts[i + 1] - contacts[i] > kShortest)
          AddInterval(colliding, contacts[i], contacts[i + 1], kShortest);
      }
      continue;
    }
    // Only stretches in which no triangle was found yet are asked for.
    std::vector<Moving> open;
    // Cuts the known collisions out of 0 to 1: with 0.2 to 0.5 colliding, one piece covers 0 to
    // 0.2 and another 0.5 to 1.
    const auto findOpen = [&] {
      std::vector<double> ends{0, 1};
      for (size_t i = 0; i < colliding.size(); i += 2) {
        SubtractInterval(ends, colliding[i], colliding[i + 1], kShortest);
      }
      open.clear();
      for (size_t i = 0; i < ends.size(); i += 2) open.emplace_back(primitive, motion, ends[i], ends[i + 1]);
    };
    const auto mayTouch = [&](const auto&... what) {
      return std::any_of(open.begin(), open.end(),
                         [&](const Moving& piece) { return piece.MayTouch(what...); });
    };
    findOpen();
    mesh.Visit([&](const Box& box, const krSlab& slab) { return mayTouch(box, slab); },
               [&](uint32_t number, const collTri& part) {
                 if (!mayTouch(part)) return false;
                 // The rebuild waits until the loop is over, because findOpen clears the very
                 // vector the loop runs through.
                 const std::vector<double> before = colliding;
                 for (const Moving& piece : open) {
                   piece.VisitContacts(mesh.GetTriangles()[number], [&](double from, double to) {
                     if (to - from > kShortest) AddInterval(colliding, from, to, kShortest);
                   });
                 }
                 if (colliding != before) findOpen();
                 // No open stretch left means that the whole move collides, so further triangles
                 // can't add anything.
                 return open.empty();
               });
  }
  if (progress) progress->SetFraction(1);
  return colliding;
} catch (...) {
  ThrowContactFailure();
}

}  // namespace cc
