#include <algorithm>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyFPOffset.h"

namespace {

constexpr char Help[] = R"(offset IN RESULT DISTANCE SAG

Grows a solid by a distance, or shrinks it by a negative one. An open surface gets that thickness.
Both numbers are lengths in the unit of the file.

Rounded bends are made of triangles that stray from the true round by the SAG at most, and faces
miss the distance by hardly more where bends stay sharp: a tenth of the distance is coarse, a
hundredth fine.)";

void Run(Arguments& arguments) {
  arguments.Expect(4, 4);
  const double distance = arguments.Number(2);
  QORPolyBodyFPOffset::Options options(QORGetDefaultTolerance());
  options.SetOffsetValue(std::abs(distance));
  options.SetDir(distance < 0 ? -1 : 1);
  options.SetSAG(arguments.Number(3));
  if (options.GetSAG() <= 0) throw std::runtime_error("the sag has to be above 0");
  // Faces may miss the distance by no more than round bends do.
  options.SetMaxRelativePlaneError(
      std::min(options.GetMaxRelativePlaneError(), options.GetSAG() / options.GetOffsetValue()));
  const auto body = MakeBody(ReadMesh(arguments[0]));

  Stopwatch watch;
  QORPolyBodyFPOffset offset(options);
  const HRESULT code = watch.Time([&] { return offset.Run({body.get()}); });
  Check(code, "the offset");
  if (code == S_FALSE)
    throw std::runtime_error("the surface is open, wholly or in part: close it first, for example by heal");

  const Mesh result = GetMesh(*offset.GetResult());
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
