// A toolpath, typed field by field as programs of any version wrote it.
#pragma once

#include "cadcam/binary/tests/oldfile.h"

namespace cadcam::test {

inline void TypePoint(OldFile& file, double x, double y, double z) {
  file.Fields(x, y, z);
}

inline void TypeMove(OldFile& file, int32_t code, double n) {
  file.Field(code);
  TypePoint(file, n, n + 0.125, n + 0.25);
  file.Fields(n + 0.5, true);
  file.Field<int32_t>(99, 0, 80);
  file.Field(static_cast<uint32_t>(n) + 5);
  TypePoint(file, 0, 1, 0);
  file.Field(n + 0.75, 175);
}

inline void TypeContact(OldFile& file, double n) {
  file.Field(true);
  TypePoint(file, n + 10, n + 11, n + 12);
  TypePoint(file, n + 20, n + 21, n + 22);
  file.Size(static_cast<uint64_t>(n) + 30, 91);
}

inline void TypeReports(OldFile& file) {
  file.Optional(0, [&] {
    file.Fields(1.0, 2.0);
    file.Field(3.0, 2070);
  });
  file.Optional(0, [&] {
    file.Field(4.0);
    file.Field(5.0, 2045, OldFile::kStill, 2.0);
  });
  file.Optional(0, [&] { file.Field(6.0); });
  file.Optional(0, [&] { file.Field(7.0, 2082); });
  file.Optional(1032, [&] { file.Field(8.0); });
  file.Optional(1097, [&] {
    file.Field(99.0, 0, 2035);
    for (const bool flag : {true, false, true}) file.Field(flag, 2035);
    file.Field(true, 2035, OldFile::kStill, true);
  });
  file.Optional(2020, [&] {
    file.Field(9u);
    file.Fields(true, true, false, true);
    file.Field(true, 2025);
    file.Field(false, 2025);
    for (int i = 0; i < 5; ++i) file.Field(99.0, 0, 2027);
    file.Field(false, 2037);
    file.Field(true, 2037);
  });
  file.Optional(2049, [&] { file.Field(1u); });
  file.Optional(2068, [&] { file.Field(false); });
  file.Optional(2206, [&] { file.Field(11u); });
  file.Optional(2223, [&] { file.Fields(true, false, false, true, true); });
  file.Optional(2229, [&] { file.Fields(12.0, true); });
}

inline void TypeAttributes(OldFile& file) {
  if (file.Size(4, 280) == 0) return;
  const auto type = [&](int32_t id, auto value) {
    file.Field(id);
    file.Size(sizeof value);
    file.Field(value);
  };
  type(9, int32_t{-5});
  type(28, 2.5);
  type(30, 6u);
  type(76, true);
}

inline void TypeHelix(OldFile& file) {
  TypeMove(file, 2, 7);
  file.Fields(13.0, 15.0, 14.0);  // radius, rise, sweep
  for (double value = 1; value <= 12; ++value) file.Field(value);
  file.Fields(0.25, 0.5);
}

// An inch toolpath of two passes. The second pass has two slices, the second of them a link with two markers
// on its first move; with a helix where the version has them. The last move of the first pass has reports.
inline OldFile TypeToolPath(const krBinaryFormat& format) {
  OldFile file(format);
  file.Field<int32_t>(2, 117, OldFile::kStill, 1);
  file.Fields(2u, 1u, 1u, 0u);  // passes; slices, sections and type of the first section
  file.Field(1u, 359, OldFile::kStill, 1u);
  file.Field(0u, 359);
  file.Field(4u);
  TypeMove(file, 2, 1);
  TypeMove(file, 1, 2);
  file.Field(false);
  TypeMove(file, 4, 3);
  TypeContact(file, 3);
  TypeMove(file, 3, 4);
  TypeContact(file, 4);
  file.Field(0.375);
  TypeAttributes(file);

  const bool hasHelix = file.Has(536);
  file.Fields(2u, 0u, 1u, 1u);
  file.Field(1u, 359, OldFile::kStill, 1u);
  file.Field(hasHelix ? 1u : 0u, 359);
  file.Field(2u);
  TypeMove(file, 2, 5);
  TypeMove(file, 2, 6);
  if (hasHelix) TypeHelix(file);
  file.Field(5u, 72, OldFile::kStill, 2u);
  file.Size(0, 280);

  if (file.Size(1, 283)) {
    file.Size(2);
    file.Field(5.75);
    for (const uint32_t marker : {71u, 75u}) {
      file.Size(marker);
      file.Field(marker == 71 ? 72u : 1u);
    }
  }
  file.Optional(1000, [&] {
    file.Size(1);
    file.Field(3u);
    TypeReports(file);
  });
  return file;
}

}  // namespace cadcam::test
