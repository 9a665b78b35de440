// Mutations for targets that read JSON, also in the lines of an event stream: values move, vanish
// and change their kind. Changing single bytes alone hardly ever gives JSON again.
#pragma once

#include "core/json.hpp"
#include "core/text.hpp"
#include "fuzz.hpp"

extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t* data, std::size_t size, std::size_t most);

namespace ravo {

inline void collect(json::value& value, std::vector<json::value*>& all) {
    all.push_back(&value);
    if (auto* array = value.if_array())
        for (auto& element : *array) collect(element, all);
    if (auto* object = value.if_object())
        for (auto& member : *object) collect(member.value(), all);
}

inline std::string mutated(std::string_view text) {
    std::string changed(text);
    changed.resize(text.size() + 16);
    auto* data = reinterpret_cast<std::uint8_t*>(changed.data());
    changed.resize(LLVMFuzzerMutate(data, text.size(), changed.size()));
    return core::to_utf8(changed);
}

inline void mutate(json::value& root, std::minstd_rand& random) {
    static const json::value kPlain[] = {
        nullptr, true, 0, -1, 1.5, UINT64_MAX, "", "{}", json::array(), json::object()};
    std::vector<json::value*> all;
    collect(root, all);
    json::value& target = *all[random() % all.size()];
    const json::value other = *all[random() % all.size()];

    if (random() % 4 == 0) {
        target = random() % 2 ? other : kPlain[random() % std::size(kPlain)];
    } else if (auto* text = target.if_string()) {
        *text = mutated(*text);
    } else if (auto* array = target.if_array()) {
        const auto at = array->begin() + random() % (array->size() + 1);
        if (random() % 2 && at != array->end())
            array->erase(at);
        else
            array->insert(at, other);
    } else if (auto* object = target.if_object(); object && !object->empty()) {
        const auto at = object->begin() + random() % object->size();
        const json::key_value_pair member = *at;
        if (random() % 2) object->erase(at);
        if (random() % 2) (*object)[mutated(member.key())] = member.value();
    }
}

}  // namespace ravo

extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size,
                                               std::size_t most, unsigned seed) {
    using namespace ravo;
    std::minstd_rand random(seed);
    const std::string text(reinterpret_cast<char*>(data), size);
    const auto lines = core::split(text, '\n');
    const std::string_view line = lines[random() % lines.size()];
    const std::string_view written = line.substr(std::min(line.find('{'), line.size()));
    auto value = core::parse_json(written);
    if (!value || random() % 4 == 0) return LLVMFuzzerMutate(data, size, most);

    mutate(*value, random);
    const std::size_t from = written.data() - text.data();
    const std::string changed =
        text.substr(0, from) + core::write_compact(*value) + text.substr(from + written.size());
    if (changed.size() > most) return LLVMFuzzerMutate(data, size, most);
    return changed.copy(reinterpret_cast<char*>(data), changed.size());
}
