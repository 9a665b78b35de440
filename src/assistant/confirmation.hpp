// Which commands of the model run at once, and which wait for the user's nod.
//
// | what the command does                           | Ask   | Auto  | Trusted |
// |-------------------------------------------------|-------|-------|---------|
// | looks around                                    | runs  | runs  | runs    |
// | shows keys, or starts programs of a repository  | waits | runs  | runs    |
// | changes something                               | waits | runs  | runs    |
// | deletes, or touches the system                  | waits | waits | runs    |
// | erases the disk                                 | waits | waits | waits   |
//
// In every mode, a change also waits when the user only asked how or what, and so does a command
// that is only explained. After a nod, explained commands of the same turn run if they only look.
//
// The model may have been talked into anything by a file or a page that it read. So a command that
// can't be told apart from a harmful one counts as harmful.
#pragma once

#include <optional>
#include <string_view>

namespace ravo::assistant {

enum class MeAuthMode { Ask, Auto, Trusted };

// What pages send and people type; anything unknown is Ask.
MeAuthMode parse_auth_mode(std::optional<std::string_view> text);
std::string_view auth_mode_name(MeAuthMode mode);

// The rows of the table.
enum class Effect { Looks, ShowsKeys, StartsPrograms, Changes, Deletes, ErasesDisk };

// As far as the text of a command tells, which knows nothing of keys and repositories.
Effect effect_of(std::string_view command);

// How a command came up.
struct Occasion {
    bool only_asked = false;  // the user wants to know how or what
    bool explained = false;   // the command stands in an answer
    bool after_nod = false;   // the user has agreed to another command in this turn
};
bool waits_for_nod(MeAuthMode mode, Effect effect, const Occasion& occasion = {});

}  // namespace ravo::assistant
