#include <cstdio>
#include <map>
#include <string>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyNaryObserver.h"

namespace {

constexpr char Help[] = R"(drill PART TOOL

Takes one solid away from another, and lists the faces of the rest with the names that they had
before, such as "part 3": the third face that the program "faces" finds in it. The files are OBJ or
OFF.)";

/// Any data of yours will do, such as a colour or a number from a drawing.
using Names = std::map<const QORPolyCell*, std::string>;

void NameFaces(const QORPolyBody& body, const std::string& name, Names& names) {
  int number = 0;
  for (const QORPolyFace* face : body.GetFaces()) names[face] = name + " " + std::to_string(++number);
}

/// Hands the name of each face on to what a boolean leaves of it.
class NameKeeper final : public QORPolyBodyNaryObserver {
 public:
  explicit NameKeeper(Names& names) : _names(names) {}

  void EndFace(QORPolyFace* result, Origins origins) override {
    // Where faces lie on each other, there may be several origins.
    if (!origins.empty()) _names[result] = _names[origins.front().cell];
  }

 private:
  Names& _names;
};

void Run(Arguments& arguments) {
  arguments.Expect(2, 2);
  const auto part = MakeSolid(ReadMesh(arguments[0])), tool = MakeSolid(ReadMesh(arguments[1]));
  Names names;
  NameFaces(*part, "part", names);
  NameFaces(*tool, "tool", names);

  Stopwatch watch;
  NameKeeper keeper(names);
  QORPolyBody* made = nullptr;
  Check(watch.Time([&] {
    return QORPolyBodyBoolean().Run(*part, nullptr, *tool, nullptr, QORPolyBoolean::eBooleanSubtraction, made,
                                    &keeper);
  }),
        "the boolean");
  const auto rest = made ? zul::SharedPtr<QORPolyBody>::Attach(made) : QORPolyBody::New();
  for (const QORPolyFace* face : rest->GetFaces())
    std::printf("%s: %g mm2\n", names[face].c_str(), GetArea(GetMesh(*face->GetMesh())));
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
