#pragma once

#include <memory>
#include <vector>

#include "QORUnicodeString.h"

/// A piece of a JSON document; what it holds is hidden.
class QOR_EXPORT JUVSysJSONBase {
 public:
  JUVSysJSONBase(const JUVSysJSONBase& other);
  JUVSysJSONBase(JUVSysJSONBase&& other) noexcept;
  JUVSysJSONBase& operator=(JUVSysJSONBase other) noexcept;
  ~JUVSysJSONBase();

  /// Writes it as text: on one line, or a line for each member and element, each level indented once more.
  /// Numbers read back give the same bits; one that is not finite becomes null.
  void Stringify(QORUnicodeString& text, bool onOneLine, const char* indentation) const;

 protected:
  friend class JUVSysJSON;
  friend class JUVSysJSONValue;
  friend class JUVSysJSONObject;
  friend class JUVSysJSONArray;
  struct Node;
  explicit JUVSysJSONBase(std::unique_ptr<Node> node);
  std::unique_ptr<Node> _node;  ///< null: the value null
};

/// Anything that may stand in a document. Starts as null.
class QOR_EXPORT JUVSysJSONValue : public JUVSysJSONBase {
 public:
  JUVSysJSONValue();
  JUVSysJSONValue(bool);
  JUVSysJSONValue(int);
  JUVSysJSONValue(double);
  JUVSysJSONValue(const char*);
  JUVSysJSONValue(const QORUnicodeString&);
  /// An object or an array.
  JUVSysJSONValue(JUVSysJSONBase other) : JUVSysJSONBase(std::move(other)) {}

  void Set(double number) { *this = JUVSysJSONValue(number); }

  bool IsNull() const;
  bool IsObject() const;
  bool IsArray() const;

  /// Each gives true and fills the target when the value is of that kind, and leaves the target alone
  /// otherwise. A whole number is a double as well; an integer has to fit.
  bool Get(bool& target) const;
  bool Get(int& target) const;
  bool Get(double& target) const;
  bool Get(QORUnicodeString& target) const;
  bool Get(JUVSysJSONValue& target) const;
  bool Get(std::vector<double>& target) const;
  bool Get(std::vector<JUVSysJSONValue>& target) const;
  /// The member of an object.
  bool GetMember(const QORUnicodeString& key, JUVSysJSONValue& target) const;
};

struct JUVSysJSONPair {
  QORUnicodeString key;
  JUVSysJSONValue value;

  JUVSysJSONPair(QORUnicodeString key_, JUVSysJSONValue value_)
      : key(std::move(key_)), value(std::move(value_)) {}
};

/// Members in the order in which they were pushed.
class QOR_EXPORT JUVSysJSONObject : public JUVSysJSONBase {
 public:
  JUVSysJSONObject();
  /// The members of a value, and none of one that is no object.
  explicit JUVSysJSONObject(const JUVSysJSONValue& value);
  /// A key that is there already keeps its place and gets the new value.
  void Push(JUVSysJSONPair pair);
};

class QOR_EXPORT JUVSysJSONArray : public JUVSysJSONBase {
 public:
  JUVSysJSONArray();
  void Push(JUVSysJSONValue value);
};
