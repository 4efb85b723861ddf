/*
 * Repairs a mesh into a closed solid, or fails with advice on the tolerance. Run tries Repair once
 * with the tolerance of the user. Only if that gives no solid does Refuse repeat it with other
 * widths, which can take many times as long, and it ends in an exception in any case.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"

namespace {

constexpr char Help[] = R"(heal IN RESULT TOLERANCE

Makes a closed solid of a mesh with holes, gaps, crossings and turned triangles. TOLERANCE is a
length in the unit of the file, at least 0: gaps up to it are closed, and with 0 only those that
rounding has left between faces.

Then holes get lids, crossings are resolved and inner walls go; cavities stay. If that gives no
closed solid because of wider gaps, the program fails and names a tolerance that closes them.)";

/// To two digits, as a user types it.
double Round(double width) {
  char text[32];
  std::snprintf(text, sizeof text, "%.2g", width);
  return std::strtod(text, nullptr);
}

/// Throws, and says whether wider gaps are the reason. Not every tolerance above one that closes them does
/// so, too: it may take details away. So this names only one that it has tried.
[[noreturn]] void Refuse(const Mesh& mesh, double tolerance) {
  const auto closes = [&mesh](double width) {
    bool isComplete = false;
    // This is stricter than Run, which also accepts an incomplete solid and only prints a remark.
    return Repair(mesh, width, &isComplete) && isComplete;
  };
  const double size = GetSize(mesh);
  // The lower bound must be above 0: with a tolerance of 0, the geometric mean below would be 0 as
  // well, and the search would not end.
  double tooNarrow = std::max(tolerance, 1e-4 * size);
  for (const double share : {0.001, 0.01}) {
    double enough = Round(share * size);
    // Nothing is gained from widths up to the tolerance of the user, which has just failed.
    if (enough <= tolerance) continue;
    if (!closes(enough)) {
      tooNarrow = enough;
      continue;
    }
    constexpr double NearEnough = 1.5;
    // Halves the range by ratio, not by difference. For a size of 100 and a tolerance of 0, it
    // starts between 0.01 and 0.1 and tries 0.032 next. While the ratio is above 1.5, the middle
    // stays strictly between both ends even after rounding to two digits, so each pass narrows the
    // range.
    while (enough > NearEnough * tooNarrow) {
      const double middle = Round(std::sqrt(tooNarrow * enough));
      (closes(middle) ? enough : tooNarrow) = middle;
    }
    char text[100];
    std::snprintf(text, sizeof text, "gaps are wider than the tolerance: %.2g would close them", enough);
    throw std::runtime_error(text);
  }
  throw std::runtime_error("no closed solid could be made of " + mesh.fileName);
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double tolerance = arguments.Number(2);
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be negative");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  bool isComplete = false;
  const auto solid = watch.Time([&] { return Repair(mesh, tolerance, &isComplete); });
  // Refuse does not return, so solid is set from here on.
  if (!solid) Refuse(mesh, tolerance);
  const Mesh result = GetMesh(*solid);
  WriteMesh(arguments[1], result);
  std::printf("%d volumes and %d faces\n", solid->GetNbVolumes(), solid->GetNbFaces());
  if (!isComplete) std::puts("loose sheets were left out, or lids may not fit");
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
