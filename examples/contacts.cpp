#include <algorithm>
#include <cstdio>
#include <map>
#include <utility>
#include <vector>

#include "MeshBody.h"
#include "PolyForEachRange.h"
#include "Program.h"
#include "QORPolyBodyArea.h"
#include "QORPolyBodyCellContactOperator.h"

namespace {

constexpr char Help[] = R"(contacts FILE...

Tells which parts of an assembly touch, and over what area. Each file, OBJ or OFF, is one part; they
are numbered from 1.)";

using Contact = QORPolyBodyCellContact::CellContact;

double GetArea(const QORPolyBodyCellContact::ContactGeo& side) {
  double sum = 0;
  for (const auto& overlap : side.Overlaps) {
    QORMathPoint centre;
    double area = 0;
    Check(QORPolyBodyArea().ComputeSurfaceArea(*overlap.Mesh, centre, area), "measuring a contact");
    sum += area;
  }
  return sum;
}

/// The area in contact for each two parts that touch, the lower number first.
std::map<std::pair<int, int>, double> FindContacts(const std::vector<Mesh>& parts) {
  std::vector<zul::SharedPtr<QORPolyBody>> bodies(parts.size());
  Poly::ForEachRange(parts.size(), 1, [&](std::size_t i, std::size_t, unsigned) {
    // Where solids of one part overlap, the area that they share counts once. Each part is a single face, as
    // faces of one part would be searched for contacts with each other.
    bodies[i] = MakeSheet(UniteIfOverlapping(parts[i]));
  });
  std::vector<QORPolyBodyOperandInfo> operands;
  for (const auto& body : bodies)
    operands.push_back({body.get(), nullptr, static_cast<int>(operands.size()) + 1});

  QORPolyBodyCellContactOptions options(GetTolerance(parts), nullptr);
  double rounding = 0;
  for (const Mesh& mesh : parts) rounding = std::max(rounding, GetRounding(mesh));
  options.SetContactTolerance(2 * rounding);  // the files may have moved both sides
  QORPolyBodyCellContactOperator finder(options);
  Check(finder.ComputeContacts(operands), "the search for contacts");
  std::map<std::pair<int, int>, double> areas;
  finder.GetCellContact([&](const Contact& contact) {
    areas[std::minmax({contact.Cells[0].Tag, contact.Cells[1].Tag})] += GetArea(contact.Geos[0]);
    return S_OK;
  });
  return areas;
}

void Run(Arguments& arguments) {
  arguments.Expect(1);
  std::vector<Mesh> parts;
  for (std::size_t i = 0; i < arguments.size(); ++i) parts.push_back(ReadMesh(arguments[i]));

  Stopwatch watch;
  const auto areas = watch.Time([&] { return FindContacts(parts); });
  for (const auto& [tags, area] : areas) std::printf("%d %d area %.12g\n", tags.first, tags.second, area);
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
