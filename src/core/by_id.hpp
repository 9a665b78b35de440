// Lists of records that are told apart by their `id`, compared byte for byte.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "core/random.hpp"
#include "core/text.hpp"

namespace ravo::core {

// The first record with that id, or null.
template <class List>
auto find_by_id(List& records, std::string_view id) -> decltype(records.data()) {
    const auto found = std::find_if(records.begin(), records.end(),
                                    [&](const auto& record) { return record.id == id; });
    return found == records.end() ? nullptr : &*found;
}

// Takes the place of the record with the same id, or the last place.
template <class Record>
void put_by_id(std::vector<Record>& records, Record record) {
    if (Record* stored = find_by_id(records, record.id))
        *stored = std::move(record);
    else
        records.push_back(std::move(record));
}

// Whether there was one.
template <class Record>
bool remove_by_id(std::vector<Record>& records, std::string_view id) {
    return std::erase_if(records, [&](const Record& record) { return record.id == id; }) > 0;
}

// The id of a record that is about to be stored: a blank one is replaced by a new one.
inline std::string settled_id(std::string_view id) {
    const std::string_view trimmed = trim(id);
    return trimmed.empty() ? new_uuid() : std::string(trimmed);
}

// Files that were written by hand may lack ids or repeat them; then one can't change or delete one
// record without the other. The same file always gets the same ids.
template <class Record>
void complete_ids(std::vector<Record>& records) {
    for (auto& record : records) {
        record.id = std::string(trim(record.id));
        if (!record.id.empty() && find_by_id(records, record.id) == &record) continue;
        std::string id;
        for (int number = 1; id.empty() || find_by_id(records, id); ++number)
            id = "#" + std::to_string(number);
        record.id = id;
    }
}

}  // namespace ravo::core
