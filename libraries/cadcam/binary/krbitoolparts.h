// Reads the parts and solids of tools from a binary file of any version.
#pragma once

#include "cadcam/binary/krbihelper.h"
#include "cadcam/toolparts/krtoolpartdefinition.h"
#include "cadcam/tools/krtypedrevolvedtool.h"
#include "cadcam/turningtools/krturningsoliddefinition.h"

namespace cadcam {

class krBIToolParts {
 public:
  using Units = measures::krUnitsFactory::Units;

  // Default units are those of files that store none.
  krBIToolParts(krBIHelper& helper, Units defaultUnits, std::vector<misc::krBILostData>& lostData)
      : helper_(helper), defaultUnits_(defaultUnits), lostData_(lostData) {}

  uint32_t GetVersion() const { return helper_.GetFormat().version; }
  bool IsFrom(uint32_t version) const { return helper_.GetFormat().IsFrom(version); }
  Units GetDefaultUnits() const { return defaultUnits_; }
  krBIHelper& GetHelper() { return helper_; }
  void AddLostData(int32_t code) { lostData_.push_back({L"BinLostData", code}); }

  template <class T>
  T Read() {
    return helper_.GetBasicTypes().Read<T>();
  }
  template <class Enumeration>
  Enumeration ReadEnumeration() {
    return static_cast<Enumeration>(Read<uint32_t>());
  }
  // Without units in the file and by default this raises 2139.
  Units ReadUnits();

  // An unknown kind raises 2183.
  misc::krAutoPointer<krSolidDefinition> ReadSolid(Units units);
  // A part that says of itself which kind it is; an unknown kind raises 2184.
  misc::krAutoPointer<krToolPartDefinition> ReadAnyPart();
  // Of a known kind: units and solid.
  template <class Part>
  Part ReadPart() {
    const Units units = ReadUnits();
    return Part(*ReadSolid(units));
  }
  // Old files have them in other forms. One whose old profile can't be is replaced by an empty one.
  krArborDefinition ReadArbor();
  krHolderDefinition ReadHolder();
  krShoulderDefinitionExtender ReadShoulder();

 private:
  template <class Part>
  Part ReadShank();

  krBIHelper& helper_;
  Units defaultUnits_;
  std::vector<misc::krBILostData>& lostData_;
};

}  // namespace cadcam
