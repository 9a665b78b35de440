// Writes commands and their records as TypeScript, for the pages.
//
// The types come from the same descriptions that core/record.hpp uses to read and write. So when a
// member changes, all pages that use it fail to compile. A type with its own codec is unknown to
// the pages, unless it has a TypeName.
#pragma once

#include <map>
#include <set>
#include <span>

#include "core/record_views.hpp"

namespace ravo::commands {

class TypeScript;
using TypeWriter = std::string (*)(TypeScript&);

class TypeScript {
public:
    // Answered: what pages get. Given: what pages send, where some members may be missing.
    enum class Way { Answered, Given };

    struct Member {
        std::string_view key;
        bool may_be_absent;  // in what pages send
        core::Written written;
        TypeWriter type;
    };
    using Members = std::span<const Member>;

    // Before this call, types are written as pages get them. After it, they are written as pages
    // send them. A record that was already written then gets a second name.
    void turn_to_given() { way_ = Way::Given; }

    // Returns the name of an interface with these members.
    std::string record(std::string_view name, Members members);
    // Returns only the members, with `before` in front of each: " a: string; b?: number;".
    std::string inside(Members members, std::string_view before = " ");

    const std::string& interfaces() const { return interfaces_; }

private:
    Way way_ = Way::Answered;
    std::map<std::pair<Way, const Member*>, std::string> names_;
    std::set<std::string> taken_;
    std::string interfaces_;
};

// ---- The code of the templates

template <class T>
struct TypeName {
    static std::string write(TypeScript&) { return "unknown"; }
};

template <class Record, class Member, class Default>
constexpr TypeScript::Member type_script_member(const core::Field<Record, Member, Default>& field) {
    return {field.key, field.presence != core::Presence::Required, field.written,
            TypeName<Member>::write};
}

template <core::Record T>
constexpr auto kTypeScriptMembers = []<std::size_t... I>(std::index_sequence<I...>) {
    return std::array<TypeScript::Member, sizeof...(I)>{
        type_script_member(core::field_at<I>(T::fields))...};
}
(std::make_index_sequence<T::fields.count>());

template <core::Record T>
struct TypeName<T> {
    static std::string write(TypeScript& script) {
        return script.record(T::record_name, kTypeScriptMembers<T>);
    }
};
template <>
struct TypeName<void> {
    static std::string write(TypeScript&) { return "null"; }
};
template <>
struct TypeName<bool> {
    static std::string write(TypeScript&) { return "boolean"; }
};
template <class T>
requires std::is_arithmetic_v<T>
struct TypeName<T> {
    static std::string write(TypeScript&) { return "number"; }
};
template <>
struct TypeName<std::string> {
    static std::string write(TypeScript&) { return "string"; }
};
template <>
struct TypeName<core::UtcTime> : TypeName<std::string> {};

template <core::SpelledEnum T>
struct TypeName<T> {
    static std::string write(TypeScript&) {
        std::string texts;
        for (const auto& entry : spellings(T{}))
            if (core::spelling(entry.value) == entry.text)
                texts += (texts.empty() ? "" : " | ") + core::quoted(entry.text);
        return texts;
    }
};
template <class T>
struct TypeName<std::optional<T>> {
    static std::string write(TypeScript& script) { return TypeName<T>::write(script) + " | null"; }
};
template <class T>
struct TypeName<std::optional<std::optional<T>>> : TypeName<std::optional<T>> {};
template <class T>
struct TypeName<std::vector<T>> {
    static std::string write(TypeScript& script) {
        return "Array<" + TypeName<T>::write(script) + ">";
    }
};
template <class T>
struct TypeName<std::map<std::string, T>> {
    static std::string write(TypeScript& script) {
        return "Record<string, " + TypeName<T>::write(script) + ">";
    }
};
template <class T>
struct TypeName<core::WithMaskedKeys<T>> {
    static std::string write(TypeScript& script) {
        return "WithMaskedKeys<" + TypeName<T>::write(script) + ">";
    }
};
template <class View>
struct TypeName<core::Changes<View>> {
    static std::string write(TypeScript& script) {
        return "Partial<" + TypeName<View>::write(script) + ">";
    }
};
template <class First, class... Rest>
requires requires {
    First::tag;
}
struct TypeName<std::variant<First, Rest...>> {
    template <class Kind>
    static std::string kind(TypeScript& script) {
        return "{ " + std::string(Kind::tag.key) + ": " + core::quoted(Kind::tag.name) + ";" +
               script.inside(kTypeScriptMembers<Kind>) + " }";
    }
    static std::string write(TypeScript& script) {
        return (kind<First>(script) + ... + (" | " + kind<Rest>(script)));
    }
};

}  // namespace ravo::commands
