/*
 * Holds a triangle of a face's mesh with its corners in a chosen order, and a code that tells how
 * this order differs from the mesh's. The constructors read the corners from the mesh and arrange
 * them by a given code or by the two vertices to begin with. Permute changes the order and the
 * code together, since one must match the other. Where the input does not fit, the constructors
 * leave the corners at their defaults.
 */
#include "PolyOverlayOrientedTriangle.h"

#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayMeshRings.h"

namespace PolyOverlay {

namespace {

/// The code of the order that begins with the mesh's corners `first` and `second`.
unsigned GetCode(int first, int second) {
  // With mesh corners 0, 1, 2, an order that begins 1, 2 gets code 1. One that begins 2, 1 runs
  // backwards and gets the reversed bit with rotation 1.
  return second == (first + 1) % 3 ? first : OrientedTriangle::ReversedBit | second;
}

/// Which corner of the mesh's triangle stands at a place of the order with that code.
int GetMeshCorner(unsigned code, int place) {
  const int rotation = code & OrientedTriangle::RotationMask;
  // Reversed with rotation 1, places 0, 1, 2 give 5, 4, 3, and so corners 2, 1, 0. Adding 4 keeps
  // the value positive before the remainder is taken.
  return (code & OrientedTriangle::ReversedBit ? rotation + 4 - place : rotation + place) % 3;
}

}  // namespace

OrientedTriangle::OrientedTriangle(QORPolyOverlayFace* face_, int triangle_, unsigned code_)
    : face(face_), triangle(triangle_), code(code_) {
  int corners[3];
  // This rejects codes with higher bits set and rotations other than 0, 1 and 2.
  const bool isCode = code < 2 * ReversedBit && (code & RotationMask) < 3;
  if (!face || !isCode || FAILED(face->mesh->GetTriangle(triangle, corners))) return;
  for (int place = 0; place < 3; ++place) vertex[place] = corners[GetMeshCorner(code, place)];
}

OrientedTriangle::OrientedTriangle(QORPolyOverlayCell* cell, int first, int second, QORPolyOverlayFace* face_,
                                   int triangle_)
    : face(face_), triangle(triangle_) {
  int corners[3];
  if (!face || !cell || FAILED(face->mesh->GetTriangle(triangle, corners))) return;

  const auto beginWith = [&](int a, int b) {
    const int i = static_cast<int>(std::find(corners, corners + 3, a) - corners);
    const int j = static_cast<int>(std::find(corners, corners + 3, b) - corners);
    // An index of 3 means that the vertex is not a corner of this triangle.
    if (i == 3 || j == 3 || i == j) return;
    vertex[0] = a;
    vertex[1] = b;
    // The corner numbers add up to 3, so 2 and 0 leave corner 1.
    vertex[2] = corners[3 - i - j];
    code = GetCode(i, j);
  };
  if (cell == face)
    beginWith(first, second);
  else if (const QORPolyOverlayEdge* const edge = cell->AsEdge())
    ForEachEdgeLine(*edge, [&](QORPolyOverlayFace* user, const QORPolySurfaceVertexLine& line) {
      // The edge's own vertex numbers must be translated through its line in this face. If the
      // face has several lines of the edge, only one with both vertices in the triangle takes
      // effect.
      if (user == face) beginWith(line.GetSurfaceVertex(first), line.GetSurfaceVertex(second));
    });
}

OrientedTriangle::OrientedTriangle(QORPolyOverlayFace* face_, int triangle_, const int vertices[3],
                                   int corner)
    : OrientedTriangle(face_, vertices[corner], vertices[(corner + 1) % 3], face_, triangle_) {}

void OrientedTriangle::Permute(int i, int j, int k) {
  // The copy is needed because the places are overwritten one after another.
  const int before[3] = {vertex[0], vertex[1], vertex[2]};
  vertex[0] = before[i];
  vertex[1] = before[j];
  vertex[2] = before[k];
  // The new code is worked out from the old one. Only `i` and `j` enter it, so the three arguments
  // must be 0, 1 and 2 in some order.
  code = GetCode(GetMeshCorner(code, i), GetMeshCorner(code, j));
}

Triangle OrientedTriangle::GetKey() const { return Triangle(face ? face->id : 0u, triangle); }

QORPolyOverlayTriangle* OrientedTriangle::GetTriangle() const {
  return face ? face->GetTriangle(triangle) : nullptr;
}

QORPolyOverlayTriangle* OrientedTriangle::GetOrAddTriangle() const {
  return face ? face->GetOrAddTriangle(triangle) : nullptr;
}

QORMathPoint OrientedTriangle::GetPosition(int corner) const {
  QORMathPoint position;
  if (face) face->GetVertexPosition(vertex[corner], position);
  return position;
}

QORPolyOverlayExactPoint OrientedTriangle::GetExactPosition(int corner) const {
  // A face without exact points gives its rounded position in exact form.
  return face && face->exact ? face->exact->GetVertexPoint(vertex[corner])
                             : QORPolyOverlayExactPoint(GetPosition(corner));
}

}  // namespace PolyOverlay
