/*
 * Computes the offset of one body. Run checks the options, has touching solids united first, and
 * then lets BlockOffset add blocks, make them conformal and extract the body, in that order. Poly
 * exceptions end as the returned code. S_FALSE also comes with a result, when the operand has a
 * leak or a sheet is lost. GetResult gives the body of the last run that succeeded, and null
 * before that.
 */
#include "QORPolyBodyFPOffset.h"

#include <cmath>

#include "FPOffsetBlockOffset.h"
#include "FPOffsetDirections.h"
#include "FPOffsetUniteSolids.h"
#include "PolyExceptionHR.h"
#include "QORMathTransformation.h"

using namespace Poly::FPOffset;

class QORPolyBodyFPOffset::Impl {
 public:
  explicit Impl(const Options& options_) : options(options_) {}

  HRESULT CheckOptions() const {
    constexpr double SmallestSag = 1e-6;  // of the distance; a ball has ten million triangles then
    const double offset = options.GetOffsetValue(), sag = options.GetSAG();
    if (!std::isfinite(offset) || offset < 0 || !std::isfinite(sag) || sag <= 0 ||
        std::isnan(options.GetMaxFPRatio()) || std::isnan(options.GetMaxRelativePlaneError()))
      return E_INVALIDARG;
    // With an offset of 10 the limit is 1e-5, so a sag of 5e-6 is refused before any work starts.
    return sag < SmallestSag * offset ? E_OUTOFMEMORY : S_OK;
  }

  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation) {
    const QORMathVector shift = FindShift(body, nullptr);
    const auto united = UniteSolids(body, -shift, GetSide(options) > 0);
    // The united body has been moved by -shift, so its placement undoes that before the caller's
    // transformation applies. A body that was not united has not moved and takes the
    // transformation alone.
    const QORMathTransformation back(shift), placement = transformation ? *transformation * back : back;
    const Operand operand(united ? *united : body, united ? &placement : transformation,
                          options.GetOffsetValue());
    auto found = Try(operand, 0);
    // Only E_FAIL leads to this second try; other codes leave Try as exceptions and end the run.
    if (!found) found = Try(operand, Poly::FPOffsetDirections::SmallShift);
    if (!found) Poly::ThrowExceptionHR(E_FAIL);
    result = found;
    // Where solids shrink, nothing is left of a sheet beside them.
    const bool losesSheet = GetSide(options) < 0 && operand.HasSheetBesideSolids();
    return operand.HasLeak() || losesSheet ? S_FALSE : S_OK;
  }

  /// Returns null if rounding has spoilt the offset. With a shake fewer points meet but for rounding.
  zul::SharedPtr<QORPolyBody> Try(const Operand& operand, double shake) const try {
    BlockOffset offset(operand, options, shake);
    offset.AddBlocks();
    offset.MakeConformal();
    return offset.Extract();
  } catch (const Poly::ExceptionHR& exception) {
    // Points that meet but for rounding may give contradictions anywhere.
    if (exception.code != E_FAIL) throw;
    return nullptr;
  }

  const Options& options;
  zul::SharedPtr<QORPolyBody> result;
};

QORPolyBodyFPOffset::QORPolyBodyFPOffset(const Options& options) : _impl(std::make_shared<Impl>(options)) {}

HRESULT QORPolyBodyFPOffset::Run(const QORPolyBodyOperandInfo& operand) try {
  if (!_impl) return E_FAIL;
  if (!operand.body) return E_INVALIDARG;
  Poly::ThrowIfFailed(_impl->CheckOptions());
  return _impl->Run(*operand.body, operand.transformation);
} catch (const Poly::ExceptionHR& exception) {
  return exception.code;
}

zul::SharedPtr<QORPolyBody> QORPolyBodyFPOffset::GetResult() const { return _impl ? _impl->result : nullptr; }
