// Reads a drawing in the DXF text format object by object.
//
// The text is a list of pairs: a line with a group code, which tells what the next line holds. Code 0 starts
// an object and names it.
#pragma once

#include <string_view>
#include <vector>

struct DxfPair {
  int code;
  std::string_view value;  // without the blanks around it
};

// Ignores case.
bool AreSameNames(std::string_view a, std::string_view b);

// What is no finite number gives NaN here and in all that is calculated from it. Decimal commas and numbers
// with other text behind them raise VException: what stands in front of it is another number.
double ToNumber(std::string_view text);

struct DxfObject {
  std::string_view name;
  std::vector<DxfPair> pairs;

  // Ignores case.
  bool Is(std::string_view otherName) const;
  // The first pair with the code, or null.
  const DxfPair* Find(int code) const;
  std::string_view GetText(int code, std::string_view otherwise = {}) const;
  double GetNumber(int code, double otherwise = 0) const;
  // Whole numbers: bit flags and counts. Decimals are cut off.
  int GetInteger(int code, int otherwise = 0) const;
};

class DxfReader {
 public:
  // The text must outlive the reader and what it reads.
  explicit DxfReader(std::string_view text);
  // False at the end of the drawing. A line that should hold a group code and doesn't raises VException.
  bool Read(DxfObject& object);
  // Whether the next object has this name.
  bool IsNext(std::string_view name) const;

 private:
  std::string_view ReadLine();
  bool ReadPair();

  std::string_view text_;
  size_t position_ = 0;
  DxfPair pair_{};  // the one to come
  bool hasPair_ = false;
};
