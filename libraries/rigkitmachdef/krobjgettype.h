// The kinds of kinematic objects.
#pragma once

#include "rigkitmachdef/mkdkinematicobject.h"

namespace rigkit {

// Kinds are chosen by adding up their bits. Each class has exactly one: an axis is no coordinate transform.
enum krObjType : uint32_t {
  TranslationalAxis = 1,
  PolygonalGeometry = 2,
  HeldTool = 4,
  CoordinateTransform = 8,
  WorkPiece = 16,
  StockGeometry = 32,
  ToolpathGeometry = 64,
  InitialStock = 128,
  RotationalAxis = 512,
  Fixture = 1024,
  WireEDMHead = 2048,
  MountAdapter = 4096,
  RevolvingSet = 8192,
  TailStock = 16384
};

class KR_EXPORT krObjGetType {
 public:
  static krObjType GetType(const mkdKinematicObject& object);
};

}  // namespace rigkit
