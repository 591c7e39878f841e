// Reads point lists from text files.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"
#include "misc/krstring.h"

struct KR_EXPORT krTXTTranslator {
  // Replaces the points by those of the file: one a line, three numbers between blanks or tabs. Empty lines
  // are skipped. A missing file, a wrong line and a file without points raise misc::krException, and the
  // points stay as they were.
  static void TXTRead(const misc::krstring& path, std::vector<cadcam::krTPoint3d<double>>& points);
};
