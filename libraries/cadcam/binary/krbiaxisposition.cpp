/*
 * Reads the position of a machine's axes together with the attributes attached to it.
 * ReadAxisPosition reads the fixed fields and calls ReadExtendedMoveAttribute for each attribute,
 * which picks a reader by the code in front. Many fields exist only from some version on; reading
 * one that the file lacks, or leaving out one that it has, would shift everything after it.
 */
#include "cadcam/binary/krbiaxisposition.h"

#include "misc/krcadcamexception.h"

namespace cadcam {

namespace {

using misc::krBIBasicTypes;
using misc::krstring;
using Attribute = misc::krAutoPointer<krExtendedMoveAttribute>;

krstring ReadText(krBIBasicTypes& basic) {
  krstring text;
  basic.Read(text);
  return text;
}

std::vector<krstring> ReadStringList(krBIBasicTypes& basic) {
  std::vector<krstring> texts;
  for (uint64_t count = basic.ReadSize(); count > 0; --count) texts.push_back(ReadText(basic));
  return texts;
}

// The ends are read in one go as pairs of points, from which the lines are then constructed.
std::vector<kr3dLine<float>> ReadFloatLines(krBIBasicTypes& basic) {
  std::vector<std::array<krTPoint3d<float>, 2>> ends;
  basic.ReadArray<float>(ends, basic.ReadSize());
  std::vector<kr3dLine<float>> lines;
  lines.reserve(ends.size());
  for (const auto& [start, end] : ends) lines.emplace_back(start, end);
  return lines;
}

// Two kinds of record hold parts to keep; only the first has points.
Attribute ReadKeepParts(krBIBasicTypes& basic, uint32_t version, bool hasPoints) {
  auto attribute = misc::MakeAutoPointer<krKeepPartsAttribute>();
  // A record with points has the flag and name only from 427 on and the parts only from 477 on:
  // version 430 gives flag, name and points, version 400 just points. The kind without points has
  // flag, name and parts in every version.
  if (!hasPoints || version >= 427) {
    attribute->flag = basic.Read<bool>();
    attribute->name = ReadText(basic);
  }
  if (hasPoints) basic.ReadArray<float>(attribute->points, basic.ReadSize());
  if (!hasPoints || version >= 477) attribute->parts = ReadFloatLines(basic);
  return attribute;
}

Attribute ReadThread(krBIBasicTypes& basic, uint32_t version) {
  auto attribute = misc::MakeAutoPointer<krThreadAttribute>();
  basic.Read(attribute->firstValue);
  basic.Read(attribute->secondValue);
  // These versions hold one more flag. Nothing keeps it, but it must be read to get past it.
  if (version >= 370 && version <= 474) basic.Read<bool>();
  return attribute;
}

Attribute ReadAdditionalInfo(krBIBasicTypes& basic) {
  auto attribute = misc::MakeAutoPointer<krAdditionalInfoAttribute>();
  for (uint64_t count = basic.ReadSize(); count > 0; --count)
    attribute->rows.push_back(ReadStringList(basic));
  return attribute;
}

Attribute ReadArc(krBIBasicTypes& basic, uint32_t version) {
  auto attribute = misc::MakeAutoPointer<krArcAttribute>();
  for (float& value : attribute->firstTriple) basic.Read(value);
  for (float& value : attribute->secondTriple) basic.Read(value);
  // Each field was added at the end, so a file has all those up to its version: 500 has the first
  // flag and number but not the second ones, which keep their defaults.
  if (version >= 458) basic.Read(attribute->firstFlag);
  if (version >= 498) basic.Read(attribute->firstNumber);
  if (version >= 645) basic.Read(attribute->secondFlag);
  if (version >= 773) basic.Read(attribute->secondNumber);
  return attribute;
}

// A record stands either for a list of texts or for a single one with a second code; what belongs to the
// other form is dropped.
Attribute ReadChuckJawsStateChange(krBIBasicTypes& basic, uint32_t version) {
  auto attribute = misc::MakeAutoPointer<krChuckJawsStateChangeAttribute>();
  // Which form the record has shows only in the text further down, so the list and the second text
  // wait in local variables until then.
  std::vector<krstring> texts = ReadStringList(basic);
  attribute->code = basic.Read<int32_t>();
  krstring secondText = ReadText(basic);
  if (version >= 905) {
    attribute->text = ReadText(basic);
    const auto secondCode = basic.Read<int32_t>();
    // A text that isn't empty marks the single form, whose list and second text are dropped.
    // Otherwise the second code is dropped. The first code is kept in both forms.
    if (!attribute->text.IsEmpty()) {
      attribute->secondCode = secondCode;
      return attribute;
    }
  }
  attribute->texts = std::move(texts);
  attribute->secondText = std::move(secondText);
  return attribute;
}

}  // namespace

Attribute ReadExtendedMoveAttribute(krBIBasicTypes& basic, uint32_t version) {
  switch (basic.Read<int32_t>()) {
    case 0:
      return ReadKeepParts(basic, version, true);
    case 1:
      return ReadThread(basic, version);
    case 2:
      return ReadAdditionalInfo(basic);
    case 3:
      return ReadKeepParts(basic, version, false);
    case 4:
      return ReadArc(basic, version);
    case 5:
      return ReadChuckJawsStateChange(basic, version);
    case 6:
      return misc::MakeAutoPointer<krCustomerMoveAttribute>();
    case 7:
      // Before 793 the record is nothing but its code, so the list stays empty and nothing may be
      // read.
      return misc::MakeAutoPointer<krShortestPathRotationAttribute>(version >= 793 ? ReadStringList(basic)
                                                                                   : std::vector<krstring>());
  }
  // Records don't state their length, so one of an unknown kind can't be skipped and the whole
  // reading ends here.
  throw krcadcamException(2637);
}

krAxisPosition ReadAxisPosition(krBIBasicTypes& basic, uint32_t version) {
  krAxisPosition position;
  const uint64_t count = basic.ReadSize();
  // Versions before 133 store the values as doubles, which take twice the bytes of a float. They
  // are read as such and converted afterwards.
  if (version < 133) {
    std::vector<double> values;
    basic.ReadArray<double>(values, count);
    position.values.assign(values.begin(), values.end());
  } else {
    basic.ReadArray<float>(position.values, count);
  }
  position.firstText = ReadText(basic);
  if (version >= 787) position.secondText = ReadText(basic);
  basic.Read(position.firstFlag);
  for (float& scalar : position.scalars) basic.Read(scalar);
  // Files before 204 have no type; their positions get 8.
  position.type = version >= 204 ? basic.Read<int32_t>() : 8;
  if (version >= 366) {
    // The number of attributes is read once, when the loop begins. Each attribute then takes its
    // own code and fields from the stream.
    for (uint64_t attributes = basic.ReadSize(); attributes > 0; --attributes)
      position.attributes.push_back(ReadExtendedMoveAttribute(basic, version));
  }
  // These flags stand behind the attributes, so they come out right only if each attribute was
  // read to its exact end.
  if (version >= 417) basic.Read(position.secondFlag);
  if (version >= 856) basic.Read(position.thirdFlag);
  return position;
}

}  // namespace cadcam
