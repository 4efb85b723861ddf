/*
 * Runs Begin on one thread at a time and keeps its result until Join.
 */
#include "QORThreads.h"

#include <system_error>

#include "QORThreadId.h"

using namespace Poly::Threads;

thread_local unsigned QORThreadId::_current = 0;

unsigned QORThreads::GetCurrentThreadId() { return QORThreadId::Current(); }

QORThreads::~QORThreads() { Join(); }

HRESULT QORThreads::Run() {
  // A thread that has finished still counts as joinable until Join.
  if (_thread.joinable()) return E_FAIL;
  try {
    _thread = std::thread([this] { _result = Begin(); });
  } catch (const std::system_error&) {
    return E_FAIL;
  }
  return S_OK;
}

int QORThreads::Join() {
  if (_thread.joinable()) _thread.join();
  // Another Join without a new Run returns 0.
  return std::exchange(_result, 0);
}
