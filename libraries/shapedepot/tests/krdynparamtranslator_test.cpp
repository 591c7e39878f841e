/*
 * Writes stores of parametric surfaces as JSON, to a file or a string, reads them back and
 * compares stores, the text of numbers and error messages. MakeStores builds the same sample
 * afresh on each call, so the expected values need no shared state. GetFailure turns a failed read
 * into its message, and CommaLocale replaces the global locale for as long as it lives. Reading
 * appends to the vector it is given, which the expected counts rely on.
 */
#include "shapedepot/krdynparamtranslator.h"

#include <gtest/gtest.h>

#include <locale>

#include "engine/job/krparametricsurfacelib.h"
#include "misc/files/krfileutils.h"
#include "misc/tests/scratchfolder.h"

namespace {

using Stores = std::vector<krDynParamStore>;

krDynParamStore MakeStore(const wchar_t* name) {
  return krDynParamStore(krParametricSurfaceLib().GetDescriptor(name));
}

// A group that holds a lens.
Stores MakeStores() {
  krDynParamStore lens = MakeStore(L"Asphere"), group = MakeStore(L"Group");
  // An index is a path: {0} is the first parameter, {2, 1} the second element of the third. That
  // parameter must be given its size of 2 before an element can be set; element 0 is left as it
  // is.
  lens.SetDouble({0}, 0.1);
  lens.SetDouble({1}, 1e-20);
  lens.SetDimensionSize({2}, 0, 2);
  lens.SetDouble({2, 1}, 25.4);
  // The group gets a copy of the lens, which is also returned by itself as the second store.
  group.SetStore({0}, {misc::MakeAutoPointer<krDynParamStore>(lens)});
  return {group, lens};
}

std::string GetFailure(const std::string& text) {
  Stores stores;
  try {
    krDynParamTranslator::ReadDynParamStoreArrayFromString(text, stores);
  } catch (const misc::krException& failure) {
    return misc::ToNarrowString(failure.GetMessage());
  }
  // Reached when the text was read without an error, so a row that should fail shows up as a
  // mismatch with this word.
  return "none";
}

// Numbers in files must not change with it.
struct CommaLocale {
  struct Comma : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    // Groups of three digits: a stream with this locale prints 1234.5 as 1.234,5, which would
    // spoil a JSON number.
    std::string do_grouping() const override { return "\3"; }
  };
  // The new locale owns the facet and deletes it. The call returns the locale that was global
  // before, which the destructor puts back.
  std::locale old = std::locale::global(std::locale(std::locale(), new Comma));
  ~CommaLocale() { std::locale::global(old); }
};

TEST(krDynParamTranslator, ReadsWhatItWrites) {
  const CommaLocale locale;
  const ScratchFolder folder;
  const misc::krstring path = folder.Path("surfaces.json");
  krDynParamTranslator::WriteDynParamStoreArray(path, MakeStores());
  Stores stores;
  krDynParamTranslator::ReadDynParamStoreArray(path, stores);
  krDynParamTranslator::ReadDynParamStoreArray(path, stores);  // appends
  // Two reads of a group and a lens give group, lens, group, lens. Index 1 is thus the lens of the
  // first read, and index 2 the group of the second with the lens inside.
  ASSERT_EQ(4u, stores.size());
  EXPECT_TRUE(MakeStores()[1] == stores[1]);
  EXPECT_TRUE(MakeStores()[1] == *stores[2].GetStore({0}).at(0));

  misc::krstring text;
  krDynParamTranslator::WriteDynParamStoreArrayToString(text, MakeStores());
  // Numbers are written as quoted strings with up to 17 significant digits, enough to get the same
  // double back: 0.1 becomes 0.10000000000000001.
  for (const char* number : {"\"0.10000000000000001\"", "\"9.9999999999999995e-21\"", "\"0\""})
    EXPECT_NE(std::string::npos, misc::ToNarrowString(text).find(number)) << number;
}

TEST(krDynParamTranslator, AcceptsBareNumbersAndEmptyLists) {
  Stores stores;
  // The radius is a bare number, though the writer puts quotes around its numbers, and an empty
  // string stands for a list without coefficients.
  krDynParamTranslator::ReadDynParamStoreArrayFromString(
      L"{\"surfaces\": [{\"desc\": \"Asphere\", \"values\": [{\"name\": \"Radius\", \"value\": "
      L"{\"value\": 1.234}}, {\"name\": \"Coefficients\", \"value\": {\"value\": \"\"}}]}]}",
      stores);
  ASSERT_EQ(1u, stores.size());
  EXPECT_EQ(1.234, stores[0].GetDouble({0}));
  misc::krstring text;
  krDynParamTranslator::WriteDynParamStoreArrayToString(text, {});
  krDynParamTranslator::ReadDynParamStoreArrayFromString(text, stores);
  // An empty list is still a valid document, and reading it adds nothing to the one store already
  // there.
  EXPECT_EQ(1u, stores.size());
}

TEST(krDynParamTranslator, SaysWhatIsWrong) {
  // The start leaves four brackets open, so the rows that use it end in ]}]} and fail for their
  // value, not for their syntax.
  const std::string reader = "`anonymous-namespace'::",
                    start = "{\"surfaces\": [{\"desc\": \"Asphere\", \"values\": [";
  // The rows go from missing sections to bad numbers, such as a decimal comma or inf, and then to
  // text that isn't JSON. The last row nests 100000 lists: the parser must stop at a limit of its
  // own before recursion uses up the stack.
  const struct {
    std::string text, failure;
  } cases[] = {
      {"{}", reader + "ReadStoreArray: Error reading JSON file: expected section \"surfaces\""},
      {"{\"surfaces\": [{}]}", reader + "ReadStore: Error reading JSON file: expected variable \"desc\""},
      {start + "{\"name\": \"Radius\"}]}]}",
       reader + "ReadParam: Error reading JSON file: expected section \"value\""},
      {start + "{\"name\": \"Radius\", \"value\": {\"value\": \"1,5\"}}]}]}",
       reader + "ReadOneValue: Error reading JSON file: expected double \"value\""},
      {start + "{\"name\": \"Coefficients\", \"value\": {\"value\": [{\"value\": \"inf\"}]}}]}]}",
       reader + "ReadVector: Error reading JSON file: expected double \"value\""},
      {"{\"surfaces\": ",
       "krDynParamTranslatorInt::ReadDynParamStoreArrayFromString: Error parsing JSON "
       "string: expected value"},
      {std::string(100000, '['),
       "krDynParamTranslatorInt::ReadDynParamStoreArrayFromString: Error parsing "
       "JSON string: nested too deeply"},
  };
  for (const auto& row : cases) EXPECT_EQ(row.failure, GetFailure(row.text));
}

TEST(krDynParamTranslator, CurvesLeaveTheFileAsItWas) {
  const ScratchFolder folder;
  const misc::krstring path = folder.Path("surfaces.json");
  // An empty list makes a valid file first, so that the failed write has something it could
  // damage.
  krDynParamTranslator::WriteDynParamStoreArray(path, {});
  const int64_t size = misc::krFileUtils::GetFileSize64(path);
  EXPECT_THROW(krDynParamTranslator::WriteDynParamStoreArray(path, {MakeStore(L"Revolved")}),
               misc::krException);
  EXPECT_EQ(size, misc::krFileUtils::GetFileSize64(path));
}

}  // namespace
