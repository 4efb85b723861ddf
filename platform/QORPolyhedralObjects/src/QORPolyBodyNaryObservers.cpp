/*
 * Passes the events of an operation on bodies to a list of observers, so that the sender can treat
 * them as one. Most events go through Tell, which takes the member function to call and its
 * arguments; curve points, surface points and triangles go through TellGeometry instead. Two calls
 * bring an answer back: whether geometry is wanted, and which operand has a tag.
 */
#include "QORPolyBodyNaryObservers.h"

#include <algorithm>

using One = QORPolyBodyNaryObserver;
using Several = QORPolyBodyNaryObservers;

void Several::Add(One* observer) {
  // A null pointer is dropped here, so the loops below can use the entries without a test. An
  // observer added twice is entered twice.
  if (observer) _observers.push_back(observer);
}

bool Several::RequestGeometryEvents() const {
  // One observer that wants geometry is enough; an empty list gives false.
  return std::ranges::any_of(_observers,
                             [](const One* observer) { return observer->RequestGeometryEvents(); });
}

int Several::GetIndexOfOperandFromTag(int tag) const {
  // The first observer, in order of adding, that knows the tag decides. Index 0 is a valid answer,
  // so only negative ones pass the question on.
  for (const One* const observer : _observers)
    if (const int index = observer->GetIndexOfOperandFromTag(tag); index >= 0) return index;
  return -1;
}

void Several::Begins(Operands operands) { Tell(&One::Begins, operands); }
void Several::Result(QORPolyBody* body, const QORMathTransformation* transformation) {
  Tell(&One::Result, body, transformation);
}
void Several::Ends(HRESULT code) { Tell(&One::Ends, code); }

/// Comes in any case, without points for those who do not want them.
void Several::BeginVertex(Points points) {
  // EndVertex goes out whatever the observer wants, so leaving out the whole event here would
  // break the pairing of begin and end.
  for (One* const observer : _observers)
    observer->BeginVertex(observer->RequestGeometryEvents() ? points : Points());
}
void Several::EndVertex(QORPolyVertex* result, Origins origins) { Tell(&One::EndVertex, result, origins); }

void Several::BeginEdge() { Tell(&One::BeginEdge); }
void Several::AppendCurveVertex(int vertex, Points points) {
  TellGeometry(&One::AppendCurveVertex, vertex, points);
}
void Several::EndEdge(QORPolyEdge* result, Origins origins) { Tell(&One::EndEdge, result, origins); }

void Several::BeginFace() { Tell(&One::BeginFace); }
void Several::AddSurfaceVertex(int vertex, Points points) {
  TellGeometry(&One::AddSurfaceVertex, vertex, points);
}
void Several::AddTriangle(int triangle, QORPolyFace* origin, int originTriangle) {
  TellGeometry(&One::AddTriangle, triangle, origin, originTriangle);
}
void Several::EndFace(QORPolyFace* result, Origins origins) { Tell(&One::EndFace, result, origins); }

void Several::BeginVolume() { Tell(&One::BeginVolume); }
void Several::EndVolume(QORPolyVolume* result, Origins origins) { Tell(&One::EndVolume, result, origins); }

void Several::UneditedSurface(QORPolyFace* result, QORPolyFace* origin, QORPolyBody* operand, int tag,
                              int orientation, const QORMapOfIntToInt& vertices) {
  Tell(&One::UneditedSurface, result, origin, operand, tag, orientation, vertices);
}
void Several::UneditedCurves(QORPolyEdge* result, QORPolyEdge* origin, QORPolyBody* operand, int tag,
                             int orientation) {
  Tell(&One::UneditedCurves, result, origin, operand, tag, orientation);
}
void Several::UneditedPoints(QORPolyVertex* result, QORPolyVertex* origin, QORPolyBody* operand, int tag) {
  Tell(&One::UneditedPoints, result, origin, operand, tag);
}
