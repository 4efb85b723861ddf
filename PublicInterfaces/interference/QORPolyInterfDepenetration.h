#pragma once

#include <cstdint>

#include "QORMathVector.h"

class QORPolyCell;
class QORPolyVertex;

/// One connected region in which two bodies overlap: the vertices of either body there, each with the vector
/// that carries it out of the other body. It is its own walk; those of the first body come first.
class QOR_EXPORT QORPolyInterfDepenetration {
 public:
  virtual int GetNbVertices() const = 0;
  virtual int GetNbVerticesOfFirstObject() const = 0;
  virtual int GetNbVerticesOfSecondObject() const = 0;

  virtual void Begin() = 0;
  virtual bool End() const = 0;
  virtual QORPolyInterfDepenetration& Next() = 0;

  /// The tag of the vertex's body; 0xFFFFFFFF at the end.
  virtual unsigned GetObjectId() const = 0;
  /// Null at the end.
  virtual QORPolyVertex* GetVertex() const = 0;
  /// The cell of the other body on or in which the vertex lies; null when none is known.
  virtual QORPolyCell* GetSupportCell() const = 0;
  /// In the world; zero at the end.
  virtual QORMathVector GetDepenetrationVector() const = 0;

  // Reserved: 0, the zero vector and false.
  virtual std::int64_t GetReservedValue1() const = 0;
  virtual std::int64_t GetReservedValue2() const = 0;
  virtual QORMathVector GetReservedVector1() const = 0;
  virtual QORMathVector GetReservedVector2() const = 0;
  virtual bool IsReservedFlagSet() const = 0;

  virtual ~QORPolyInterfDepenetration() = default;
  QORPolyInterfDepenetration(const QORPolyInterfDepenetration&) = default;
  QORPolyInterfDepenetration& operator=(const QORPolyInterfDepenetration&) = default;

 protected:
  QORPolyInterfDepenetration() = default;
};
