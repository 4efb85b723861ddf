#pragma once

#include <memory>
#include <unordered_map>

#include "QORMathTransformation.h"
#include "QORPolyInterfListOf.h"
#include "QORTolerance.h"

class QORPolyCollisionTreePairChecker;

/// Tells whether and where two bodies collide, as QORPolyInterfCollisionOper does, and keeps their trees from
/// one question to the next. Flush a body before its geometry changes.
///
/// Both objects of a record have the number 0; a body against itself has 0 and 1.
class QOR_EXPORT QORPolyBodyCollisionDetection {
 public:
  explicit QORPolyBodyCollisionDetection(const QORTolerance& tolerance = QORGetDefaultTolerance(),
                                         bool oneDirectionPerCollision = true);
  ~QORPolyBodyCollisionDetection();
  QORPolyBodyCollisionDetection(const QORPolyBodyCollisionDetection&) = delete;
  QORPolyBodyCollisionDetection& operator=(const QORPolyBodyCollisionDetection&) = delete;

  /// Without a position a body stays where the last run has put it, as long as its data are kept.
  /// E_INVALIDARG for a missing body and for coordinates that are not finite.
  HRESULT Run(QORPolyBody* first, QORPolyBody* second, const QORMathTransformation* firstPosition = nullptr,
              const QORMathTransformation* secondPosition = nullptr);
  bool AreColliding() const;
  /// Null when the last run found nothing.
  zul::SharedPtr<QORPolyCollisionInterfList> GetCollisions() const;

  /// Drops what is kept for that body, or with null for all. S_FALSE for a body that is not known.
  HRESULT FlushMemory(const QORPolyBody* body = nullptr);
  /// On by default.
  void KeepTemporaryData(bool on);

 private:
  struct Data;

  /// Null when the body has no tree.
  Data* GetTree(QORPolyBody& body);

  const QORTolerance _tolerance;
  bool _keepsData = true;
  std::unordered_map<const QORPolyBody*, std::unique_ptr<Data>> _cache;
  std::unique_ptr<QORPolyCollisionTreePairChecker> _checker;
};
