/*
 * Checks that Accept, called through a pointer to the base class, leads an attribute to the Visit
 * overload of its own class.
 */
#include "cadcam/toolpath/krextendedmoveattribute.h"

#include <gtest/gtest.h>

namespace {

struct Names : krExtendedMoveAttributeVisitor {
  void Visit(const krShortestPathRotationAttribute& attribute) override {
    // This overload writes the attribute's data instead of a fixed word, so the test also sees
    // that the names arrive.
    for (const misc::krstring& name : attribute.names) text += name + L";";
  }
  void Visit(const krCustomerMoveAttribute&) override { text += L"customer;"; }
  void Visit(const krChuckJawsStateChangeAttribute&) override { text += L"jaws;"; }
  void Visit(const krArcAttribute&) override { text += L"arc;"; }
  void Visit(const krThreadAttribute&) override { text += L"thread;"; }
  void Visit(const krAdditionalInfoAttribute&) override { text += L"info;"; }
  void Visit(const krKeepPartsAttribute&) override { text += L"parts;"; }

  misc::krstring text;
};

TEST(krExtendedMoveAttribute, EachKindReachesItsOwnVisit) {
  const krShortestPathRotationAttribute rotation({L"A", L"", L"C"});
  const krCustomerMoveAttribute customer;
  const krChuckJawsStateChangeAttribute jaws;
  const krArcAttribute arc;
  const krThreadAttribute thread;
  const krAdditionalInfoAttribute info;
  const krKeepPartsAttribute parts;
  Names names;
  // The element type is spelled out because the addresses have different pointer types, from which
  // no common one would be deduced. The order is that of the expected text.
  for (const krExtendedMoveAttribute* attribute : std::initializer_list<const krExtendedMoveAttribute*>{
           &rotation, &customer, &jaws, &arc, &thread, &info, &parts}) {
    attribute->Accept(names);
  }
  EXPECT_EQ(names.text, L"A;C;customer;jaws;arc;thread;info;parts;");
}

}  // namespace
