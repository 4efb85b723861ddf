#pragma once

#include <memory>

#include "QORPolyBodyBoolean.h"

class QORIPolyMesh;

/// `QORPolyBodyBoolean` for callers who hold two closed triangle meshes.
///
///     QORPolyMeshBodyBoolean boolean;
///     QORIPolyMesh* result = nullptr;
///     if (SUCCEEDED(boolean.Run(mesh, nullptr, otherMesh, &placement)))
///       boolean.GetResult(result, QORPolyBoolean::eBooleanUnion);
class QOR_EXPORT QORPolyMeshBodyBoolean {
 public:
  /// The default options, tolerant if this overlaying tolerance is above 0.
  explicit QORPolyMeshBodyBoolean(double tolerance = 0.0);
  /// A copy has the tolerance and the options, but has not run.
  QORPolyMeshBodyBoolean(const QORPolyMeshBodyBoolean& other);
  QORPolyMeshBodyBoolean& operator=(const QORPolyMeshBodyBoolean& other);
  ~QORPolyMeshBodyBoolean();

  /// Results that are asked for after this are computed anew. Options without an overlaying tolerance get
  /// that of the constructor, but it counts only if they are tolerant.
  void SetOptions(const QORPolyBodyBooleanOptions& options);

  /// Cuts the operands along each other, in place of those of an earlier run. The meshes are counted and
  /// never changed, and must not be edited while results are taken. The transformations may be null; they are
  /// not copied.
  HRESULT Run(QORIPolyMesh& first, const QORMathTransformation* firstTransformation, QORIPolyMesh& second,
              const QORMathTransformation* secondTransformation);

  /// The caller releases the result, which stands in the frame of the first mesh. An empty result is a
  /// success with a null pointer.
  HRESULT GetResult(QORPolyBody*& result, QORPolyBoolean::BooleanOperation operation);
  /// The same as one mesh.
  HRESULT GetResult(QORIPolyMesh*& result, QORPolyBoolean::BooleanOperation operation);

 private:
  void Reset();

  double _tolerance;
  QORPolyBodyBooleanOptions _options;
  zul::SharedPtr<QORPolyBody> _firstBody, _secondBody;
  std::unique_ptr<QORPolyBodyBoolean> _boolean;  ///< it reads the bodies, and so ends before them
};
