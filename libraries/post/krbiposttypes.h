// Reads what post-processors store in binary streams, in all versions since 3.
//
// Data that end early raise 2018.
#pragma once

#include "misc/streams/krbasictypes.h"
#include "post/krmachdef.h"
#include "post/krorxparam.h"
#include "post/krpostdefinition.h"
#include "post/krpostedmove.h"

namespace post {

class KR_EXPORT krBIPostTypes {
 public:
  using LostData = std::vector<misc::krBILostData>;
  using MatrixPointer = krMachDef::MatrixPointer;
  using Moves = std::vector<krPostedMove>;

  // The stream and the list, which gets what old machines had to lose, must outlive the reader. An unknown
  // version raises 2335.
  krBIPostTypes(misc::krBinInputStream& stream, uint32_t version, const misc::krBinaryWidths& widths,
                LostData& lostData);

  // The machine, the names of its axes and how they were found.
  krPostDefinition ReadPostDefinition();
  misc::krAutoPointer<krMachDef> ReadMachineDefinition();
  krMachDynamics ReadMachineDynamics();

  krORXParam ReadORXParam();
  // Sets the formats that the stream has. The values of others stay.
  void ReadOutputFormats(kr5axControlDef& formats);

  krPostedMove ReadPostedMove(krPostedMove::Kind kind);
  // Moves of one kind, whichever that is.
  Moves ReadPostedMoves();
  // Moves of this kind; others raise 2637, or 2335 where the version knows only moves of five axes.
  Moves ReadPostedMoveList(krPostedMove::Kind kind);
  // A whole toolpath, and the transform that it may have.
  Moves ReadPostedToolpath(MatrixPointer& transform);

 private:
  using Point = krMachDef::Point;

  bool Has(uint32_t version) const { return version_ >= version; }
  template <class T>
  T Read() {
    return basic_.Read<T>();
  }
  // For values that came with a version.
  template <class T>
  T ReadSince(uint32_t version, T otherwise) {
    return Has(version) ? basic_.Read<T>() : otherwise;
  }
  template <class Enum, class Stored>
  Enum ReadEnum() {
    return static_cast<Enum>(basic_.Read<Stored>());
  }
  template <class Enum>
  Enum ReadByteEnumSince(uint32_t version) {
    return Has(version) ? ReadEnum<Enum, int8_t>() : Enum();
  }
  Point ReadPoint();
  misc::krstring ReadText();
  measures::krUnitsFactory::Units ReadUnits(uint32_t since);
  MatrixPointer ReadOptionalMatrix(uint32_t since);

  void ReadKindFields(krMachDef::NumbersOfAxes kind, krMachDefData& data);
  void RepairFiveAxes(krMachDefData& data);
  krMachDef::MachineDefinitionType ReadDefinitionType(krMachDef::NumbersOfAxes kind,
                                                      const krMachDefData& data);
  krORXParam::PoleHandling ReadPoleHandling();
  krORXParam::MachineLimits ReadMachineLimits();
  void ReadLaterSettings(krORXParam& settings);

  void ReadExtended(krPostedMove& move);
  misc::krAutoPointer<const krPostedArcMove> ReadArc();
  Moves ReadMoves(uint64_t count, krPostedMove::Kind kind);

  misc::krBIBasicTypes basic_;
  uint32_t version_;
  LostData& lostData_;
  int arcDepth_ = 0;
};

}  // namespace post
