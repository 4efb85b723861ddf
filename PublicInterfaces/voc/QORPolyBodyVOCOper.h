#pragma once

#include <array>
#include <functional>

#include "QORPolyBuildMeshOper.h"
#include "QORPolyModOper.h"
#include "QORechExt.h"

/// What the operators share that make a volume from a bare mesh: offset, thickness and sweep.
///
/// A run leaves the operand alone and adds to the result: to a new mesh the first time, or to the one given
/// by `SetWorkingResult`. When it fails, a result of this library's class is as it was. Copies of an operator
/// share its meshes.
class QOR_EXPORT QORPolyBodyVOCOper : public QORPolyModOper {
 public:
  virtual const char* GetOperatorName() const = 0;
  int GetVersion() const { return _version; }

  zul::SharedPtr<QORIPolyMesh> GetMesh() const { return _mesh; }
  /// Returns the result, or null if there is none.
  zul::SharedPtr<QORIPolyMesh> GetResult() const { return _result; }
  /// Gives the result with a reference for the caller. Returns S_FALSE if there is none, and E_INVALIDARG
  /// unless the pointer is null beforehand.
  HRESULT GetResult(QORIPolyMesh*& result) const;
  /// The next run writes into this mesh, which has to be editable and not the operand. Null is refused.
  HRESULT SetWorkingResult(QORIPolyMesh* mesh);

  /// What a recorder attaches to the next run, and to that one alone.
  void SetKestruneExtension(QORechExt* extension) { _extension = extension; }

 protected:
  using Computation = std::function<HRESULT()>;

  /// Tells a recorder of the computation, under that key.
  HRESULT RunRecorded(const char* key, const Computation& computation);
  /// Reads the counts of the operand, sees to a result and points the builder at it, with a table for so many
  /// times the operand's vertices. Takes back what a computation has added when it fails.
  HRESULT BuildResult(int tableFactor, const Computation& computation);

  HRESULT CreateEmptyResult();
  /// Adds a triangle through the operator's own builder. Returns S_FALSE, and adds nothing, if two of the
  /// points become one vertex.
  HRESULT AddTriangleToResult(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c);
  HRESULT AddTriangleToResult(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                              int& vertexA, int& vertexB, int& vertexC, int& triangle);
  static HRESULT AddTriangleToResult(int a, int b, int c, QORPolyBuildMeshOper& builder);
  static HRESULT AddVerticesToResult(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                                     const QORMathPoint& d, int& vertexA, int& vertexB, int& vertexC,
                                     int& vertexD, QORPolyBuildMeshOper& builder);

  QORPolyBuildMeshOper _builder;
  zul::SharedPtr<QORIPolyMesh> _result;
  int _nbVertices = 0, _nbTriangles = 0;  ///< of the operand at the last run
  zul::SharedPtr<QORechExt> _extension;
  int _version = -1;
};
