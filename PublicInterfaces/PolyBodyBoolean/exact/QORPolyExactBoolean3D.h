#pragma once

#include "PolyThreadMode.h"
#include "QORExport.h"
#include "QORPolyBody.h"
#include "QORPolyBoolean.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

class QORIPolyMesh;
class QORMathTransformation;
class QORSoftwareConfiguration;
class QORTolerance;

/// Combines closed triangle meshes exactly: no decision depends on a tolerance, and the answer does not
/// depend on the number of threads.
///
/// Meshes may cross themselves, touch, overlap and have several shells, and their triangles need not share
/// vertices; what counts is how often they enclose each place. A place that is enclosed once or more is
/// inside. Shells that are inside out are turned, unless the caller gives multiplicities: then a place that
/// they enclose less than never is outside, but a subtraction takes it away all the same. An operand that is
/// not closed (a hole, a single triangle turned over or given twice) does not tell inside from outside: then
/// the operations that ask fail with E_FAIL. To learn which operand is to blame, unite each with an empty
/// mesh: that fails for the one that is not closed. An empty result is a success.
///
/// The result is closed, with its normals pointing out. Triangles that nothing crosses or touches are handed
/// on as they are. New points are rounded to doubles, and among the triangles that were cut the points that
/// the shape does not need are left out, so that a result is a good operand. Where a face meets the rounded
/// trace of itself, as when one tool is used again and again, fins without thickness may stay; they enclose
/// nothing, but count in the area, and in rare long chains they multiply.
///
/// Runs work on a mesh of the caller and leave the triangles of the result in it; those that it had already
/// keep their numbers. Its QORPolyMeshTriangleMultiplicityLayer then tells from which operand each one was
/// cut. A run that fails changes neither that mesh nor the result pointer; nor does one that runs out of
/// memory, if the mesh is a QORPolyMeshImpl.
///
/// `result` may be null. The body stands on the working mesh. It has a face for each shell and a volume for
/// each piece of material and each cavity; cavities carry the flag Poly::VoidVolume. Before the faces of
/// several shells can be edited, call Poly::SubstituteWithEditableGeometry. eBooleanNone gives one face with
/// all triangles, cut along each other, and no volume.
class QOR_EXPORT QORPolyExactBoolean3D {
 public:
  /// Tells which places belong to the result.
  class QOR_EXPORT WindingRule {
   public:
    virtual ~WindingRule() = default;
    /// How often the first and the second operand enclose the place: 0 outside, 1 inside a simple solid.
    virtual bool IsInside(int windingFirst, int windingSecond) = 0;
  };

  /// With a tolerance, coordinates of the result below its length epsilon become 0. Neither object is kept.
  explicit QORPolyExactBoolean3D(const QORSoftwareConfiguration* configuration = nullptr,
                                 const QORTolerance* tolerance = nullptr);

  /// Two meshes, each with an optional position. `working` is empty or the first mesh itself, which must then
  /// have no position; otherwise E_INVALIDARG.
  HRESULT Run(QORPolyBoolean::BooleanOperation operation, const QORIPolyMesh& first,
              const QORMathTransformation* firstPosition, const QORIPolyMesh& second,
              const QORMathTransformation* secondPosition, QORIPolyMesh& working,
              zul::SharedPtr<QORPolyBody>* result);
  /// The same on a new mesh; null when it fails.
  zul::SharedPtr<QORPolyBody> Run(QORPolyBoolean::BooleanOperation operation, const QORIPolyMesh& first,
                                  const QORMathTransformation* firstPosition, const QORIPolyMesh& second,
                                  const QORMathTransformation* secondPosition);
  /// One mesh that holds both operands and tells them apart by its QORPolyMeshTriangleMultiplicityLayer.
  /// E_INVALIDARG when the sizes of all multiplicities add up to more than an `int` holds.
  HRESULT Run(QORPolyBoolean::BooleanOperation operation, QORIPolyMesh& mesh,
              zul::SharedPtr<QORPolyBody>* result);
  /// The same by a rule of the caller. What reaches to infinity is never part of the result.
  HRESULT Run(WindingRule& rule, QORIPolyMesh& mesh, zul::SharedPtr<QORPolyBody>* result);

  /// Leaves the surface that can be reached from outside, without sheets that have the outside on both sides,
  /// and compacts the mesh. The mesh may be open and turned in any way. What comes out is one operand: if the
  /// mesh has multiplicities, all triangles belong to the surface of the first operand afterwards.
  HRESULT RunEnvelopComputation(QORIPolyMesh& mesh, zul::SharedPtr<QORPolyBody>* result);

 private:
  template <class Steps>
  HRESULT RunOn(QORIPolyMesh& working, const Steps& steps, bool renumbers = false) const;

  double _snap;  ///< smaller coordinates of the result become 0
  Poly::ThreadMode _mode;
};
