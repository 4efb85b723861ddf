/*
 * Scales the solid and its tools by one common power of two, lets a splitter cut the solid, and
 * turns each volume of the resulting body into a closed shell in the unit of the input.
 * Overlapping parts of the solid are united before the scale is chosen, and the tools must use
 * that same scale to keep their place relative to it. The shells are gathered in one mesh, which
 * is written before the volumes are printed.
 */
#include <cmath>
#include <cstdio>
#include <map>
#include <stdexcept>
#include <utility>
#include <vector>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyNarySplitter.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

namespace {

constexpr char Help[] = R"(split BODY RESULT TOOL...

Cuts a solid into pieces by sheets or other solids, prints the volume of each piece, and writes the
pieces as closed shells of their own. The files are OBJ or OFF. What is closer than about a ten-
millionth of the solid's size counts as touching.)";

using BodyPtr = zul::SharedPtr<QORPolyBody>;

/// The splitter's resolution is a fixed length, so all is scaled to one size first. A power of two changes no
/// digit.
double ChooseScale(const Mesh& solid) {
  constexpr int SizeExponent = 13;
  const double size = GetSize(solid);
  // Zero, infinite and undefined sizes have no usable exponent and keep the scale 1. A size of 100
  // has the exponent 6, so the scale is 2^7 = 128 and the scaled size 12800, within the range from
  // 8192 to 16384.
  return std::isnormal(size) ? std::ldexp(1.0, SizeExponent - std::ilogb(size)) : 1;
}

Mesh Scaled(Mesh mesh, double scale) {
  for (QORMathPoint& point : mesh.points) point = {point.x * scale, point.y * scale, point.z * scale};
  return mesh;
}

/// The boundary of a piece, turned outwards, on common points.
Mesh GetShell(const QORPolyVolume& volume) {
  Mesh result;
  std::map<std::array<double, 3>, int> numbers;
  for (const QORPolyVolume::FaceUse& use : volume.GetFaceUses()) {
    if (use.orientation == 0) continue;  // The volume lies on both sides of it.
    const Mesh face = GetMesh(*use.face->GetMesh());
    for (std::array<int, 3> corners : face.triangles) {
      for (int& corner : corners) {
        const QORMathPoint& point = face.points[corner];
        corner =
            numbers.try_emplace({point.x, point.y, point.z}, static_cast<int>(numbers.size())).first->second;
        // A number equals the count of points only if it was handed out just now, as known ones
        // are smaller. This keeps the points in step with the map.
        if (corner == std::ssize(result.points)) result.points.push_back(point);
      }
      // Exchanging two corners reverses the triangle: (1, 2, 3) becomes (1, 3, 2).
      if (use.orientation < 0) std::swap(corners[1], corners[2]);
      result.triangles.push_back(corners);
    }
  }
  return result;
}

void Run(Arguments& arguments) {
  arguments.Expect(3);
  // The splitter would count twice what solids share, or lose it.
  const Mesh whole = UniteIfOverlapping(ReadMesh(arguments[0]));
  const double scale = ChooseScale(whole);
  const BodyPtr solid = MakeSolid(Scaled(whole, scale));

  QORPolyBodyNarySplitter splitter;
  QORPolyBodyNarySplitter::Options options(QORGetDefaultTolerance());
  options.Set(zul::MakeShared<QORSoftwareConfiguration>());
  splitter.SetOptions(options);
  splitter.SetOperandToSplit(*solid, nullptr, 0);
  // The splitter is given plain references, so this vector keeps the tool bodies alive through the
  // run.
  std::vector<BodyPtr> tools;
  for (std::size_t i = 2; i < arguments.size(); ++i)
    splitter.AddSplitterOperand(*tools.emplace_back(MakeBody(Scaled(ReadMesh(arguments[i]), scale))), nullptr,
                                static_cast<int>(i));
  Stopwatch watch;
  Check(watch.Time([&] { return splitter.Run(); }), "the split");
  const BodyPtr body = splitter.GetResult();
  if (!body) throw std::runtime_error("nothing is left of the solid");

  Mesh result;
  std::vector<double> volumes;
  for (const QORPolyVolume* volume : body->GetVolumes()) {
    // Scaled back before it is measured, so that the volume is in the unit of the files.
    const Mesh piece = Scaled(GetShell(*volume), 1 / scale);
    volumes.push_back(GetVolume(piece));
    // Must be read before the points are appended: after a first piece of 8 points, corner 0 of
    // the second one becomes 8.
    const int offset = static_cast<int>(result.points.size());
    result.points.insert(result.points.end(), piece.points.begin(), piece.points.end());
    for (const auto& [a, b, c] : piece.triangles)
      result.triangles.push_back({a + offset, b + offset, c + offset});
  }
  WriteMesh(arguments[1], result);
  for (std::size_t k = 0; k < volumes.size(); ++k) std::printf("piece %zu volume %.12g\n", k + 1, volumes[k]);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
