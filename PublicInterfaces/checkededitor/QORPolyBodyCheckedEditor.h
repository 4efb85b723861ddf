#pragma once

#include <compare>
#include <cstdint>
#include <memory>

#include "QORMathPoint.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

class QORIPolyMesh;
class QORPolyBody;
class QORPolyBodyUnaryObserver;
class QORPolyCell;
class QORPolyFace;
class QORTolerance;

/// Edits a copy of a mesh or a body triangle by triangle, and refuses what would make it cross itself.
///
/// Two triangles **clash** when what they have in common is not spanned by corners of both. The test is exact
/// and goes by positions: triangles may share a corner or a bar, or even all three corners, whether or not
/// these are the same points. A refused edit answers E_FAIL and leaves the same triangles and positions. So
/// does a handle that names nothing.
///
/// The first edit or spatial question builds a tree over the triangles; after that each takes microseconds.
/// One thread uses an editor at a time.
class QOR_EXPORT QORPolyBodyCheckedEditor {
 public:
  /// Names a point (dimension 0) or a triangle (dimension 2); 0 is none. On a mesh it is the number there. On
  /// a body a point has one handle, however many faces share it; closing a hole between faces gives the
  /// points on its rim new ones.
  template <int Dimension>
  class Handle {
   public:
    constexpr Handle(std::uint64_t value = 0) : _value(value) {}
    constexpr std::uint64_t GetValue() const { return _value; }
    constexpr explicit operator bool() const { return _value != 0; }
    constexpr auto operator<=>(const Handle&) const = default;

   private:
    std::uint64_t _value;
  };

  /// The line between two points. It is **normalised** when the smaller handle comes first.
  struct Bar {
    constexpr Bar() = default;
    constexpr Bar(Handle<0> from, Handle<0> to) : first(from), second(to) {}
    constexpr auto operator<=>(const Bar&) const = default;

    Handle<0> first, second;
  };

  struct PositionOnTriangle {
    double weights[3] = {};  ///< of the triangle's points, in the order of `GetTrianglePoints`
    QORMathPoint position;
    Handle<2> triangle;
  };

  /// Walks over the answer to a question:
  ///
  ///     for (triangles->Begin(); !triangles->End(); ++*triangles) use(triangles->Get());
  template <class Element>
  class Iterator : public QORPolyRefCounted {
   public:
    virtual void Begin() = 0;
    virtual bool End() const = 0;
    virtual Iterator& operator++() = 0;
    virtual void Next() { ++*this; }
    /// Past the end this is the zero value.
    virtual Element Get() const = 0;
  };
  template <class Element>
  using IteratorPtr = zul::SharedPtr<Iterator<Element>>;

  /// Hears of every edit once it is kept: first of the triangles that went, then of those that came, then of
  /// the flip or merge itself. It must not edit while it is told.
  class QOR_EXPORT Observer : public QORPolyRefCounted {
   public:
    virtual void ReactToSetPointPosition(Handle<0> /*point*/, const QORMathPoint& /*from*/,
                                         const QORMathPoint& /*to*/) {}
    virtual void ReactToRemoveTriangle(Handle<2> /*triangle*/, const Handle<0>* /*points*/) {}
    virtual void ReactToAddTriangle(const Handle<0>* /*points*/, const Handle<2>& /*triangle*/) {}
    virtual void ReactToFlipBar(Bar /*flipped*/) {}
    virtual void ReactToMergePoints(Handle<0> /*gone*/, Handle<0> /*kept*/) {}
    /// A refused flip or merge has put a triangle back under a new handle.
    virtual void ReactToRenameTriangle(Handle<2> /*former*/, Handle<2> /*triangle*/) {}
  };

  /// The mode is `QORPolyExactArithmetic::Floating`.
  QORPolyBodyCheckedEditor(const QORIPolyMesh& mesh, const QORTolerance& tolerance,
                           QORPolyExactArithmetic::Mode mode);
  /// The observer, which may be null, hears from which cell each cell of the copy comes. Unless the body has
  /// several volumes, the copy lacks the edges and vertices that lie on one face only and join nothing.
  QORPolyBodyCheckedEditor(QORPolyBody& body, const QORTolerance& tolerance,
                           QORPolyBodyUnaryObserver* observer, QORPolyExactArithmetic::Mode mode);
  virtual ~QORPolyBodyCheckedEditor();
  QORPolyBodyCheckedEditor(const QORPolyBodyCheckedEditor&) = delete;
  QORPolyBodyCheckedEditor& operator=(const QORPolyBodyCheckedEditor&) = delete;

  // ---- edits ----

  /// Adds a triangle that clashes with none, to the first face that has all three points.
  HRESULT AddTriangle(const Handle<0> points[3], Handle<2>& triangle);
  /// The same whatever it clashes with.
  HRESULT ForceAddTriangle(const Handle<0> points[3], Handle<2>& triangle);
  /// Refused when one of its points lies on an edge or a vertex of the body.
  HRESULT RemoveTriangle(Handle<2> triangle);
  /// Replaces the two triangles on a bar by those on the other diagonal. Refused unless they lie in one face
  /// and turn the same way, and when the other diagonal is a bar already, the new triangles fold onto each
  /// other, or the number of clashes would grow.
  HRESULT FlipBar(const Bar& bar);
  /// Gives the triangles of one point to another, and deletes the first. Triangles that have both points go.
  /// So do two that come to lie on the same points, with those points that have no others. Refused when
  /// the number of clashes would grow, a bar would get more than two triangles, or a bar of an edge would
  /// lose one. A point on an edge only merges along it, and a vertex of the body never goes.
  HRESULT MergePoints(Handle<0> gone, Handle<0> kept);
  /// Moves a point in all its faces, if none of its triangles clashes afterwards.
  HRESULT SetPointPosition(Handle<0> point, const QORMathPoint& position);
  /// In each face, merges points at exactly the same position into the first of them, and keeps only the
  /// first of the triangles on the same three points. Clashes do not matter.
  HRESULT RemoveDuplicateMicroTopology();
  /// Whether the tree holds every triangle once, at its present position: S_OK or E_FAIL.
  HRESULT CheckValidity();

  // ---- questions ----

  HRESULT GetPointPosition(Handle<0> point, QORMathPoint& position) const;
  HRESULT GetTrianglePoints(Handle<2> triangle, Handle<0> points[3]) const;
  HRESULT GetTrianglePositions(Handle<2> triangle, QORMathPoint positions[3]) const;
  /// The triangles around a point or on a bar, in ascending order.
  HRESULT GetTriangleNeighbors(Handle<0> point, IteratorPtr<Handle<2>>& triangles) const;
  HRESULT GetTriangleNeighbors(const Bar& bar, IteratorPtr<Handle<2>>& triangles) const;
  void GetPointIterator(IteratorPtr<Handle<0>>& points) const;
  void GetTriangleIterator(IteratorPtr<Handle<2>>& triangles) const;
  /// All bars, or those with exactly one triangle; each once, normalised and in ascending order.
  void GetBarIterator(IteratorPtr<Bar>& bars) const;
  void GetOpenBarIterator(IteratorPtr<Bar>& bars) const;

  /// The place on the triangles that is nearest to a point, or to a triangle. Without triangles the distance
  /// is the largest double.
  HRESULT GetAClosestPoint(const QORMathPoint& point, PositionOnTriangle& closest, double& distance);
  HRESULT GetAClosestPoint(const QORMathPoint triangle[3], PositionOnTriangle& closest, double& distance);
  /// The triangles that reach into the ball or touch it, in ascending order.
  void GetTrianglesInSphere(const QORMathPoint& center, double radius, IteratorPtr<Handle<2>>& triangles);
  /// The hits of a ray, the nearest first, as `QORPolyBodyRayCastingOper` counts them.
  HRESULT Pick(const QORMathPoint& origin, const QORMathVector& direction,
               IteratorPtr<PositionOnTriangle>& hits);

  // ---- the edited body ----

  /// The cell that carries a point, and the point's number in the face's mesh or on the edge's curve (0 for a
  /// vertex).
  HRESULT GetCellAndIndex(Handle<0> point, QORPolyCell*& cell, int& index) const;
  /// Always S_OK; the face is null when there is no such triangle.
  HRESULT GetFaceAndIndex(Handle<2> triangle, QORPolyFace*& face, int& index) const;
  /// The way back, for cells of `GetBody`; 0 for other cells.
  Handle<0> GetPoint(QORPolyCell& cell, int index);
  Handle<2> GetTriangle(QORPolyFace& face, int index);
  /// The copy with all edits so far; around a mesh it has one face. It belongs to the editor. Null when the
  /// input could not be copied, and then there are no points and triangles.
  const QORPolyBody* GetBody() const;

  // ---- observers ----

  /// The editor holds a reference. An observer that is registered twice is told twice.
  HRESULT RegisterObserver(Observer& observer);
  HRESULT UnRegisterObserver(Observer& observer);
  /// Whether the open bars are kept up to date by the edits, as at first, or found anew. Answers are the
  /// same.
  virtual void SetCachingStatus(bool on);

  class Impl;

 private:
  friend class QORPolyBodyFillHoles;
  friend class QORPolyBodyRemoveIntersectingSlivers;

  std::unique_ptr<Impl> _impl;
};
