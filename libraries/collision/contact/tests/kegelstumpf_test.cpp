#include "collision/contact/kegelstumpf.h"

#include <gtest/gtest.h>

#include "collision/contact/fehler.h"
#include "collision/contact/tests/orakel.h"

namespace {

struct Form {
  double height, bottomRadius, topRadius, z;
};

prof::Orakel makeOracle(const Form& form) {
  const prof::Profilpunkt bottom{form.z, form.bottomRadius}, top{form.z + form.height, form.topRadius};
  return prof::Orakel({{{bottom.z, 0}, bottom}, {bottom, top}, {top, {top.z, 0}}});
}

void expectAgreement(const prof::Werkzeug& element, const Form& form) {
  for (const bool onGrid : {false, true}) {
    const auto [faults, text] = compareWithOracle(element, makeOracle(form), 200, onGrid, 2);
    EXPECT_EQ(faults, 0) << form.height << " " << form.bottomRadius << " " << form.topRadius << " " << form.z
                         << (onGrid ? " on the grid\n" : "\n") << text;
  }
}

TEST(Kegelstumpf, CylindersAgreeWithTheOracle) {
  for (const Form& form : {Form{2, 1.5, 1.5, 0}, {1, 5, 5, -0.5}, {4, 2, 2, 0}}) {
    expectAgreement(prof::Zylinder_flach(form.height, form.bottomRadius, form.z), form);
  }
  for (const Form& form : {Form{5, 1, 1, -1}, {8, 1.5, 1.5, 0}, {80, 12.5, 12.5, 0}}) {
    expectAgreement(prof::Zylinder_hoch(form.height, form.bottomRadius, form.z), form);
  }
}

TEST(Kegelstumpf, ConesAgreeWithTheOracle) {
  for (const Form& form : {Form{2, 3, 4, 0}, {4, 1, 4, -2}, {1, 0.5, 60, 0}}) {
    expectAgreement(prof::Konus_links_flach(form.height, form.bottomRadius, form.topRadius, form.z), form);
    const Form mirrored{form.height, form.topRadius, form.bottomRadius, form.z};
    expectAgreement(prof::Konus_rechts_flach(form.height, form.topRadius, form.bottomRadius, form.z),
                    mirrored);
  }
  for (const Form& form : {Form{10, 1, 3, 0}, {6, 0.5, 1, -3}}) {
    expectAgreement(prof::Konus_links_hoch(form.height, form.bottomRadius, form.topRadius, form.z), form);
    const Form mirrored{form.height, form.topRadius, form.bottomRadius, form.z};
    expectAgreement(prof::Konus_rechts_hoch(form.height, form.topRadius, form.bottomRadius, form.z),
                    mirrored);
  }
}

}  // namespace
