#pragma once

#include <map>
#include <mutex>
#include <string>

#include "JUVSysJSONValue.h"

/// Reads typed members of JSON documents. Safe from any thread.
class QOR_EXPORT QORMathStreamJSONServices {
 public:
  /// Reads members of a type that documents do not know by themselves.
  class QOR_EXPORT CheckAndGetPlugin {
   public:
    virtual ~CheckAndGetPlugin() = default;
    /// `target` points to a value of the plug-in's type, which stays as it was when the answer is false.
    virtual bool CheckAndGet(const QORMathStreamJSONServices& services, const JUVSysJSONValue& document,
                             const QORUnicodeString& key, void* target) const = 0;
  };
  // The types that `RegisterCheckAndGetQORMathExtension` adds. A frame without volume is none.
  static constexpr const char* AxisType = "QORMathAxis";
  static constexpr const char* AxesType = "std::vector<QORMathAxis>";

  static QORMathStreamJSONServices& Default();

  /// True when the document has such a member of the target's kind, which the target then holds. Otherwise
  /// the target is as it was. The kinds are those of `JUVSysJSONValue::Get`.
  template <class T>
  bool CheckAndGet(const JUVSysJSONValue& document, const QORUnicodeString& key, T& target) const {
    JUVSysJSONValue member;
    return document.GetMember(key, member) && member.Get(target);
  }
  /// A vector that is not empty asks for exactly so many numbers.
  bool CheckAndGet(const JUVSysJSONValue& document, const QORUnicodeString& key,
                   std::vector<double>& target) const;
  /// By the plug-in of this type; without one the answer is false, with a message.
  bool CheckAndGet(const JUVSysJSONValue& document, const std::string& type, const QORUnicodeString& key,
                   void* target) const;

  /// Not owned; it takes the place of an earlier one.
  void RegisterUserCheckAndGet(const std::string& type, const CheckAndGetPlugin* plugin);
  /// Null when none is registered.
  const CheckAndGetPlugin* GetUserCheckAndGet(const std::string& type) const;
  /// Registers the readers of frames as `QORMathJSON` writes them; null stands for the default services.
  static void RegisterCheckAndGetQORMathExtension(QORMathStreamJSONServices* services = nullptr);

 private:
  mutable std::mutex _mutex;
  std::map<std::string, const CheckAndGetPlugin*> _plugins;
};
