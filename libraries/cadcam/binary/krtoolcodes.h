// The type codes of tools, their solids and their parts in binary files.
#pragma once

#include <cstdint>

namespace cadcam {

// Files store these numbers, so an entry that changes its number makes existing files read as
// another tool. The values 32 to 39 and 44 have no entry here; a new tool needs a number of its
// own, and its neighbours keep theirs.
enum class krToolCode : uint32_t {
  CtrDrill = 1,
  SpotDrill = 2,
  Drill = 3,
  TapRH = 4,
  TapLH = 5,
  Reamer = 6,
  BoreBar = 7,
  CntrBore = 8,
  CSink = 9,
  EndMill = 10,
  SpherMill = 11,
  ChamferMill = 12,
  FaceMill = 13,
  SlotMill = 14,
  RadMill = 15,
  DoveMill = 16,
  TaperMill = 17,
  LolMill = 18,
  BullMill = 19,
  BarrelMill = 20,
  ConvexTipMill = 21,
  TriangleTurning = 22,
  DiamondTurning = 23,
  ParallelogramTurning = 24,
  SquareTurning = 25,
  PentagonalTurning = 26,
  RoundTurning = 27,
  OctagonalTurning = 28,
  HexagonalTurning = 29,
  GenericRevolved = 30,
  GrooveTurning = 31,
  GenericExtruded = 40,
  Wire = 41,
  GenericSawing = 42,
  ChainSaw = 43,
  Generic = 45,
  BarrelAdvancedMill = 46,
  OpticDiamond = 47,
  SpeedShape = 48,
  ContourTurning = 49,
  BarrelTangentMill = 50,
  BarrelLensMill = 51,
  BarrelTaperMill = 52,
  BarrelBarrSecMill = 53,
  BarrelDProfMill = 54,
  PotGrinder = 55,
  ThreadTap = 56,
  BarrelTangentMillConicalShaft = 57
};

// The numbers follow from the order, from Revolved as 0 to ContourTurning as 5, so a new entry
// belongs at the end.
enum class krSolidCode : uint32_t { Revolved, Extruded, Mesh, Turning, Wire, ContourTurning };

// Numbered by order as well, from Cutting as 0 to Holder as 3.
enum class krToolPartCode : uint32_t { Cutting, NonCutting, Arbor, Holder };

}  // namespace cadcam
