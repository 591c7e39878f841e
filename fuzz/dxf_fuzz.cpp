// Damaged drawings end in an exception or give fewer curves.
#include <fstream>
#include <sstream>

#include "cadimport/krdxftranslatorint.h"
#include "fuzz/startfuzzer.h"

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  return StartFuzzer(
      *count, *arguments, [](const std::string& path) {
        // Group codes and values alternate line by line. One drawing touches many entities: a
        // block with a spline and a closed polyline with a bulge, inserted as a turned grid of 3
        // columns and 2 rows, then lines, an arc, an ellipse and a polyline with separate
        // vertices.
        std::ofstream(path + "/seed")
            << "0\nBLOCK\n2\na\n10\n1\n0\nSPLINE\n70\n8\n71\n1\n72\n4\n73\n2\n40\n0\n40\n0\n40\n1\n"
               "40\n1\n10\n0\n20\n0\n10\n1\n20\n2\n41\n1\n41\n2\n0\nLWPOLYLINE\n90\n2\n70\n1\n10\n0\n"
               "20\n0\n42\n0.5\n10\n1\n20\n0\n0\nSECTION\n2\nENTITIES\n0\nINSERT\n2\na\n41\n2\n50\n"
               "30\n70\n3\n71\n2\n44\n5\n45\n5\n0\nLINE\n10\n0\n20\n0\n11\n1\n21\n0\n0\nLINE\n10\n1\n"
               "20\n0\n11\n0\n21\n0\n0\nINSERT\n67\n1\n2\na\n50\n"
               "30\n210\n0\n220\n1\n230\n0\n0\nARC\n10\n0\n20\n0\n40\n1\n50\n0\n51\n90\n0\nELLIPSE\n10\n"
               "0\n20\n0\n11\n1\n21\n0\n31\n0\n40\n0.5\n41\n0\n42\n6\n0\nPOLYLINE\n70\n9\n0\nVERTEX\n10\n"
               "0\n20\n0\n42\n1\n0\nVERTEX\n10\n1\n20\n1\n0\nEOF\n";
      });
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  krCurvArrayInt curves;
  try {
    // Each byte becomes one wide character of 0 to 255 without any decoding, so no input is
    // refused before the parser sees it.
    krDXFTranslatorInt::DXFRead(std::wistringstream(std::wstring(data, data + size)), curves);
  } catch (const misc::krException&) {
  }
  return 0;
}
