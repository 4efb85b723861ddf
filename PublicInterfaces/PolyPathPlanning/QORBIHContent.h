#pragma once

#include <array>
#include <memory>
#include <vector>

#include "QORMathBox.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORRawColl.h"

class QORIPolyMesh;

/// A box that holds obstacles, and the smaller boxes in it that do: the content of a scene has one for each
/// mesh, that of a mesh one for each triangle, that of a triangle small boxes that follow it. These are made
/// when somebody asks for them. One without sub-contents is occupied as a whole. Everything nearer to a
/// triangle than the tolerance is covered, and nothing that is farther away than 1 + sqrt(3) tolerances.
/// Boxes are six numbers: xmin, xmax, ymin, ymax, zmin, zmax. One thread at a time.
class QOR_EXPORT QORBIHContent {
 public:
  using Box = std::array<double, 6>;
  using Ptr = zul::SharedPtr<QORBIHContent>;

  /// Reads the faces of the bodies that are meshes. The list has two entries for each body: the `QORPolyBody`
  /// and its `QORMathTransformation`, or null for one that stays where it is. If there are no such faces, the
  /// box is empty: its lower limits are infinite.
  QORBIHContent(const QORRawCollPV& bodies, double tolerance);
  QORBIHContent(const QORBIHContent&) = delete;
  QORBIHContent& operator=(const QORBIHContent&) = delete;

  /// The count of holders starts at 1, and the last to release the content deletes it.
  unsigned AddRef() const { return ++_nbHolders; }
  unsigned Release() const { return _nbHolders > 1 ? --_nbHolders : Delete(); }

  /// Writes the box around all triangles, moved by the transformation unless that is null. Returns
  /// E_INVALIDARG without a mesh, and E_FAIL if a corner is not finite.
  static HRESULT GetBoxFromPolyMesh(const QORIPolyMesh* mesh, const QORMathTransformation* transformation,
                                    double* box);
  static Box ToBox(const double* box) { return {box[0], box[1], box[2], box[3], box[4], box[5]}; }
  static Box ToLimits(const QORMathBox& box);
  static QORMathBox ToMathBox(const double* box);

  const double* GetContentBox() const { return _box.data(); }
  /// Widens the box so that it contains this one; S_FALSE when it did already.
  HRESULT ExtandBox(const double* box);
  double GetTolerance() const { return _tolerance; }
  /// Moves all sides by the difference.
  void SetTolerance(double tolerance);

  /// Returns the number of sub-contents, which are made for the answer.
  unsigned Size();
  /// Returns a sub-content by its number, counted from 0, or null if there is none.
  QORBIHContent* operator[](unsigned index) { return index < Size() ? _contents[index].get() : nullptr; }
  /// Returns true if the box lies in one sub-content that is known to be occupied as a whole. This makes no
  /// sub-contents.
  bool IsKnownOccupied(const Box& box) const;

  /// What `ReduceEmptySpace` did.
  enum Reduction : signed char {
    Replaced = -1,    ///< no side can move; the rest is `GetSubContent`
    Irreducible = 0,  ///< no side can move, and there is nothing finer
    CutAbove = 1,
    CutBelow = 2
  };
  /// Moves the next side that has empty space behind it inwards, to `plane` on the axis `direction` (3:
  /// none). The `rest` is then this content, or null when nothing is left of it.
  virtual Reduction ReduceEmptySpace(int& direction, Ptr& rest, double& plane);
  /// Shares the sub-contents out, near the middle of the axis, to what lies below `leftPlane` and what lies
  /// above `rightPlane`; between the two is nothing, and a side with nothing is null. E_FAIL when that
  /// separates nothing or the box is thinner than the tolerance.
  virtual HRESULT SplitAlong(int direction, Ptr& left, double& leftPlane, Ptr& right, double& rightPlane);
  /// Returns the same space in finer boxes, or null if there is nothing finer. That is the only sub-content,
  /// cut to this box, or this content after `MergeSublists`.
  virtual Ptr GetSubContent();
  /// Replaces the sub-contents by theirs; false when none has any.
  virtual bool MergeSublists();
  /// Returns the part of this content that lies in the box.
  virtual Ptr Copy(const double* box);
  /// Makes the sub-contents, unless that was done.
  virtual void Expand();

 protected:
  QORBIHContent(const Box& box, double tolerance) : _box(box), _tolerance(tolerance) {}
  /// Makes the content of the triangles of a mesh that come near this box.
  QORBIHContent(zul::SharedPtr<const QORIPolyMesh> mesh, const QORMathTransformation& transformation,
                const Box& box, double tolerance);
  virtual ~QORBIHContent();

  /// Returns true if the insides of the two boxes overlap.
  static bool Overlap(const Box& a, const Box& b);
  /// Returns what two boxes have in common, and a single point if that is nothing.
  static Box Intersection(const Box& a, const Box& b);
  virtual void ExpandMesh();
  /// Marks a box with nothing in it. Without any sub-content it would count as occupied, so it gets a point
  /// at its lowest corner.
  void MarkHollow();

  Box _box;
  double _tolerance;
  std::vector<Ptr> _contents;
  bool _isExpanded = true;

 private:
  struct PlacedMesh;

  unsigned Delete() const;
  void ExpandTriangle(const std::array<QORMathPoint, 3>& corners);
  /// Returns how far the sub-contents let a side move inwards. Sides are numbered in the order of `Box`.
  double GetContentInnerLimits(int side) const;

  bool _isHollow = false;
  signed char _nextSide = 0;  ///< those before it have no empty space behind them
  mutable unsigned _nbHolders = 1;
  std::shared_ptr<const PlacedMesh> _mesh;  ///< null unless the sub-contents are its triangles
};
