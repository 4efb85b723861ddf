// boolean A.obj OPERATION B.obj [RESULT.obj]
//
// Combines two closed triangle meshes exactly, prints what came out and writes it. OPERATION is union,
// intersection, difference or symmetric; the files are OBJ or OFF. A mesh may cross itself and have any
// number of shells: a place is inside when the mesh encloses it at least once, with its normals pointing
// away.

#include <cmath>
#include <cstdio>
#include <exception>
#include <map>
#include <stdexcept>
#include <string>

#include "MeshBody.h"
#include "QORPolyExactBoolean3D.h"
#include "QORechTimer.h"

namespace {

using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

const std::map<std::string, QORPolyBoolean::BooleanOperation> Operations = {
    {"union", QORPolyBoolean::eBooleanUnion},
    {"intersection", QORPolyBoolean::eBooleanIntersection},
    {"difference", QORPolyBoolean::eBooleanSubtraction},
    {"symmetric", QORPolyBoolean::eBooleanSymmetricDifference}};

/// An operand that cannot even be joined with nothing does not tell inside from outside.
void CheckClosed(const QORPolyMeshImpl& mesh, const std::string& fileName) {
  const MeshPtr nothing = ToPolyMesh({});
  if (!QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanUnion, mesh, nullptr, *nothing, nullptr))
    throw std::runtime_error(
        fileName + " is not closed: it has a hole, or triangles that are turned over or given twice");
}

/// Summed around one of its points and in long numbers, so that no digits are lost far from the origin.
std::pair<double, double> GetVolumeAndArea(const Mesh& mesh) {
  long double volume = 0, area = 0;
  for (const auto& [a, b, c] : mesh.triangles) {
    const QORMathPoint& p = mesh.points[a];
    const QORMathVector normal = (mesh.points[b] - p) ^ (mesh.points[c] - p);
    volume += normal * (p - mesh.points[0]);
    area += std::hypot(normal.x, normal.y, normal.z);
  }
  return {static_cast<double>(volume / 6), static_cast<double>(area / 2)};
}

int Run(int argc, char** argv) {
  if (argc < 4 || argc > 5)
    throw std::runtime_error(
        "usage: boolean A.obj union|intersection|difference|symmetric B.obj [RESULT.obj]");
  const auto operation = Operations.find(argv[2]);
  if (operation == Operations.end()) throw std::runtime_error(std::string("unknown operation: ") + argv[2]);
  const MeshPtr first = ToPolyMesh(ReadMesh(argv[1])), second = ToPolyMesh(ReadMesh(argv[3])),
                working = ToPolyMesh({});

  QORechTimer timer;
  timer.Start();
  const HRESULT code =
      QORPolyExactBoolean3D().Run(operation->second, *first, nullptr, *second, nullptr, *working, nullptr);
  timer.Stop();
  if (FAILED(code)) {
    CheckClosed(*first, argv[1]);
    CheckClosed(*second, argv[3]);
    throw std::runtime_error("the boolean failed");
  }

  const Mesh result = GetMesh(*working);
  if (argc == 5) WriteMesh(argv[4], result);
  const auto [volume, area] = GetVolumeAndArea(result);
  std::printf("triangles %zu volume %.15g area %.15g seconds %.6f\n", result.triangles.size(), volume, area,
              timer.GetElapsedTime() / 1000);
  return 0;
}

}  // namespace

int main(int argc, char** argv) try { return Run(argc, argv); } catch (const std::exception& failure) {
  std::fprintf(stderr, "boolean: %s\n", failure.what());
  return 1;
}
