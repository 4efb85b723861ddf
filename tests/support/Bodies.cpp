/*
 * Turns soups of triangles into meshes and bodies, and meshes and bodies back into soups. The
 * longer MakeBody gives each face its own mesh, finds the bars where faces meet or end, puts
 * vertices where chains of such bars must stop, and joins the bars between them into edges shared
 * by the faces. Soups count points and faces from 0, the library counts from 1, so indices shift
 * by one between them.
 */
#include "Bodies.h"

#include <algorithm>
#include <map>
#include <set>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace test {

zul::SharedPtr<QORPolyMeshImpl> MakeMesh(const Soup& soup, bool normals) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(1, normals));
  int number;
  for (const QORMathPoint& point : soup.points) mesh->AddVertex(point, number);
  for (const auto& [a, b, c] : soup.triangles) mesh->AddTriangle(a + 1, b + 1, c + 1, number);
  return mesh;
}

// Puts the whole soup into one face and adds no vertices or edges to the body.
zul::SharedPtr<QORPolyBody> MakeBody(const Soup& soup) {
  const auto body = QORPolyBody::NewNative();
  const auto mesh = MakeMesh(soup);
  mesh->Freeze();
  body->MakeFace(mesh.get());
  return body;
}

// `faces` names the face of each triangle, counted from 0. It needs an entry for each triangle and
// must not be empty, because the largest entry gives the number of faces.
zul::SharedPtr<QORPolyBody> MakeBody(const Soup& soup, const std::vector<int>& faces, bool volume) {
  const auto body = QORPolyBody::NewNative(volume);
  const int nbFaces = *std::max_element(faces.begin(), faces.end()) + 1;

  // The meshes, with the vertex of each point in each face.
  std::vector<std::map<int, int>> vertexOf(nbFaces);
  std::map<int, std::set<int>> facesOfPoint;
  std::vector<zul::SharedPtr<QORPolyMeshImpl>> meshes;
  for (int face = 0; face < nbFaces; ++face)
    meshes.push_back(zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New()));
  std::map<std::pair<int, int>, std::vector<int>> facesOfBar;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const int face = faces[t];
    int corners[3], number;
    for (int i = 0; i < 3; ++i) {
      const int point = soup.triangles[t][i], next = soup.triangles[t][(i + 1) % 3];
      // The ordered pair makes both directions of a side the same bar. A face is listed once per
      // triangle, so a bar inside face 0 gets {0, 0}.
      facesOfBar[std::minmax(point, next)].push_back(face);
      // A new entry is 0, which is no valid vertex number and so means that the point is not yet
      // in this mesh. AddVertex writes the number through the reference.
      int& vertex = vertexOf[face][point];
      if (!vertex) meshes[face]->AddVertex(soup.points[point], vertex);
      facesOfPoint[point].insert(face);
      corners[i] = vertex;
    }
    meshes[face]->AddTriangle(corners[0], corners[1], corners[2], number);
  }
  QORPolyVolume* const inside = body->MakeVolume();
  for (const auto& mesh : meshes) {
    // Faces are made in the order of the meshes, so mesh f becomes face f + 1 of the body; the
    // GetFace calls below rely on this.
    QORPolyFace* const face = body->MakeFace(mesh.get());
    if (inside) body->VolumeAddFace(inside, face, 1);
  }

  // Bars where faces meet or end, and the points where their chains have to stop.
  std::map<int, std::vector<int>> beside;  // point -> far ends of its edge bars
  for (auto& [bar, around] : facesOfBar) {
    // Sorting lets the lists of two bars be compared. {0, 0} lies inside a face and is skipped,
    // while a border {0}, a seam {0, 1} and a bar with three triangles {0, 0, 0} become parts of
    // edges.
    std::sort(around.begin(), around.end());
    if (around.size() == 2 && around[0] == around[1]) continue;
    beside[bar.first].push_back(bar.second);
    beside[bar.second].push_back(bar.first);
  }
  const auto facesOf = [&](int a, int b) -> const std::vector<int>& { return facesOfBar[std::minmax(a, b)]; };
  std::map<int, QORPolyVertex*> vertices;
  const auto addVertex = [&](int point) {
    // One body vertex is tied to the separate mesh vertex that each face has for this point.
    QORPolyVertex* const vertex = vertices[point] = body->MakeVertex();
    for (const int face : facesOfPoint[point]) {
      const auto place = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
          QORPolySurfaceVertex::New(meshes[face].get(), vertexOf[face][point]));
      body->FaceAddVertex(body->GetFace(face + 1), vertex, place.get());
    }
  };
  // No vertex is needed inside one face, nor where one edge runs through that has all faces of the point.
  for (const auto& [point, around] : facesOfPoint) {
    const auto ends = beside.find(point);
    // A point halfway along a cube's edge has two bars, both with {0, 1}, and no other face, so
    // the edge runs through. At a corner three bars meet, so it gets a vertex.
    bool isPlain = ends == beside.end() && around.size() == 1;
    if (ends != beside.end() && ends->second.size() == 2) {
      const std::vector<int>& along = facesOf(point, ends->second[0]);
      isPlain = along == facesOf(point, ends->second[1]) && std::set(along.begin(), along.end()) == around;
    }
    if (!isPlain) addVertex(point);
  }

  std::set<std::pair<int, int>> walked;
  const auto makeEdge = [&](int start, int next) {
    // An edge between two corners is reached from both ends; the second visit finds its bar walked
    // and leaves.
    if (!walked.insert(std::minmax(start, next)).second) return;
    std::vector<int> chain{start, next};
    while (!vertices.count(chain.back())) {
      const std::vector<int>& ends = beside[chain.back()];
      // A point without a vertex has exactly two edge bars, so the way on is the one not come
      // from: a chain 4, 7 with the ends {4, 9} at 7 goes on to 9.
      chain.push_back(ends[0] == chain[chain.size() - 2] ? ends[1] : ends[0]);
      walked.insert(std::minmax(chain[chain.size() - 2], chain.back()));
    }
    QORPolyEdge* edge = nullptr;
    // The first face creates the edge, and the others join it with the same chain in their own
    // vertex numbers. A face listed twice is added twice.
    for (const int face : facesOf(start, next)) {
      const auto line =
          zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(meshes[face].get()));
      for (const int point : chain) line->AppendSurfaceVertex(vertexOf[face][point]);
      if (edge)
        body->FaceAddEdge(body->GetFace(face + 1), edge, line.get());
      else
        edge = body->MakeFaceEdge(body->GetFace(face + 1), vertices[chain.front()], vertices[chain.back()],
                                  line.get());
    }
  };
  const std::map<int, QORPolyVertex*> corners = vertices;
  for (const auto& [point, ends] : beside)
    if (corners.count(point))
      for (const int next : ends) makeEdge(point, next);
  for (const auto& [point, ends] : beside)  // rings without a corner start at their lowest point
    if (!walked.count(std::minmax(point, ends[0]))) {
      // The new vertex gives the walk a place to stop. A ring through 3, 5 and 8 becomes the chain
      // 3, 5, 8, 3, with one vertex at both ends.
      addVertex(point);
      makeEdge(point, ends[0]);
    }
  return body;
}

// Gives 2 * axis for a side facing the negative direction and 1 more for the positive one, so -x
// is 0 and +z is 5. This fits the `faces` of MakeBody only if each triangle has an area and lies
// parallel to two axes; otherwise it would add no entry or several.
std::vector<int> SidesOfBox(const Soup& box) {
  std::vector<int> sides;
  for (std::size_t t = 0; t < box.triangles.size(); ++t) {
    const QORMathVector normal =
        (box.Corner(t, 1) - box.Corner(t, 0)) ^ (box.Corner(t, 2) - box.Corner(t, 0));
    for (int axis = 0; axis < 3; ++axis)
      if (normal[axis] != 0) sides.push_back(2 * axis + (normal[axis] > 0));
  }
  return sides;
}

Soup ToSoup(const QORIPolyMesh& mesh) {
  Soup soup;
  std::map<int, int> pointOf;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    std::array<int, 3> corners;
    mesh.GetTriangle(triangle, corners.data());
    for (int& corner : corners) {
      // Numbers the vertices by first use, so 7, 3, 9 become 0, 1, 2, and unused ones are left
      // out. The size is read before the point is appended and is thus its position.
      const auto [entry, added] = pointOf.emplace(corner, static_cast<int>(soup.points.size()));
      if (added) mesh.GetVertexPosition(corner, soup.points.emplace_back());
      corner = entry->second;
    }
    soup.triangles.push_back(corners);
  }
  return soup;
}

// Each face starts its own count of points at 0 before Together makes one soup of them.
Soup ToSoup(const QORPolyBody& body) {
  std::vector<Soup> faces;
  for (const QORPolyFace* const face : body.GetFaces()) faces.push_back(ToSoup(*face->GetMesh()));
  return Together(faces);
}

}  // namespace test
