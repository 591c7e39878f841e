#include "misc/settings/krkeyextractor.h"

#include <gtest/gtest.h>

#include <boost/serialization/export.hpp>

namespace {

using misc::krKeyExtractor;

struct Base {
  virtual ~Base() = default;
  template <class Archive>
  void serialize(Archive&, unsigned int) {}
};

struct Derived : Base {
  double value = 2.5;
  template <class Archive>
  void serialize(Archive& archive, unsigned int) {
    archive& boost::serialization::base_object<Base>(*this);
    archive & value;
  }
};

// What a sequence of pieces must give.
template <class... Piece>
misc::krstring Digest(const Piece&... pieces) {
  misc::krSha1 sha1;
  (sha1.Calc(&pieces, sizeof pieces), ...);
  return sha1.ToHexString();
}

}  // namespace

BOOST_CLASS_EXPORT(Derived)

namespace {

TEST(krKeyExtractor, EveryValueIsAPiece) {
  krKeyExtractor key;
  const bool flag = true;
  const int32_t number = -5;
  const double values[] = {1.5, 2.5};
  key << flag << number << values[0] << values[1];
  EXPECT_EQ(key.GetKey(), Digest(flag, number, values[0], values[1]));
  EXPECT_NE(key.GetKey(), Digest(flag, number, values));
  EXPECT_EQ(key.GetKey().Length(), 40);

  krKeyExtractor text;
  text.SaveWideString(L"\u00e9a").SaveWideString(L"");
  misc::krSha1 expected;
  expected.Calc(
      "\xc3\xa9"
      "a",
      3);
  expected.Calc("", 0);
  EXPECT_EQ(text.GetKey(), misc::krstring(expected.ToHexString()));
}

// The first of a class also gives the class's number, an object of a class that is used by pointer its own.
// When it comes again, only its number counts.
TEST(krKeyExtractor, ObjectsCountByTheirContent) {
  const auto keyOf = [](const Base& first, const Base& second) {
    krKeyExtractor key;
    const Base *const a = &first, *const b = &second;
    key << a << b;
    return key.GetKey();
  };
  Derived one, equal, other;
  krKeyExtractor byValue;
  byValue << static_cast<const Base&>(one) << one.value << static_cast<const Base&>(one);
  EXPECT_EQ(byValue.GetKey(), Digest(int16_t{0}, uint32_t{0}, one.value, uint32_t{0}));
  other.value = 3;
  EXPECT_EQ(keyOf(one, equal), keyOf(equal, one));
  EXPECT_NE(keyOf(one, equal), keyOf(one, other));
  EXPECT_NE(keyOf(one, equal), keyOf(one, one));
}

}  // namespace
