// Keeps a share of the triangles of a mesh, as near to it as it can: 0.1 keeps a tenth.
//
//   decimate MESH RESULT SHARE

#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyQueries.h"

namespace {

zul::SharedPtr<QORPolyBody> Decimate(const QORPolyBody& body, double share, double borderShare) {
  QORPolyBodyJoinDecimateBuilder builder;
  builder.DoStitching(true, 0);  // many programs write every triangle with points of its own
  builder.DoDecimateTargetPercentage(true, share);
  builder.DoEnsureOneTriangle(true);  // which also stops a solid at its last four triangles
  Check(builder.AddPolyBody(body), "reading the body");
  // The share ends the run, so any deviation will do; but nothing else keeps the borders in their place.
  QORMathBox box;
  builder.GetBoundingBox(box);
  builder.SetChordalDeviation(QORMathInfinite, borderShare * box.GetDiagonal().Norm());
  QORPolyBody* result = nullptr;
  Check(builder.Run(result), "decimating");
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double share = arguments.Number(2);
  if (share <= 0 || share > 1) throw std::runtime_error("the share has to be above 0 and at most 1");
  const Mesh mesh = ReadMesh(arguments[0]);
  if (mesh.triangles.empty()) throw std::runtime_error("the mesh has no triangles");
  const double wanted = share * mesh.triangles.size();

  Stopwatch watch;
  const Mesh result = watch.Time([&] {
    // One face, so that no edge holds a collapse back.
    auto body = QORPolyBody::New();
    body->MakeFace(ToPolyMesh(mesh).get());
    // Borders may move about as far as the surface has to, which is the less the more triangles stay. A run
    // can end short of its target; the next one tries the refused bars again, and frees the borders more.
    for (double border = std::min(4 / wanted, 0.01); border < 1 && Poly::GetNbFacets(*body) > wanted + 1;
         border *= 4)
      body = Decimate(*body, wanted / Poly::GetNbFacets(*body), border);
    return GetMesh(*body);
  });
  if (result.triangles.empty()) throw std::runtime_error("no triangle would be left");
  if (result.triangles.size() > wanted + 1)
    std::fprintf(stderr, "fewer triangles would fold or pinch the surface\n");
  WriteMesh(arguments[1], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, "decimate MESH RESULT SHARE", Run); }
