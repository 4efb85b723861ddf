#pragma once

#include <type_traits>
#include <vector>

#include "QORExport.h"
#include "QORResult.h"

/// What the lists of all kinds of observers have in common.
class QOR_EXPORT QORPolyObserverListBase {
 public:
  bool IsEmpty() const { return _observers.empty(); }

 protected:
  QORPolyObserverListBase() = default;
  QORPolyObserverListBase(const QORPolyObserverListBase&) {}
  QORPolyObserverListBase& operator=(const QORPolyObserverListBase&) { return *this; }
  ~QORPolyObserverListBase() = default;

  HRESULT AddObserver(void* observer);
  HRESULT RemoveObserver(void* observer);

  struct QOR_EXPORT Walk {
    explicit Walk(QORPolyObserverListBase& walked) : list(walked) { ++list._telling; }
    ~Walk();
    Walk(const Walk&) = delete;
    Walk& operator=(const Walk&) = delete;
    QORPolyObserverListBase& list;
  };

  std::vector<void*> _observers;  ///< null: went while the list was being walked

 private:
  int _telling = 0;  ///< how many walks over the list are under way
};

/// The observers of one object. They are not counted and are told in the order of their registration. One may
/// leave while it is being told; one that joins meanwhile hears the next event. A copy of the list is empty.
template <class Observer>
class QORPolyObserverList : public QORPolyObserverListBase {
 public:
  /// S_FALSE when the observer is there already.
  HRESULT Add(Observer* observer) { return AddObserver(observer); }
  /// S_FALSE when the observer is not there.
  HRESULT Remove(Observer* observer) { return RemoveObserver(observer); }

  /// Calls `event` for every observer, also when one refuses, and returns the first negative answer.
  template <class Event>
  HRESULT Tell(Event event) {
    if (IsEmpty()) return S_OK;
    HRESULT result = S_OK;
    const Walk walk(*this);
    for (std::size_t i = 0, count = _observers.size(); i < count; ++i) {
      auto* const observer = static_cast<Observer*>(_observers[i]);
      if (!observer) continue;
      if constexpr (std::is_void_v<decltype(event(*observer))>)
        event(*observer);
      else
        result = FirstFailure(result, event(*observer));
    }
    return FAILED(result) ? result : S_OK;
  }
};
