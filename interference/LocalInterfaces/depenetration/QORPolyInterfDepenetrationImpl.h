#pragma once

#include "PolyMap.h"
#include "QORPolyInterfDepenetration.h"

/// The record of one region while it is filled. Side 0 is the first body and side 1 the second.
class QORPolyInterfDepenetrationImpl final : public QORPolyInterfDepenetration {
 public:
  /// A vertex that is there already keeps the longer vector and the support of lower dimension.
  void AddVertex(int side, unsigned id, QORPolyVertex* vertex, QORPolyCell* support,
                 const QORMathVector& vector);
  bool HasVertex(int side, QORPolyVertex* vertex) const { return _entries[side].Contains(vertex); }
  /// All vectors of that side that are shorter become this one.
  void RaiseVectors(int side, const QORMathVector& vector);
  /// Whether no vertex of that side has to move.
  bool LacksVectors(int side) const;

  int GetNbVertices() const override { return GetNbVerticesOfFirstObject() + GetNbVerticesOfSecondObject(); }
  int GetNbVerticesOfFirstObject() const override { return static_cast<int>(_entries[0].Size()); }
  int GetNbVerticesOfSecondObject() const override { return static_cast<int>(_entries[1].Size()); }
  void Begin() override { _current = 0; }
  bool End() const override { return _current >= _entries[0].Size() + _entries[1].Size(); }
  QORPolyInterfDepenetration& Next() override {
    if (!End()) ++_current;
    return *this;
  }
  unsigned GetObjectId() const override { return GetCurrent().id; }
  QORPolyVertex* GetVertex() const override { return GetCurrent().vertex; }
  QORPolyCell* GetSupportCell() const override { return GetCurrent().support; }
  QORMathVector GetDepenetrationVector() const override { return GetCurrent().vector; }

  std::int64_t GetReservedValue1() const override { return 0; }
  std::int64_t GetReservedValue2() const override { return 0; }
  QORMathVector GetReservedVector1() const override { return {}; }
  QORMathVector GetReservedVector2() const override { return {}; }
  bool IsReservedFlagSet() const override { return false; }

 private:
  struct Entry {
    unsigned id = 0xFFFFFFFF;
    QORPolyVertex* vertex = nullptr;
    QORPolyCell* support = nullptr;
    QORMathVector vector;
  };

  Entry GetCurrent() const {
    if (End()) return {};
    const unsigned nbFirst = _entries[0].Size();
    return _current < nbFirst ? _entries[0].GetValue(_current) : _entries[1].GetValue(_current - nbFirst);
  }

  Poly::Map<QORPolyVertex*, Entry> _entries[2];
  unsigned _current = 0;  ///< counted through both sides
};
