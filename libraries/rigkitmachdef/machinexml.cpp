#include "rigkitmachdef/machinexml.h"

#include "platform/os/messagebox.h"

namespace rigkit::xml {

Matrix ReplaceUnlessRigid(const Matrix& matrix, const krstring& name, const wchar_t* outcome) {
  if (!cadcam::IsNotRigidMotion(matrix)) return matrix;
  const krstring text =
      L"Coordinate transformation matrix contains more than rotations and/or translations (" + name +
      L"). Identity matrix will be " + outcome + L" instead.";
  os::ShowMessageBox(text.Wide(), {}, 0x2030);
  return {};
}

}  // namespace rigkit::xml
