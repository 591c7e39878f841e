// Files in which a host stores a slicer, to slice again elsewhere or to look into it.
#pragma once

#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"
#include "shapedepot/slicers/krmeshslicingdumpwriter.h"

// For a slicer with these members:
//   void Write(misc::krBinOutputStream&, bool withMeshes) const;   void Read(misc::krBinInputStream&);
//   static void WriteResults(misc::krBinOutputStream&, const Results&);
//   static void ReadResults(misc::krBinInputStream&, Results&);
//   void Dump(krMeshSlicingDumpWriter&, const Results*) const;
//
// A failed save leaves the old file as it was, and a failed load the slicer and the results.
template <class Slicer, class Results>
class krMeshSlicerFiles {
 public:
  // Without the meshes a slicer is small; what reads it has none then.
  void Serialize(misc::krBinOutputStream& stream, bool withMeshes) const { Self().Write(stream, withMeshes); }
  void Deserialize(misc::krBinInputStream& stream) { static_cast<Slicer&>(*this).Read(stream); }
  static void Serialize(misc::krBinOutputStream& stream, const Results& results) {
    Slicer::WriteResults(stream, results);
  }
  static void Deserialize(misc::krBinInputStream& stream, Results& results) {
    Slicer::ReadResults(stream, results);
  }

  void SerializeBinary(const misc::krstring& path, bool withMeshes) const {
    misc::ReplaceFile<misc::krStdOutputStream>(path, [&](auto& stream) { Serialize(stream, withMeshes); });
  }
  void SerializeBinary(const misc::krstring& path, const Results& results, bool withMeshes) const {
    misc::ReplaceFile<misc::krStdOutputStream>(path, [&](auto& stream) {
      Serialize(stream, withMeshes);
      Serialize(stream, results);
    });
  }
  void DeserializeBinary(const misc::krstring& path) {
    misc::krStdInputStream stream(path);
    Deserialize(stream);
  }
  void DeserializeBinary(const misc::krstring& path, Results& results) {
    misc::krStdInputStream stream(path);
    Slicer slicer;
    slicer.Deserialize(stream);
    Deserialize(stream, results);
    static_cast<Slicer&>(*this) = slicer;
  }

  // For people: an XML file, and the tool in a file beside it. See krMeshSlicingDumpWriter for the flags.
  // Returns true.
  bool Serialize(const misc::krstring& path, unsigned int flags) const {
    return WriteDump(path, nullptr, flags);
  }
  bool Serialize(const misc::krstring& path, const Results& results, unsigned int flags) const {
    return WriteDump(path, &results, flags);
  }

  // Whether both would slice the same in the same way.
  friend bool operator==(const Slicer& a, const Slicer& b) {
    misc::krMemoryIOStream first, second;
    a.Write(first, true);
    b.Write(second, true);
    return std::string_view(static_cast<const char*>(first.GetHandle()), first.GetSize()) ==
           std::string_view(static_cast<const char*>(second.GetHandle()), second.GetSize());
  }

 private:
  const Slicer& Self() const { return static_cast<const Slicer&>(*this); }

  bool WriteDump(const misc::krstring& path, const Results* results, unsigned int flags) const {
    krMeshSlicingDumpWriter writer(path, flags);
    Self().Dump(writer, results);
    writer.Close();
    return true;
  }
};
