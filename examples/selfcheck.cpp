#include <algorithm>
#include <cstdio>
#include <numeric>
#include <stdexcept>
#include <string>
#include <tuple>
#include <vector>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodySelfIntersector.h"

namespace {

constexpr char Help[] = R"(selfcheck FILE...

Tells whether the triangles of mesh files meet each other where they are not joined, and where.)";

/// Joins points at the same position, as many programs write every triangle with points of its own. Leaves
/// out triangles that come to have a corner twice.
Mesh JoinEqualPoints(Mesh mesh) {
  std::vector<int> order(mesh.points.size()), first(mesh.points.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, [&](int a, int b) {
    const QORMathPoint &p = mesh.points[a], &q = mesh.points[b];
    return std::tie(p.x, p.y, p.z) < std::tie(q.x, q.y, q.z);
  });
  for (std::size_t i = 0; i < order.size(); ++i) {
    const bool isSame = i > 0 && mesh.points[order[i]] == mesh.points[order[i - 1]];
    first[order[i]] = isSame ? first[order[i - 1]] : order[i];
  }
  for (auto& corners : mesh.triangles)
    for (int& corner : corners) corner = first[corner];
  std::erase_if(mesh.triangles, [](const auto& corners) {
    return corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0];
  });
  return mesh;
}

/// The body is one face with the triangles as they are: a builder that looks for faces also joins points that
/// are equal in single precision only, and such a shift can make thin triangles cross.
void FindCrossings(const char* fileName, const Mesh& mesh) {
  if (mesh.triangles.empty()) throw std::runtime_error(std::string(fileName) + " has no triangles");
  const auto body = QORPolyBody::New();
  body->MakeFace(ToPolyMesh(JoinEqualPoints(mesh)).get());
  QORPolyBodySelfIntersector check(*body);
  check.ComputeCurves();
  unsigned char intersects = 0;
  Check(check.Check(intersects), std::string("the check of ") + fileName);
  std::printf("%s: %s\n", fileName, intersects ? "intersects itself" : "clean");
  const auto curves = check.GetCurves();
  if (!curves) return;
  for (curves->Begin(); !curves->End(); ++*curves) {
    const QORIPolyCurve& curve = *curves->Get();
    QORMathPoint start;
    curve.GetVertexPosition(curve.GetFirstVertex(), start);
    std::printf("  along a curve of %d points from (%g, %g, %g)\n", curve.GetNbVertices(), start.x, start.y,
                start.z);
  }
}

void Run(Arguments& arguments) {
  arguments.Expect(1);
  Stopwatch watch;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const Mesh mesh = ReadMesh(arguments[i]);
    watch.Time([&] { FindCrossings(arguments[i].c_str(), mesh); });
  }
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
