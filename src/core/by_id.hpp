// Works on lists of records. Each record has an `id`, which is compared byte for byte.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "core/random.hpp"
#include "core/text.hpp"

namespace ravo::core {

// Returns the first record with that id, or null.
template <class List>
auto find_by_id(List& records, std::string_view id) -> decltype(records.data()) {
    const auto found = std::find_if(records.begin(), records.end(),
                                    [&](const auto& record) { return record.id == id; });
    return found == records.end() ? nullptr : &*found;
}

// Replaces the record that has the same id. Appends the new record when there is none.
template <class Record>
void put_by_id(std::vector<Record>& records, Record record) {
    if (Record* stored = find_by_id(records, record.id))
        *stored = std::move(record);
    else
        records.push_back(std::move(record));
}

// Returns whether a record was removed.
template <class Record>
bool remove_by_id(std::vector<Record>& records, std::string_view id) {
    return std::erase_if(records, [&](const Record& record) { return record.id == id; }) > 0;
}

// Returns the id under which a record is stored: the given one, or a new one when it is blank.
inline std::string settled_id(std::string_view id) {
    const std::string_view trimmed = trim(id);
    return trimmed.empty() ? new_uuid() : std::string(trimmed);
}

// Gives every record an id of its own. Files that were written by hand may lack ids or repeat them,
// and records without an id of their own can't be changed or deleted one by one. The same file
// always gets the same ids.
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
