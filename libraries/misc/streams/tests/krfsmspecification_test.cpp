/*
 * Builds one small state machine in both file formats, loads each through its reader and expects
 * the same behaviour from both. Data assembles the bytes, MakeCompact and MakeFull lay out the two
 * formats, and Load hands them to the reader through a memory stream. Further tests cut the data
 * short or let an entry point outside the tables, and compare error codes.
 */
#include "misc/streams/krfsmspecification.h"

#include <gtest/gtest.h>

#include "misc/krexception.h"

namespace misc {
namespace {

// Numbers in the byte order of the files.
class Data {
 public:
  // T sets the width of each number in the file, whatever the width of the int it is given as.
  template <class T>
  Data& Add(std::initializer_list<int> values) {
    for (const int value : values) {
      const T number = static_cast<T>(value);
      bytes_.append(reinterpret_cast<const char*>(&number), sizeof number);
    }
    return *this;
  }
  Data& Text(std::string_view text) {
    bytes_ += text;
    return *this;
  }
  const std::string& Get() const { return bytes_; }

 private:
  std::string bytes_;
};

// Both machines take words of a and b that are ended by a point. State 0 is inside a word, 1 behind it, 2 the
// error; action 0 runs for each a, actions 1 and 0 run at the point.
std::string MakeCompact(int pointClass = '.') {
  // Transitions are triples of state, character or class, and next state. Classes are numbered
  // from 256, behind the single characters, so {0, 256, 0} stays in state 0 for a and b. With only
  // one class, a pointClass of 257 names none.
  Data data;
  data.Add<uint32_t>({3}).Add<uint16_t>({0, 1, 2});
  data.Add<uint32_t>({1, 2}).Text("ab");  // class 256
  data.Add<uint32_t>({2}).Add<uint16_t>({0, 256, 0, 0, pointClass, 1});
  data.Add<uint32_t>({2}).Add<uint16_t>({0, 'a'}).Add<uint8_t>({1, 0});
  data.Add<uint16_t>({0, '.'}).Add<uint8_t>({2, 1, 0});
  // The names are ended by zeros, 4 + 6 bytes, so the length has to be given explicitly.
  return data.Add<uint32_t>({2}).Text(std::string("{a}\0{end}\0", 10)).Get();
}

std::string MakeFull(int pointEntry = '.') {
  // Here an entry is state * 256 + character, so 'a' in state 0 is 97. Three states have the
  // entries 0 to 767, and 3 * 256 is the first one outside. Names carry their length in front
  // instead of a zero behind.
  Data data;
  data.Add<uint32_t>({3}).Add<uint16_t>({0, 1, 2}).Add<uint32_t>({3});
  for (const auto& [entry, state] : {std::pair<int, int>('a', 0), {'b', 0}, {pointEntry, 1}})
    data.Add<uint32_t>({entry}).Add<uint16_t>({state});
  for (int name = 0; name < 3 + 256; ++name) data.Add<uint32_t>({1}).Text("n");
  data.Add<uint32_t>({2, 'a'}).Add<uint8_t>({1, 0}).Add<uint32_t>({'.'}).Add<uint8_t>({2, 1, 0});
  return data.Add<uint32_t>({2, 3}).Text("{a}").Add<uint32_t>({5}).Text("{end}").Get();
}

using Reader = krFSMSpecification (*)(krBinInputStream&);

krFSMSpecification Load(Reader read, std::string data) {
  krMemoryIOStream stream;
  stream.Write(data.data(), data.size());
  stream.SetReadPosition(0);
  return read(stream);
}

// Gives 0 when the data load. An exception of another kind isn't caught and fails the test.
unsigned int CodeOf(Reader read, const std::string& data) {
  try {
    Load(read, data);
  } catch (const krmiscException& exception) {
    return exception.GetErrorCode();
  }
  return 0;
}

TEST(krFSMSpecification, BothFormatsMakeTheMachine) {
  for (const auto& [read, data] :
       {std::pair<Reader, std::string>(krFSMSpecification::ReadCompact, MakeCompact()),
        {krFSMSpecification::Read, MakeFull()}}) {
    const krFSMSpecification machine = Load(read, data);
    std::string run;
    krFSMSpecification::State state = machine.GetStart();
    const auto act = [&](uint8_t action, const char* position) {
      run += machine.GetActionNames()[action];
      return position;
    };
    EXPECT_EQ(machine.Feed(state, "aba.", act), 4u);
    // The first a runs {a}, b runs nothing, the second a runs {a}, and the point runs {end} and
    // then {a}.
    EXPECT_EQ(run, "{a}{a}{end}{a}");
    EXPECT_EQ(state, 1);
    // The state is carried over from the first call. Nothing leads on from state 1, so the a ends
    // in the error state and the b is left unread.
    EXPECT_EQ(machine.Feed(state, "ab", act), 1u);
    EXPECT_EQ(state, machine.GetError());
  }
}

TEST(krFSMSpecification, RefusesDamagedData) {
  for (const auto& [read, data] :
       {std::pair<Reader, std::string>(krFSMSpecification::ReadCompact, MakeCompact()),
        {krFSMSpecification::Read, MakeFull()}}) {
    // Tries every length up to 50 and then grows the step, to 2 at 50 and 3 at 100, which keeps
    // the longer format quick.
    for (size_t size = 0; size < data.size(); size += 1 + size / 50)
      ASSERT_EQ(CodeOf(read, data.substr(0, size)), 2018u) << size;
  }
  EXPECT_EQ(CodeOf(krFSMSpecification::ReadCompact, MakeCompact(257)), 8006u);
  EXPECT_EQ(CodeOf(krFSMSpecification::Read, MakeFull(3 * 256)), 8006u);
}

}  // namespace
}  // namespace misc
