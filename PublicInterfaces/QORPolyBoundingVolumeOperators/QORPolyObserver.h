#pragma once

#include <algorithm>
#include <vector>

#include "QORPolyRefCounted.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

/// Base of the observers of one kind of operator, and the list in which an operator keeps them:
///
///     class MyObserver : public QORPolyObserver<MyObserver> { ... };
template <class Observer>
class QORPolyObserver : public QORPolyRefCounted {
 public:
  /// Observers in the order of their registration. It holds a reference on each; a copy holds its own.
  class List {
   public:
    /// E_INVALIDARG for null and for one that is there already.
    HRESULT Register(Observer* observer) {
      if (!observer || IsAlreadyRegistered(observer)) return E_INVALIDARG;
      _observers.emplace_back(observer);
      return S_OK;
    }
    void Unregister(const Observer* observer) {
      std::erase_if(_observers, [=](const auto& held) { return held == observer; });
    }
    bool IsAlreadyRegistered(const Observer* observer) const {
      return std::any_of(_observers.begin(), _observers.end(),
                         [=](const auto& held) { return held == observer; });
    }
    bool IsEmpty() const { return _observers.empty(); }

    /// Calls `event(observer)` for those that are registered now, whatever they do to the list on the way.
    /// One that nobody else holds any more when its turn comes is left out.
    template <class Event>
    void Tell(const Event& event) const {
      for (const auto& observer : std::vector(_observers))
        if (observer->GetRefCount() > 1) event(*observer);
    }

   private:
    std::vector<zul::SharedPtr<Observer>> _observers;
  };

 protected:
  QORPolyObserver() = default;
};
