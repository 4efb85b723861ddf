/*
 * Writes a polyhedral body as lines of text, optionally moved by a transformation. The faces come
 * first with their vertices and triangles, followed by the body's vertices, edges and volumes,
 * which refer to earlier records by tag. Positions on a face are thus written once, and later
 * records name the face and its vertex number instead.
 */
#include "QORPolyStreamPolyBody.h"

#include <fstream>
#include <limits>
#include <locale>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolySurfaceVertex.h"

namespace {

// Tag 0 stands for a missing cell: an edge with tag 7 and no end vertices starts as "edge 7 0 0".
unsigned TagOf(const QORPolyCell* cell) { return cell ? cell->GetTag() : 0; }

class Writer {
 public:
  /// It has settings of its own, so those of the caller's stream stay as they are.
  Writer(std::ostream& out, const QORMathTransformation* transformation)
      : _out(nullptr), _transformation(transformation) {
    // The locale is set while no buffer is attached, because imbue would hand it on to the
    // caller's buffer as well.
    _out.imbue(std::locale::classic());
    // With this many digits a double can be read back exactly.
    _out.precision(std::numeric_limits<double>::max_digits10);
    // A stream without a buffer starts out bad; attaching one also clears that state.
    _out.rdbuf(out.rdbuf());
  }

  bool Write(const QORPolyBody& body) {
    _out << "poly 1\n";
    for (const QORPolyFace* const face : body.GetFaces()) Write(*face);
    for (const QORPolyVertex* const vertex : body.GetVertices()) Write(*vertex);
    for (const QORPolyEdge* const edge : body.GetEdges()) Write(*edge);
    for (const QORPolyVolume* const volume : body.GetVolumes()) Write(*volume);
    // Error bits stay set once a write has failed, so one test at the end covers the whole body.
    return _out.flush().good();
  }

 private:
  void Write(QORMathPoint point, char separator) {
    if (_transformation) point = *_transformation * point;
    _out << point.x << separator << point.y << separator << point.z;
  }

  void Write(const QORPolyFace& face) {
    _out << "face " << face.GetTag() << '\n';
    const QORIPolyMesh* const mesh = face.GetMesh();
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
      QORMathPoint position;
      mesh->GetVertexPosition(vertex, position);
      _out << "  v " << vertex << ' ';
      Write(position, ' ');
      _out << '\n';
    }
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      int a, b, c;
      mesh->GetTriangle(triangle, a, b, c);
      // A reflection reverses the sense in which the corners run, and swapping two restores it: 4
      // 5 6 is written as 4 6 5.
      if (_transformation && _transformation->IsReflection()) std::swap(b, c);  // so that a solid stays one
      _out << "  t " << triangle << ' ' << a << ' ' << b << ' ' << c << '\n';
    }
  }

  void Write(const QORPolyVertex& vertex) {
    _out << "vertex " << vertex.GetTag() << '\n';
    for (const QORPolyVertex::PointUse& use : vertex.GetPointUses()) {
      QORMathPoint position;
      if (use.face) {
        _out << "  on " << use.face->GetTag() << ' '
             << QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex();
      } else {
        // A point off any face has no vertex number to refer to, so its coordinates are written,
        // transformed like those of the faces.
        use.point->GetPosition(position);
        _out << "  at ";
        Write(position, ' ');
      }
      _out << '\n';
    }
  }

  void Write(const QORPolyEdge& edge) {
    _out << "edge " << edge.GetTag() << ' ' << TagOf(edge.GetStartVertex()) << ' '
         << TagOf(edge.GetEndVertex()) << '\n';
    for (const QORPolyEdge::Use& use : edge.GetUses()) {
      // The line stays null for a use without a face or with another sort of curve, and positions
      // are written in place of surface vertex numbers.
      const auto* const line = use.face ? QORIPolySurfaceVertexLine::Cast(use.curve.get()) : nullptr;
      _out << (line ? "  line " : "  curve ") << TagOf(use.face)
           << (use.curve->IsClosed() ? " closed" : " open");
      for (const int vertex : QORPolyCurveVertexIterator(*use.curve)) {
        _out << ' ' << vertex << ':';
        // Commas hold a position together, as spaces separate the vertices: "3:12" on a line,
        // "3:0.5,1,2" on a curve. If the position can't be had, nothing follows the colon.
        QORMathPoint position;
        if (line)
          _out << line->GetSurfaceVertex(vertex);
        else if (SUCCEEDED(use.curve->GetVertexPosition(vertex, position)))
          Write(position, ',');
      }
      _out << '\n';
    }
  }

  void Write(const QORPolyVolume& volume) {
    _out << "volume " << volume.GetTag() << '\n';
    for (const QORPolyVolume::FaceUse& use : volume.GetFaceUses())
      _out << "  has " << use.face->GetTag() << ' ' << use.orientation << ' ' << use.qualifier << '\n';
  }

  std::ostream _out;
  const QORMathTransformation* _transformation;
};

}  // namespace

HRESULT QORPolyStreamPolyBody(std::ostream& out, const QORPolyBody& body,
                              const QORMathTransformation* transformation) {
  // The writer takes over the buffer but not the state, so a stream that has already failed is
  // turned away here. Errors during writing show in the result, not in the caller's stream.
  return out.good() && Writer(out, transformation).Write(body) ? S_OK : E_FAIL;
}

HRESULT QORPolyStreamPolyBody(const std::string& fileName, const QORPolyBody& body,
                              const QORMathTransformation* transformation) {
  // If the file can't be opened, the stream is in a failed state and the call below returns
  // E_FAIL.
  std::ofstream file(fileName);
  return QORPolyStreamPolyBody(file, body, transformation);
}
