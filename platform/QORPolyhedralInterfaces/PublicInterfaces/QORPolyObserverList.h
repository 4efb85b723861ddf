#pragma once

#include <algorithm>
#include <type_traits>
#include <vector>

#include "QORResult.h"

/// The observers of one object. They are not counted and are told in the order of their registration. One may
/// leave while it is being told; one that joins meanwhile hears the next event. A copy of the list is empty.
template <class Observer>
class QORPolyObserverList {
 public:
  QORPolyObserverList() = default;
  QORPolyObserverList(const QORPolyObserverList&) {}
  QORPolyObserverList& operator=(const QORPolyObserverList&) { return *this; }

  /// S_FALSE when the observer is there already.
  HRESULT Add(Observer* observer) {
    if (!observer) return E_INVALIDARG;
    if (std::find(_observers.begin(), _observers.end(), observer) != _observers.end()) return S_FALSE;
    _observers.push_back(observer);
    return S_OK;
  }

  /// S_FALSE when the observer is not there.
  HRESULT Remove(Observer* observer) {
    const auto found = std::find(_observers.begin(), _observers.end(), observer);
    if (!observer || found == _observers.end()) return S_FALSE;
    if (_telling)
      *found = nullptr;
    else
      _observers.erase(found);
    return S_OK;
  }

  bool IsEmpty() const { return _observers.empty(); }

  /// Calls `event` for every observer, also when one refuses, and returns the first negative answer.
  template <class Event>
  HRESULT Tell(Event event) {
    if (_observers.empty()) return S_OK;
    HRESULT result = S_OK;
    const Walk walk(*this);
    for (std::size_t i = 0, count = _observers.size(); i < count; ++i) {
      if (!_observers[i]) continue;
      if constexpr (std::is_void_v<decltype(event(*_observers[i]))>)
        event(*_observers[i]);
      else
        result = FirstFailure(result, event(*_observers[i]));
    }
    return FAILED(result) ? result : S_OK;
  }

 private:
  struct Walk {
    explicit Walk(QORPolyObserverList& walked) : list(walked) { ++list._telling; }
    ~Walk() {
      if (--list._telling == 0) std::erase(list._observers, nullptr);
    }
    QORPolyObserverList& list;
  };

  std::vector<Observer*> _observers;  ///< null: went while the list was being walked
  int _telling = 0;                   ///< how many walks over the list are under way
};
