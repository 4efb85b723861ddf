// boolean A.obj OPERATION B.obj [RESULT.obj]
//
// Combines two closed triangle meshes exactly, prints what came out and writes it.

#include <algorithm>
#include <cstdio>
#include <exception>
#include <map>
#include <stdexcept>
#include <string>

#include "MeshFile.h"
#include "QORPolyExactBoolean3D.h"
#include "QORPolyMeshImpl.h"
#include "QORechTimer.h"

namespace {

using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

const std::map<std::string, QORPolyBoolean::BooleanOperation> Operations = {
    {"union", QORPolyBoolean::eBooleanUnion},
    {"intersection", QORPolyBoolean::eBooleanIntersection},
    {"difference", QORPolyBoolean::eBooleanSubtraction},
    {"symmetric", QORPolyBoolean::eBooleanSymmetricDifference}};

void Check(HRESULT code, const char* what) {
  if (FAILED(code)) throw std::runtime_error(std::string(what) + " failed");
}

MeshPtr ToPolyMesh(const Mesh& mesh) {
  const auto result = MeshPtr::Attach(QORPolyMeshImpl::New());
  int number;
  for (const QORMathPoint& point : mesh.points) Check(result->AddVertex(point, number), "adding a vertex");
  for (const auto& [a, b, c] : mesh.triangles)
    Check(result->AddTriangle(a + 1, b + 1, c + 1, number), "adding a triangle");
  return result;
}

Mesh FromPolyMesh(const QORPolyMeshImpl& mesh) {
  Mesh result;
  std::vector<int> places(mesh.GetMaxVertexIndex() + 1, -1);
  for (int triangle = 1; triangle <= mesh.GetMaxTriangleIndex(); ++triangle) {
    std::array<int, 3> corners;
    if (FAILED(mesh.GetTriangle(triangle, corners[0], corners[1], corners[2]))) continue;
    for (int& corner : corners) {
      if (places[corner] < 0) {
        places[corner] = static_cast<int>(result.points.size());
        mesh.GetVertexPosition(corner, result.points.emplace_back());
      }
      corner = places[corner];
    }
    result.triangles.push_back(corners);
  }
  return result;
}

/// Every triangle has a neighbour across each of its edges, at the same positions and turned the same way.
bool IsClosed(const Mesh& mesh) {
  const auto less = [](const QORMathPoint& p, const QORMathPoint& q) {
    return std::tie(p.x, p.y, p.z) < std::tie(q.x, q.y, q.z);
  };
  std::map<QORMathPoint, int, decltype(less)> numbers(less);
  std::map<std::pair<int, int>, int> balance;
  for (const auto& triangle : mesh.triangles) {
    int corners[3];
    for (int k = 0; k < 3; ++k)
      corners[k] =
          numbers.try_emplace(mesh.points[triangle[k]], static_cast<int>(numbers.size())).first->second;
    for (int k = 0; k < 3; ++k) {
      const int from = corners[k], to = corners[(k + 1) % 3];
      if (from != to) balance[std::minmax(from, to)] += from < to ? 1 : -1;
    }
  }
  for (const auto& [edge, count] : balance)
    if (count != 0) return false;
  return true;
}

int Run(int argc, char** argv) {
  if (argc < 4 || argc > 5)
    throw std::runtime_error(
        "usage: boolean A.obj union|intersection|difference|symmetric B.obj [RESULT.obj]");
  const auto operation = Operations.find(argv[2]);
  if (operation == Operations.end()) throw std::runtime_error(std::string("unknown operation: ") + argv[2]);
  const Mesh a = ReadMesh(argv[1]), b = ReadMesh(argv[3]);
  const MeshPtr first = ToPolyMesh(a), second = ToPolyMesh(b),
                working = MeshPtr::Attach(QORPolyMeshImpl::New());

  QORechTimer timer;
  timer.Start();
  const HRESULT code =
      QORPolyExactBoolean3D().Run(operation->second, *first, nullptr, *second, nullptr, *working, nullptr);
  timer.Stop();
  if (FAILED(code)) {
    std::string reason;
    if (!IsClosed(a)) reason += std::string(argv[1]) + " is not closed; ";
    if (!IsClosed(b)) reason += std::string(argv[3]) + " is not closed; ";
    throw std::runtime_error(reason + "the boolean failed");
  }

  const Mesh result = FromPolyMesh(*working);
  double volume = 0, area = 0;
  for (const auto& [i, j, k] : result.triangles) {
    const QORMathPoint &p = result.points[i], &q = result.points[j], &r = result.points[k];
    const QORMathVector normal = (q - p) ^ (r - p);
    volume += normal * (p - result.points[0]) / 6;
    area += normal.Norm() / 2;
  }
  if (argc == 5) WriteMesh(argv[4], result);
  std::printf("triangles %zu volume %.12g area %.12g seconds %.3f\n", result.triangles.size(), volume, area,
              timer.GetElapsedTime() / 1000);
  return 0;
}

}  // namespace

int main(int argc, char** argv) try { return Run(argc, argv); } catch (const std::exception& failure) {
  std::fprintf(stderr, "boolean: %s\n", failure.what());
  return 1;
}
