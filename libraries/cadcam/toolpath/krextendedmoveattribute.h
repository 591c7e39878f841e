// Records that are attached to single moves of a posted toolpath. The library stores them; the host reads
// them with a visitor of its own.
#pragma once

#include <array>
#include <vector>

#include "cadcam/geometry/kr3dline.h"
#include "misc/krstring.h"

// Lets a host handle records of different classes through one base pointer, without casts. The
// host calls Accept on a record, which calls back the Visit overload for its own class, and the
// visitor then reads the public members. The records only hold data, and the visitor sees them as
// const. The names are declared ahead because the visitor refers to the records before they are
// defined.
struct krShortestPathRotationAttribute;
struct krCustomerMoveAttribute;
struct krChuckJawsStateChangeAttribute;
struct krArcAttribute;
struct krThreadAttribute;
struct krAdditionalInfoAttribute;
struct krKeepPartsAttribute;

// A new kind of record needs its own overload here, and then each concrete visitor must implement
// it before it can be instantiated.
class KR_EXPORT krExtendedMoveAttributeVisitor {
 public:
  virtual void Visit(const krShortestPathRotationAttribute& attribute) = 0;
  virtual void Visit(const krCustomerMoveAttribute& attribute) = 0;
  virtual void Visit(const krChuckJawsStateChangeAttribute& attribute) = 0;
  virtual void Visit(const krArcAttribute& attribute) = 0;
  virtual void Visit(const krThreadAttribute& attribute) = 0;
  virtual void Visit(const krAdditionalInfoAttribute& attribute) = 0;
  virtual void Visit(const krKeepPartsAttribute& attribute) = 0;
  virtual ~krExtendedMoveAttributeVisitor() = default;
};

struct KR_EXPORT krExtendedMoveAttribute {
  virtual void Accept(krExtendedMoveAttributeVisitor& visitor) const = 0;
  // Virtual because records are held through pointers to this base, and the members of the derived
  // record must be destroyed too.
  virtual ~krExtendedMoveAttribute() = default;
};

// The parts to keep, each as a segment in space.
struct KR_EXPORT krKeepPartsAttribute : krExtendedMoveAttribute {
  std::vector<cadcam::krTPoint3d<float>> points;
  std::vector<cadcam::kr3dLine<float>> parts;
  misc::krstring name;
  bool flag = false;

  // The overload is chosen by the static type of *this, so this body has to be repeated in each
  // record and can't move to the base.
  void Accept(krExtendedMoveAttributeVisitor& visitor) const override { visitor.Visit(*this); }
};

struct KR_EXPORT krThreadAttribute : krExtendedMoveAttribute {
  double firstValue = 0, secondValue = 0;

  void Accept(krExtendedMoveAttributeVisitor& visitor) const override { visitor.Visit(*this); }
};

struct KR_EXPORT krArcAttribute : krExtendedMoveAttribute {
  // The braces set the elements to 0; without them a default-initialised record would hold
  // indeterminate floats.
  std::array<float, 3> firstTriple{}, secondTriple{};
  bool firstFlag = false;
  float firstNumber = 0;
  bool secondFlag = false;
  float secondNumber = 0;

  void Accept(krExtendedMoveAttributeVisitor& visitor) const override { visitor.Visit(*this); }
};

struct KR_EXPORT krAdditionalInfoAttribute : krExtendedMoveAttribute {
  // Rows may differ in length, so a reader has to take the size of each one.
  std::vector<std::vector<misc::krstring>> rows;

  void Accept(krExtendedMoveAttributeVisitor& visitor) const override { visitor.Visit(*this); }
};

// Has either a list of texts or a single one with a second code.
struct KR_EXPORT krChuckJawsStateChangeAttribute : krExtendedMoveAttribute {
  // Nothing in the record tells which of the two forms was filled in; the members of the other
  // form just keep their 0 or empty defaults.
  uint32_t code = 0;
  misc::krstring text;
  uint32_t secondCode = 0;
  misc::krstring secondText;
  std::vector<misc::krstring> texts;

  void Accept(krExtendedMoveAttributeVisitor& visitor) const override { visitor.Visit(*this); }
};

struct KR_EXPORT krShortestPathRotationAttribute : krExtendedMoveAttribute {
  // Has to be requested, since the constructor below suppresses the implicit one.
  krShortestPathRotationAttribute() = default;
  // Leaves out empty names.
  explicit krShortestPathRotationAttribute(std::vector<misc::krstring> rotationNames)
      : names(std::move(rotationNames)) {
    // Filters the member, as the parameter has been moved from. Of "A", "" and "B", the names "A"
    // and "B" stay in that order. Names added to the public member later are not filtered.
    std::erase_if(names, [](const misc::krstring& name) { return name.IsEmpty(); });
  }

  std::vector<misc::krstring> names;

  void Accept(krExtendedMoveAttributeVisitor& visitor) const override { visitor.Visit(*this); }
};

struct KR_EXPORT krCustomerMoveAttribute : krExtendedMoveAttribute {
  // There are no data to read: the visitor learns only that the record is present.
  void Accept(krExtendedMoveAttributeVisitor& visitor) const override { visitor.Visit(*this); }
};
