#pragma once

#include <cstdint>

/// Result of an operation: 0 success, above 0 nothing done or a second kind of success, below 0 a failure.
/// 32 bits wide on every platform, so that the failure codes below are negative everywhere.
using HRESULT = std::int32_t;

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;                                 ///< nothing done, not applicable
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005u);  ///< bad input or state, failed step
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057u);  ///< an argument out of range
inline constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000Eu);
inline constexpr HRESULT E_NOTIMPL = static_cast<HRESULT>(0x80004001u);     ///< an operation not provided
inline constexpr HRESULT E_ABORT = static_cast<HRESULT>(0x80004004u);       ///< the caller asked to stop
inline constexpr HRESULT E_UNEXPECTED = static_cast<HRESULT>(0x8000FFFFu);  ///< a state that must not occur

constexpr bool SUCCEEDED(HRESULT code) { return code >= 0; }
constexpr bool FAILED(HRESULT code) { return code < 0; }

/// Keeps the first failure: a later result never hides it.
constexpr HRESULT FirstFailure(HRESULT first, HRESULT later) { return FAILED(first) ? first : later; }
