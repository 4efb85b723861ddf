#pragma once

#include "QORIPolyCurve.h"
#include "QORPolyCurveRows.h"

/// What all curves have in common: a walk over the rows of an edge that passes by those which this curve does
/// not fill.
template <class Interface>
class QORPolyCurveBase : public Interface {
 public:
  int GetNbVertices() const override {
    int count = 0;
    for (int row = GetFirstVertex(); row; row = GetNextVertex(row)) ++count;
    return count;
  }
  int GetFirstVertex() const override { return SkipForward(_rows->GetFirst()); }
  int GetLastVertex() const override { return SkipBack(_rows->GetLast()); }
  int GetNextVertex(int vertex) const override {
    return IsRow(vertex) ? SkipForward(_rows->GetNext(vertex)) : 0;
  }
  int GetPreviousVertex(int vertex) const override {
    return IsRow(vertex) ? SkipBack(_rows->GetPrevious(vertex)) : 0;
  }
  bool IsClosed() const override { return _rows->IsClosed(); }
  /// Whether the number is that of a vertex of this curve.
  bool IsVertex(int vertex) const { return IsRow(vertex) && IsFilled(vertex); }
  /// Whether a bar leads from `a` to `b`, in the direction of the curve.
  bool IsBar(int a, int b) const {
    const int next = GetNextVertex(a);
    return IsVertex(a) && (next ? next == b : IsClosed() && a != b && b == GetFirstVertex());
  }
  void SetClosed(bool closed) { _rows->SetClosed(closed); }

 protected:
  explicit QORPolyCurveBase(zul::SharedPtr<QORPolyCurveRows> rows) : _rows(std::move(rows)) {}
  QORPolyCurveBase() : _rows(zul::SharedPtr<QORPolyCurveRows>::Attach(new QORPolyCurveRows)) {}

  /// Whether the curve has a point in that row.
  virtual bool IsFilled(int row) const = 0;
  bool IsRow(int row) const { return row >= 1 && row <= _rows->GetHighest(); }

  zul::SharedPtr<QORPolyCurveRows> _rows;

 private:
  int SkipForward(int row) const {
    while (row && !IsFilled(row)) row = _rows->GetNext(row);
    return row;
  }
  int SkipBack(int row) const {
    while (row && !IsFilled(row)) row = _rows->GetPrevious(row);
    return row;
  }
};
