/*
 * Reads a body into three sorted lists of coordinates, which == then compares exactly, without any
 * tolerance. Each triangle and edge is first brought into one fixed form, then the lists are
 * sorted from the inside out. Faces and edges keep their own lists, so a different division into
 * cells gives a different signature.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "QORPolyBody.h"
#include "Soup.h"

/// What a body consists of, without any number or order in it: two bodies with the same signature differ in
/// numbering at most.
struct Signature {
  using Point = std::array<double, 3>;
  std::vector<std::vector<std::array<Point, 3>>> faces;  ///< triangles from their lowest corner on
  std::vector<std::vector<Point>> edges;                 ///< in the lower of both directions
  std::vector<Point> vertices;
  bool operator==(const Signature&) const = default;
};

inline Signature SignatureOf(const QORPolyBody& body) {
  Signature signature;
  const auto read = [](const auto& holder, int number) {
    QORMathPoint p;
    holder.GetVertexPosition(number, p);
    return Signature::Point{p.x, p.y, p.z};
  };
  for (const QORPolyFace* const face : body.GetFaces()) {
    auto& triangles = signature.faces.emplace_back();
    const QORIPolyMesh& mesh = *face->GetMesh();
    for (int t = 1; t <= mesh.GetMaxTriangleIndex(); ++t) {
      int corners[3];
      // Indices up to the maximum need not all have a triangle; those without one are passed over.
      if (FAILED(mesh.GetTriangle(t, corners))) continue;
      std::array<Signature::Point, 3> points;
      for (int i = 0; i < 3; ++i) points[i] = read(mesh, corners[i]);
      // Rotating keeps the direction: with a the lowest, c, a, b becomes a, b, c, while the
      // mirrored c, b, a becomes a, c, b and stays different.
      std::rotate(points.begin(), std::min_element(points.begin(), points.end()), points.end());
      triangles.push_back(points);
    }
    std::sort(triangles.begin(), triangles.end());
  }
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    const QORIPolyCurve& curve = *edge->GetUses().front().curve;
    std::vector<Signature::Point> points;
    for (int vertex = curve.GetFirstVertex(); vertex; vertex = curve.GetNextVertex(vertex))
      points.push_back(read(curve, vertex));
    const std::vector<Signature::Point> back(points.rbegin(), points.rend());
    // Neither direction of an edge is preferred, so the lower of the two lists stands for both.
    signature.edges.push_back(std::min(points, back));
  }
  for (const QORPolyVertex* const vertex : body.GetVertices()) {
    QORMathPoint p;
    vertex->GetPointUses().front().point->GetPosition(p);
    signature.vertices.push_back({p.x, p.y, p.z});
  }
  // The triangles within each face must be in order by now, as faces are compared triangle by
  // triangle.
  std::sort(signature.faces.begin(), signature.faces.end());
  std::sort(signature.edges.begin(), signature.edges.end());
  std::sort(signature.vertices.begin(), signature.vertices.end());
  return signature;
}
