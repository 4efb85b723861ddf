// mend IN.obj RESULT.obj [TOLERANCE]
//
// Makes a closed solid of a mesh with holes, crossings and gaps, with nothing but the installed classes: a
// file to copy and to begin with. Gaps up to the tolerance are sewn; without one, only equal points are
// joined. `heal` does the same and more: it also finds a tolerance for gaps that are wider, and mends what
// rounding has made cross itself.

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>
#include <utility>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyBodyVolume.h"
#include "QORPolyMeshImpl.h"
#include "QORSoftwareConfiguration.h"

using Body = zul::SharedPtr<QORPolyBody>;
using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;
using Options = QORPolyBodyHealingWithOverlayOptions;

/// Returns null if a line makes no sense.
MeshPtr Read(const char* fileName) {
  const auto mesh = MeshPtr::Attach(QORPolyMeshImpl::New());
  std::ifstream file(fileName);
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    std::string kind, corner;
    words >> kind;
    int number;
    if (kind == "v") {
      QORMathPoint point;
      if (!(words >> point.x >> point.y >> point.z) || FAILED(mesh->AddVertex(point, number))) return {};
    } else if (kind == "f") {
      int first = 0, last = 0;
      while (words >> corner) {
        const int next = std::atoi(corner.c_str());
        if (last != 0 && FAILED(mesh->AddTriangle(first, last, next, number))) return {};
        (first == 0 ? first : last) = next;
      }
    }
  }
  return mesh;
}

bool Write(const char* fileName, const QORIPolyMesh& mesh) {
  std::ofstream file(fileName);
  file.precision(17);
  for (int vertex = 1; vertex <= mesh.GetMaxVertexIndex(); ++vertex) {
    QORMathPoint point;
    mesh.GetVertexPosition(vertex, point);
    file << "v " << point.x << ' ' << point.y << ' ' << point.z << '\n';
  }
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    file << "f " << corners[0] << ' ' << corners[1] << ' ' << corners[2] << '\n';
  }
  return bool(file);
}

/// Sews together the borders that lie within the tolerance of each other.
Body Sew(QORPolyMeshImpl& mesh, double tolerance) {
  const Body pieces = QORPolyBody::New();
  pieces->MakeFace(&mesh);
  QORPolyBodyJoinDecimateBuilder builder;
  builder.DoStitching(true, tolerance);
  QORPolyBody* sewn = nullptr;
  return FAILED(builder.AddPolyBody(*pieces)) || FAILED(builder.Run(sewn)) ? Body() : Body::Attach(sewn);
}

/// Returns the first solid in which nothing may be missing, or else the first one at all.
Body Heal(const QORPolyBody& body, double tolerance, bool& isComplete) {
  Options options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetBuildExternalHullVolumes(true);
  options.SetTouchingVolumesMode(Options::KeepAllTouchingVolumes);
  options.SetFillTheHoles(true);
  options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
  QORMathBox box;
  QORPolyGetBoundingBox(body, nullptr, box);
  const double rounding = 1e-6 * box.GetDiagonal().Norm();  // Many files give seven digits.
  const std::pair<Options::ContactMode, double> ways[] = {{Options::ContactExactConformity, 0},
                                                          {Options::ContactIterativeConvergence, rounding},
                                                          {Options::ContactIterativeOffsetFilter, tolerance}};
  Body found;
  for (const auto& [mode, width] : ways) {
    options.SetContactMode(mode);
    options.SetOverlayingTolerance(width);
    QORPolyBodyHealingWithOverlay healing(&options);
    const HRESULT code = healing.Run(body, nullptr, 0);
    const Body solid = SUCCEEDED(code) ? healing.GetResult(nullptr) : Body();
    if (!solid || QORPolyIsSolidBody(*solid) != S_OK) continue;
    isComplete = code == S_OK;
    if (isComplete) return solid;
    if (!found) found = solid;
  }
  return found;
}

int Refuse(const std::string& reason) {
  std::fprintf(stderr, "mend: %s\n", reason.c_str());
  return 1;
}

int main(int argc, char** argv) {
  const char* const usage = "usage: mend IN.obj RESULT.obj [TOLERANCE]";
  if (argc == 2 && std::string(argv[1]) == "--help") return std::puts(usage), 0;
  if (argc < 3 || argc > 4) return Refuse(usage);
  const double tolerance = argc == 4 ? std::atof(argv[3]) : 0;

  const MeshPtr mesh = Read(argv[1]);
  if (!mesh || mesh->GetNbTriangles() == 0) return Refuse(std::string(argv[1]) + " holds no triangles");
  const Body sewn = Sew(*mesh, tolerance);
  bool isComplete = false;
  const Body solid = sewn ? Heal(*sewn, tolerance, isComplete) : Body();
  if (!solid) return Refuse(std::string("no closed solid could be made of ") + argv[1]);

  const auto result = MeshPtr::Attach(QORPolyMeshImpl::New());
  QORMathPoint center;
  double volume = 0;
  if (FAILED(QORPolyBodyToPolyMeshConverter().Run(*solid, *result)) ||
      FAILED(QORPolyBodyVolume().ComputeBodyVolumeAndInertia(*solid, center, volume)) ||
      !Write(argv[2], *result))
    return Refuse(std::string("cannot write ") + argv[2]);
  if (!isComplete) std::puts("something of the mesh may be missing, or lids touch the solid");
  std::printf("triangles %d volume %.15g\n", result->GetNbTriangles(), volume);
}
