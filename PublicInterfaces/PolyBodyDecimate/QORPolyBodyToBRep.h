#pragma once

#include "QORExport.h"
#include "QORMathTransformation.h"
#include "QORRawColl.h"
#include "QORResult.h"
#include "QORUnicodeString.h"

class QORIPolyMesh;
class QORPolyBody;

using QORListValQORMathTransformation = QORRawColl<QORMathTransformation>;

/// Prepares bodies for their conversion into boundary representations: cracks are closed, triangles without
/// area go, every border gets an edge, and vertices at one position become one.
class QOR_EXPORT QORPolyBodyToBRep {
 public:
  /// All lists belong together by position; those beside the bodies may be shorter. The bodies are not
  /// changed.
  ///
  /// Each body gives one result, of which the caller gets one reference; null for a null body or after a
  /// failure, whose code is returned. Cracks close up to twice the body's sag, or the resolution of its scale
  /// level where the sag is -1, but never up to the height of its thinnest triangle. The levels are those of
  /// `GetIsolatedScaledQORTolerance`; 0 is the default one.
  ///
  /// With `convertWires`, a wire that runs along the border of a face, also of another body with the same
  /// transformation, becomes an edge of that face. With `deleteWires` it then goes; a body that is left empty
  /// is dropped from the results and from `transformations`.
  HRESULT Run(const QORRawCollPV& bodies, QORListValQORMathTransformation& transformations,
              QORRawCollPV& results, const QORRawCollint& scaleLevels, const QORRawCollfloat& sags,
              unsigned char convertWires, unsigned char deleteWires,
              unsigned char removeIntersectingTriangles);

  /// The step on wires by itself, in place. It releases the bodies that it drops from the three lists.
  HRESULT RunWireConversionIntoEdges(QORRawCollPV& bodies, QORListValQORMathTransformation& transformations,
                                     QORRawColldouble& tolerances, unsigned char deleteWires);

 protected:
  // Measures give -1 for a body without triangles. Edits need editable meshes.
  static double GetMinTriangleHeightInBody(const QORPolyBody& body);
  static double GetMinLengthBarInBody(const QORPolyBody& body);
  static bool AreSeveralVerticesCoincident(const QORPolyBody& body);
  /// Returns true, with one reference of a copy in which they are merged, if some vertices coincide.
  static bool MergeCoincidentVertices(const QORPolyBody& body, QORPolyBody*& result);
  static HRESULT RemoveDegenerateTrianglesFromPolyBody(QORPolyBody& body);
  /// Of the triangles of a face that stand on the same vertices, in either sense, the first stays.
  static HRESULT RemoveDuplicatedTrianglesFromPolyBody(QORPolyBody& body);
  /// Gives the triangles of the vertices inside a face that lie at one position to the first of them.
  static HRESULT MergeSuperimposedMicroVerticesFromPolyBody(QORPolyBody& body);
  /// Cuts each edge that has one face at the vertices of the body that lie inside it.
  static void SplitEdgesOnInternalPolyVertices(QORPolyBody& body);
  /// Writes the triangle and so many rings around it as a ".poly" file.
  static void StreamTriangleVicinity(const QORUnicodeString& fileName, QORIPolyMesh& mesh,
                                     const int& triangle, const int& nbRings);
};
