/*
 * Joins the sheets of several files into one body and tells how many edges are still free.
 * ReadSheets makes a body of each file, and Run adds them all to one join, which works on them
 * together. The edges are counted on the joined body, but whether all triangles are turned alike
 * is seen only in the mesh made from it.
 */
#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <vector>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyNaryJoin.h"
#include "QORSoftwareConfiguration.h"
#include "QORZULOverlayLevels.h"

namespace {

constexpr char Help[] = R"(join TOLERANCE RESULT PART...

Sews sheets into one body: borders that lie within the tolerance of each other become one edge, and
the sheets are turned alike. TOLERANCE is a length in the unit of the files, at least 0. A file, OBJ
or OFF, may hold several sheets.)";

using BodyPtr = zul::SharedPtr<QORPolyBody>;

// Never returns null: a file without triangles ends the program with its name in the message, so
// the caller may use the result at once.
BodyPtr ReadSheets(const std::string& fileName) {
  const QORPolyBodyFromMeshBuilder builder(QORPolyBodyFromMeshBuilder::Discontinuities);
  const BodyPtr sheets = builder.Run(*ToPolyMesh(ReadMesh(fileName)));
  if (!sheets) throw std::runtime_error(fileName + " has no triangles");
  return sheets;
}

void Run(Arguments& arguments) {
  arguments.Expect(3);
  QORPolyBodyJoinOptions options;
  options.SetOverlayingTolerance(arguments.Number(0));
  if (options.GetOverlayingTolerance() < 0) throw std::runtime_error("the tolerance must not be negative");
  // At this level all sheets are joined at once.
  options.SetSoftwareConfiguration(
      zul::MakeShared<QORSoftwareConfiguration>(QORZULVersionLevel_PolyOverlay_JoinRemoveElementPoint).get());

  QORPolyBodyNaryJoin join;
  join.SetOptions(options);
  // Holds on to the bodies until the join is done, as AddPolyBody is given only a reference to
  // each. The loop starts at 2, after the tolerance and the result.
  std::vector<BodyPtr> parts;
  for (std::size_t i = 2; i < arguments.size(); ++i)
    join.AddPolyBody(*parts.emplace_back(ReadSheets(arguments[i])), nullptr);
  Stopwatch watch;
  Check(watch.Time([&] { return join.Run(); }), "the join");
  // Stays null if the join leaves nothing. Otherwise Attach takes the body over, and the smart
  // pointer releases it at the end.
  QORPolyBody* made = nullptr;
  join.GetResult(made);
  if (!made) throw std::runtime_error("nothing is left of the sheets at this tolerance");
  const BodyPtr body = BodyPtr::Attach(made);

  // An edge within a surface has two uses, one for each face beside it, and a border has one.
  // Edges where three or more faces meet do not count as free.
  const auto isFree = [](const QORPolyEdge* edge) { return edge->GetUses().size() < 2; };
  const long nbFree = std::count_if(body->GetEdges().begin(), body->GetEdges().end(), isFree);
  const Mesh result = GetMesh(*body);
  WriteMesh(arguments[1], result);
  std::printf("%d faces, %d edges and %d vertices; %ld edges are free\n", body->GetNbFaces(),
              body->GetNbEdges(), body->GetNbVertices(), nbFree);
  // No edge is free, yet the triangles do not fit together as a closed mesh. The result has been
  // written by then, so this is only advice.
  if (nbFree == 0 && !IsClosed(result))
    std::fprintf(stderr, "some faces are turned the other way than their neighbours: heal turns them\n");
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
