/*
 * Finds the faces of a body that form open, bent sheets beside something that is not such a sheet.
 * The body is converted to a mesh, whose triangles are grouped into pieces by shared corners.
 * FindBentSheets then gathers figures for each piece in passes that build on one another, and the
 * converter map leads from triangles back to faces.
 */
#include "PolyHWOBentSheets.h"

#include <algorithm>
#include <cmath>

#include "HoleRims.h"
#include "PolyBarTriangles.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyBodyToPolyMeshConverterMap.h"
#include "QORPolyMeshImpl.h"

namespace Poly::HWO {

namespace {

/// Triangles that hang together by their corners.
struct Piece {
  // A disc with all its vertices on the border has two triangles fewer than vertices: 6 vertices
  // give 4 triangles. With one more vertex inside it has 7 and 6, and is no strip.
  bool IsBentSheet(double leastBend) const {
    // Of a disc of triangles, each vertex inside adds two triangles. A tube has as many as vertices.
    const bool isStrip = nbTriangles == nbVertices - 2;
    return isOpen && (isStrip || !showsBothSides) && highest - lowest > leastBend;
  }

  int nbTriangles = 0, nbVertices = 0;
  QORMathVector normal;  ///< of a lid, if the border is flat; as long as twice the area of that
  bool isOpen = false;
  bool showsBothSides = false;                    ///< wherever it is seen from
  double lowest = HUGE_VAL, highest = -HUGE_VAL;  ///< of the border, along the normal
};

}  // namespace

DisjointSets FindPieces(const QORIPolyMesh& mesh) {
  // Vertices count from 1, hence one slot more than the highest index. Uniting a with b and with c
  // joins b and c as well.
  DisjointSets pieces(mesh.GetMaxVertexIndex() + 1);
  for (const auto& [a, b, c] : ReadCorners(mesh)) {
    pieces.Unite(a, b);
    pieces.Unite(a, c);
  }
  return pieces;
}

BentSheets FindBentSheets(const QORPolyBody& body) {
  BentSheets sheets;
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  QORPolyBodyToPolyMeshConverterMap map;
  QORPolyBodyToPolyMeshConverter converter;
  converter.SetMap(&map);
  if (FAILED(converter.Run(body, *mesh))) return sheets;
  const auto at = [&](int vertex) {
    QORMathPoint position;
    mesh->GetVertexPosition(vertex, position);
    return position;
  };
  const auto getAreaVector = [&](const auto& corners) {
    return (at(corners[1]) - at(corners[0])) ^ (at(corners[2]) - at(corners[0]));
  };

  const TriangleList triangles = ReadCorners(*mesh);
  const DisjointSets sets = FindPieces(*mesh);
  // Indexed by the vertex that represents the set. The other slots keep their defaults, neither
  // open nor showing both sides, so the tests over all pieces pass over them.
  std::vector<Piece> pieces(sets.Size());
  QORMathBox box;
  for (int vertex = 1; vertex < sets.Size(); ++vertex) {
    ++pieces[sets.Find(vertex)].nbVertices;
    box.AddInside(at(vertex));
  }
  for (int triangle = 1; triangle < std::ssize(triangles); ++triangle) {
    Piece& piece = pieces[sets.Find(triangles[triangle][0])];
    ++piece.nbTriangles;
    piece.normal += getAreaVector(triangles[triangle]);
  }
  // Needs the complete normals, hence a second pass. In a closed piece the area vectors cancel
  // out, so it shows both sides. Triangles without area say nothing and are left out.
  for (int triangle = 1; triangle < std::ssize(triangles); ++triangle) {
    Piece& piece = pieces[sets.Find(triangles[triangle][0])];
    const QORMathVector vector = getAreaVector(triangles[triangle]);
    piece.showsBothSides |= vector * piece.normal <= 0 && vector != QORMathVector();
  }
  for (const auto& [vertex, next] : Holes::FindFreeSides(*mesh)) {
    const int number = sets.Find(vertex);
    Piece& piece = pieces[number];
    // The set number is itself a vertex of the piece and serves as origin of the heights. Its
    // choice does not matter, since just the difference between highest and lowest is used.
    const double height = (at(vertex) - at(number)) * piece.normal.Normalized();
    piece.lowest = std::min(piece.lowest, height);
    piece.highest = std::max(piece.highest, height);
    piece.isOpen = true;
  }

  // Measured against the box of the whole body, so a small sheet in a large body must bend more,
  // for its size, to count.
  const double leastBend = Holes::Flatness * box.GetDiagonal().Norm();
  const auto isSheet = [&](const Piece& piece) { return piece.IsBentSheet(leastBend); };
  // Without anything else, they are the sides of a solid.
  if (std::ranges::none_of(pieces,
                           [&](const Piece& piece) { return piece.showsBothSides && !isSheet(piece); }))
    return sheets;
  for (int triangle = 1; triangle < std::ssize(triangles); ++triangle) {
    QORPolyFace* const face = map.GetTriangle(triangle);
    // Comparing with the last face alone lists a face once as long as its triangles come in a row.
    if (isSheet(pieces[sets.Find(triangles[triangle][0])]) &&
        (sheets.faces.empty() || sheets.faces.back() != face))
      sheets.faces.push_back(face);
  }
  // Set just when sheets are told apart from the rest; the early returns above leave the default.
  sheets.isAllElseClosed =
      std::ranges::all_of(pieces, [&](const Piece& piece) { return !piece.isOpen || isSheet(piece); });
  return sheets;
}

}  // namespace Poly::HWO
