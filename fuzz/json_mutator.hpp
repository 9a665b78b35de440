// Changes the input for targets that read JSON or event streams with JSON. It moves, removes and
// replaces whole values. Changing single bytes would rarely give valid JSON.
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

template <class List>
auto one_of(const List& list, std::minstd_rand& random) {
    return *(list.begin() + random() % list.size());
}

// Changes one place in `root`. Often copies a value from `donor` there.
inline void mutate(json::value& root, json::value& donor, std::minstd_rand& random) {
    static const std::vector<json::value> kPlain = {
        nullptr, true, 0, -1, 1.5, UINT64_MAX, "", "{}", json::array(), json::object()};
    std::vector<json::value*> places, gifts;
    collect(root, places);
    collect(donor, gifts);
    json::value& place = *one_of(places, random);
    const json::value gift = *one_of(gifts, random);

    if (random() % 4 == 0) {
        place = random() % 2 ? gift : one_of(kPlain, random);
    } else if (auto* text = place.if_string()) {
        *text = mutated(*text);
    } else if (auto* array = place.if_array()) {
        const auto at = array->begin() + random() % (array->size() + 1);
        if (random() % 2 && at != array->end())
            array->erase(at);
        else
            array->insert(at, gift);
    } else if (auto* object = place.if_object()) {
        const auto* given = gift.if_object();
        if (given && !given->empty() && random() % 2) {
            const auto member = one_of(*given, random);
            (*object)[member.key()] = member.value();
        } else if (!object->empty()) {
            const auto member = one_of(*object, random);
            if (random() % 2) object->erase(member.key());
            if (random() % 2) (*object)[mutated(member.key())] = member.value();
        }
    }
}

}  // namespace ravo

extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size,
                                               std::size_t most, unsigned seed) {
    using namespace ravo;
    std::minstd_rand random(seed);
    const std::string text(reinterpret_cast<char*>(data), size);
    const auto lines = core::split(text, '\n');
    const auto json_of = [](std::string_view line) {
        return line.substr(std::min(line.find('{'), line.size()));
    };
    const std::string_view line = one_of(lines, random), other = one_of(lines, random);
    const std::string_view written = json_of(line);
    std::string changed = text;
    if (random() % 8 == 0) {
        changed.insert(line.data() - text.data(), std::string(other) + "\n\n");
    } else if (auto value = core::parse_json(written); value && random() % 4) {
        auto donor = core::parse_json(json_of(other));
        mutate(*value, donor ? *donor : *value, random);
        changed.replace(written.data() - text.data(), written.size(), core::write_compact(*value));
    } else {
        return LLVMFuzzerMutate(data, size, most);
    }
    if (changed.size() > most) return LLVMFuzzerMutate(data, size, most);
    return changed.copy(reinterpret_cast<char*>(data), changed.size());
}
