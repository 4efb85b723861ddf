/*
 * Reads two meshes as solids, combines them by an exact or a tolerant boolean of bodies, and
 * prints how many faces, edges and vertices came out. The options are taken from the arguments
 * first and handed by value to Combine, which may lower the tolerance in its own copy and try
 * again. The resulting body is turned into a mesh for the report and, if a fourth argument is
 * given, for a file.
 */
#include <cmath>
#include <cstdio>
#include <map>
#include <stdexcept>
#include <string>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyBoolean.h"
#include "QORSoftwareConfiguration.h"

namespace {

constexpr char Help[] = R"(bodyboolean A OPERATION B [RESULT] [--tolerance T] [--level L]

Combines two solids as bodies with faces, edges and vertices, prints what came out and writes it.
OPERATION is union, intersection or difference; the files are OBJ or OFF. The faces of the operands
are the planes, cylinders, cones, spheres and free forms that are found in the meshes.

T is a length above 0: faces, edges and vertices that are closer than T become one. If that fails,
as it may where the solids have detail of the size of T, a smaller tolerance is tried, and the
program says so.

L is the level of behaviour, from 0 to 32767; without it, that is 0 for an exact boolean and the
latest one for a tolerant boolean. From 240 on, vertices that the shape does not need are removed.
Choose such a level when a result with curved faces is to be combined again: where triangles are
cut, new vertices lie beside the curve, so that a bore would be taken for free forms and narrow
planes.)";

using BodyPtr = zul::SharedPtr<QORPolyBody>;

const std::map<std::string, QORPolyBoolean::BooleanOperation> Operations = {
    {"union", QORPolyBoolean::eBooleanUnion},
    {"intersection", QORPolyBoolean::eBooleanIntersection},
    {"difference", QORPolyBoolean::eBooleanSubtraction}};

QORPolyBodyBooleanOptions TakeOptions(Arguments& arguments) {
  QORPolyBodyBooleanOptions options;
  if (const auto word = arguments.TakeOption("--tolerance")) {
    // Written as a negation, the test refuses NaN as well as 0 and negative numbers.
    if (!(ToNumber(*word) > 0)) throw std::runtime_error("the tolerance must be above 0, not " + *word);
    options.SetDoTolerant(true);
    options.SetOverlayingTolerance(ToNumber(*word));
    options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  }
  if (const auto word = arguments.TakeOption("--level")) {
    const double level = ToNumber(*word);
    // The level is cast to 16 bits below, so it has to fit: 240 passes, 2.5 fails as its floor is
    // 2, and 40000 is above 32767.
    if (level < 0 || level > INT16_MAX || level != std::floor(level))
      throw std::runtime_error("the level must be a whole number from 0 to 32767, not " + *word);
    // This replaces the configuration that --tolerance has set above, so a given level counts in
    // both cases.
    options.SetSoftwareConfiguration(
        zul::MakeShared<QORSoftwareConfiguration>(static_cast<std::int16_t>(level)).get());
  }
  return options;
}

BodyPtr Combine(const QORPolyBody& first, QORPolyBoolean::BooleanOperation operation,
                const QORPolyBody& second, QORPolyBodyBooleanOptions options) {
  // The tolerance is read once, before the loop overwrites it, so the shares do not multiply: 0.2
  // gives 0.2, 0.05, 0.01 and 0.002 in turn.
  const double tolerance = options.GetOverlayingTolerance();
  HRESULT code = E_FAIL;
  for (const double share : {1.0, 0.25, 0.05, 0.01}) {
    options.SetOverlayingTolerance(share * tolerance);
    QORPolyBody* made = nullptr;
    code = QORPolyBodyBoolean(&options).Run(first, nullptr, second, nullptr, operation, made);
    if (SUCCEEDED(code) && share < 1)
      std::printf("%g is too large a tolerance for these solids; %g was used\n", tolerance,
                  share * tolerance);
    // Success without a body stands for an empty result, so the caller gets a body in either case.
    if (SUCCEEDED(code)) return made ? BodyPtr::Attach(made) : QORPolyBody::New();
    // A smaller tolerance is of use to a tolerant boolean only; an exact one ends after its first
    // failure, whose code is reported below.
    if (!options.DoTolerant()) break;
  }
  Check(code, "the boolean");
  return nullptr;
}

BodyPtr ReadSolid(const std::string& fileName) {
  const Mesh mesh = UniteIfOverlapping(ReadMesh(fileName));  // What its solids share would count twice.
  return mesh.triangles.empty() ? QORPolyBody::New() : MakeSolid(mesh);
}

void Run(Arguments& arguments) {
  const QORPolyBodyBooleanOptions options = TakeOptions(arguments);
  arguments.Expect(3, 4);
  const auto operation = Operations.find(arguments[1]);
  if (operation == Operations.end()) throw std::runtime_error("unknown operation: " + arguments[1]);
  const BodyPtr first = ReadSolid(arguments[0]);
  const BodyPtr second = ReadSolid(arguments[2]);

  Stopwatch watch;
  const BodyPtr body = watch.Time([&] { return Combine(*first, operation->second, *second, options); });
  const Mesh result = GetMesh(*body);
  if (arguments.size() == 4) WriteMesh(arguments[3], result);
  std::printf("%d faces, %d edges and %d vertices\n", body->GetNbFaces(), body->GetNbEdges(),
              body->GetNbVertices());
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
