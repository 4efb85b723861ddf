#pragma once

#include <vector>

#include "Bodies.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace test {

/// A solid prism over a regular polygon around the z axis, from z = 0 up, as a modeller makes a cylinder: the
/// mantle is one face, whose mesh has the vertices of its seam twice. Three faces, two rims and the seam, and
/// two vertices.
inline zul::SharedPtr<QORPolyBody> MakeSeamedCylinder(int nbSides, int nbBands, double radius,
                                                      double height) {
  const std::vector<QORMathPoint2D> outline = RegularPolygon(nbSides, radius);
  Soup mantle, caps[2];
  for (int band = 0; band <= nbBands; ++band)
    for (int i = 0; i <= nbSides; ++i) {
      const QORMathPoint point(outline[i % nbSides].x, outline[i % nbSides].y, height * band / nbBands);
      const int here = static_cast<int>(mantle.points.size()), below = here - nbSides - 1;
      mantle.points.push_back(point);
      if (band > 0 && i > 0)
        mantle.triangles.insert(mantle.triangles.end(),
                                {{below - 1, below, here}, {below - 1, here, here - 1}});
      if (i < nbSides && band % nbBands == 0) caps[band > 0].points.push_back(point);
    }
  for (int i = 2; i < nbSides; ++i) {
    caps[0].triangles.push_back({0, i, i - 1});
    caps[1].triangles.push_back({0, i - 1, i});
  }

  const auto body = QORPolyBody::NewNative(true);
  QORPolyVolume* const volume = body->MakeVolume();
  const auto addFace = [&](const Soup& soup) {
    QORPolyFace* const face = body->MakeFace(MakeMesh(soup).get());
    body->VolumeAddFace(volume, face, 1);
    return face;
  };
  const auto point = [](QORPolyFace* face, int vertex) {
    return zul::SharedPtr<QORPolySurfaceVertex>::Attach(
        QORPolySurfaceVertex::New(face->GetSurface(), vertex));
  };
  // Along the vertices first, first + step and so on, counted round after `period`.
  const auto line = [](QORPolyFace* face, int first, int step, int nbBars, int period = 1 << 30) {
    const auto made =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetSurface()));
    for (int i = 0; i <= nbBars; ++i) made->AppendSurfaceVertex(first + i * step % period);
    return made;
  };
  QORPolyFace* const side = addFace(mantle);
  QORPolyVertex* ends[2];
  for (int top = 0; top < 2; ++top) {
    QORPolyFace* const cap = addFace(caps[top]);
    const int first = 1 + top * nbBands * (nbSides + 1);
    ends[top] = body->MakeFaceVertex(cap, point(cap, 1).get());
    for (const int image : {first, first + nbSides})
      body->FaceAddVertex(side, ends[top], point(side, image).get());
    QORPolyEdge* const rim =
        body->MakeFaceEdge(side, ends[top], ends[top], line(side, first, 1, nbSides).get());
    body->FaceAddEdge(cap, rim, line(cap, 1, 1, nbSides, nbSides).get());
  }
  QORPolyEdge* const seam =
      body->MakeFaceEdge(side, ends[0], ends[1], line(side, 1, nbSides + 1, nbBands).get());
  body->FaceAddEdge(side, seam, line(side, nbSides + 1, nbSides + 1, nbBands).get());
  return body;
}

}  // namespace test
