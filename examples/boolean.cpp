/*
 * Combines two triangle meshes by an exact boolean and reports the resulting mesh, writing it if a
 * fourth argument names a file. The operator gets both operands and an empty mesh that receives
 * the result. When it fails, the operands are examined one by one before the error code is
 * reported, so that the message can name the file at fault.
 */
#include <map>
#include <stdexcept>
#include <string>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyExactBoolean3D.h"

namespace {

constexpr char Help[] = R"(boolean A OPERATION B [RESULT]

Combines two closed triangle meshes exactly, prints what came out and writes it. OPERATION is union,
intersection, difference or symmetric; the files are OBJ or OFF. A mesh may cross itself and have
any number of shells: a place is inside when the mesh encloses it at least once, with its normals
pointing away.)";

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

void Run(Arguments& arguments) {
  arguments.Expect(3, 4);
  // Looked up before the files are read, so that a mistyped operation is refused at once.
  const auto operation = Operations.find(arguments[1]);
  if (operation == Operations.end()) throw std::runtime_error("unknown operation: " + arguments[1]);
  const MeshPtr first = ToPolyMesh(ReadMesh(arguments[0]));
  const MeshPtr second = ToPolyMesh(ReadMesh(arguments[2]));
  const MeshPtr working = ToPolyMesh({});

  Stopwatch watch;
  const HRESULT code = watch.Time([&] {
    return QORPolyExactBoolean3D().Run(operation->second, *first, nullptr, *second, nullptr, *working,
                                       nullptr);
  });
  // This costs a further boolean for each operand and so is done only after a failure. If neither
  // check throws, the code of the first boolean is reported.
  if (FAILED(code)) {
    CheckClosed(*first, arguments[0]);
    CheckClosed(*second, arguments[2]);
  }
  Check(code, "the boolean");

  const Mesh result = GetMesh(*working);
  if (arguments.size() == 4) WriteMesh(arguments[3], result);
  watch.Report(result);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
