#include <algorithm>
#include <charconv>

#include "platform/signatures/code_signature.h"

namespace platform {
namespace {

// Parses a requirement and evaluates it at the same time, so there is no parsed form to store. Both
// sides of each "and" and "or" are always parsed, even if the first one already decides the result.
class Evaluator {
 public:
  Evaluator(std::string_view text, const CodeSignature& signature)
      : rest_(text), signature_(signature) {
    Next();
  }

  // Returns whether the signature meets the requirement, or std::nullopt if the text is malformed.
  std::optional<bool> Run() {
    const bool result = Alternatives();
    if (!token_.empty()) well_formed_ = false;
    return well_formed_ ? std::optional(result) : std::nullopt;
  }

 private:
  // Limits the recursion, so that a malicious text can't overflow the stack. Real requirements have
  // only a few levels of parentheses.
  static constexpr int kMaxDepth = 50;

  static bool IsWordCharacter(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '.';
  }

  // Moves to the next token: a word, a quoted string including its quotes, or a single character.
  // The token is empty at the end of the text.
  void Next() {
    rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\n"), rest_.size()));
    size_t length = 0;
    if (rest_.starts_with('"')) {
      length = rest_.find('"', 1) + 1;
      if (length == 0) well_formed_ = false;
    } else {
      while (length < rest_.size() && IsWordCharacter(rest_[length])) ++length;
      length = std::max<size_t>(length, rest_.empty() ? 0 : 1);
    }
    token_ = rest_.substr(0, length);
    rest_.remove_prefix(length);
  }

  bool Accept(std::string_view token) {
    if (token_ != token) return false;
    Next();
    return true;
  }

  void Expect(std::string_view token) {
    if (!Accept(token)) well_formed_ = false;
  }

  bool EqualsQuoted(std::string_view value) {
    const std::string_view quoted = token_;
    if (!quoted.starts_with('"')) {
      well_formed_ = false;
      return false;
    }
    Next();
    return quoted.substr(1, quoted.size() - 2) == value;
  }

  bool Alternatives() {
    bool result = Conjunction();
    while (well_formed_ && Accept("or")) result |= Conjunction();
    return result;
  }

  bool Conjunction() {
    bool result = Condition();
    while (well_formed_ && Accept("and")) result &= Condition();
    return result;
  }

  bool Condition() {
    if (Accept("(")) return Parenthesised();
    if (Accept("identifier")) return EqualsQuoted(signature_.identifier);
    if (Accept("certificate")) return OfCertificate();
    Expect("anchor");
    Expect("apple");
    Expect("generic");
    return true;
  }

  bool Parenthesised() {
    if (++depth_ > kMaxDepth) well_formed_ = false;
    const bool result = well_formed_ && Alternatives();
    --depth_;
    Expect(")");
    return result;
  }

  bool OfCertificate() {
    const CertificateFacts& certificate = Certificate();
    Expect("[");
    const std::string_view key = token_;
    Next();
    Expect("]");
    if (key == "subject.OU") {
      Expect("=");
      return EqualsQuoted(certificate.organizational_unit) &&
             !certificate.organizational_unit.empty();
    }
    constexpr std::string_view kField = "field.";
    if (!key.starts_with(kField)) well_formed_ = false;
    Accept("exists");
    const auto& fields = certificate.fields;
    return well_formed_ &&
           std::find(fields.begin(), fields.end(), key.substr(kField.size())) != fields.end();
  }

  const CertificateFacts& Certificate() {
    static const CertificateFacts kNone;
    size_t number = 0;
    if (!Accept("leaf")) {
      const char* const end = token_.data() + token_.size();
      const auto [stop, error] = std::from_chars(token_.data(), end, number);
      if (error != std::errc() || stop != end) well_formed_ = false;
      Next();
    }
    return number < signature_.certificates.size() ? signature_.certificates[number] : kNone;
  }

  std::string_view rest_;
  std::string_view token_;
  const CodeSignature& signature_;
  bool well_formed_ = true;
  int depth_ = 0;
};

}  // namespace

std::optional<Requirement> Requirement::FromText(std::string_view text) {
  if (!Evaluator(text, CodeSignature()).Run()) return std::nullopt;
  return Requirement(text);
}

bool Requirement::IsMetBy(const CodeSignature& signature) const {
  return Evaluator(text_, signature).Run().value_or(false);
}

}  // namespace platform
