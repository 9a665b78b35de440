// Knows from the latest requests which providers fail, why, and which ones answer in their place.
//
// A provider is known by its id, because several may have the same name. All of this is kept in
// memory. Every request writes here, from any thread.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/clock.hpp"
#include "core/guarded.hpp"
#include "gateway/policy/meaning.hpp"
#include "gateway/policy/stores.hpp"
#include "gateway/policy/traffic_stats.hpp"
#include "settings/config_store.hpp"

namespace ravo::policy {

class ProviderHealth {
public:
    using Providers = std::vector<settings::ProviderConfig>;

    explicit ProviderHealth(const core::Clock& clock) : clock_(clock) {}

    // Records a failed attempt. Another provider may still answer the request.
    void note_failure(const settings::ProviderConfig& provider, const Failure& failure);
    // Records an answer. `chosen` has all providers of the request, in the order in which they are
    // asked. `model_name` is empty when the client chose a model of the vendor, as for embeddings.
    void note_answer(const settings::ProviderConfig& provider, std::string_view model_name,
                     const Providers& chosen);
    // Records a request that ended without an answer. `last` is the provider that was asked last,
    // or null.
    void note_no_answer(const Providers& chosen, const settings::ProviderConfig* last);
    // Forgets what was known about providers that have a new key or address. Old failures also stop
    // to count when the user chooses another provider.
    void follow_settings(const settings::AppConfig& before, const settings::AppConfig& now);
    // Does the same for one provider. Call this when the keys in its pool have changed.
    void forget(const std::string& provider_id);

    // Returns the providers that fail now; the one that stops most requests comes first. Providers
    // that are switched off, or have passed a test since, are left out. `active` is the id of the
    // provider that is asked first.
    std::vector<TroubleView> troubles(const settings::AppConfig& config,
                                      std::string_view active) const;
    // Returns whether the latest requests got no answer, and no model was changed or has passed a
    // test since.
    bool requests_fail(const settings::AppConfig& config) const;
    std::optional<core::UtcTime> last_answer_at(std::string_view provider_id) const;
    // Returns the models that have answered since the last call.
    std::vector<ModelAnswer> take_answers();

private:
    struct State {
        std::map<std::string, TroubleView, std::less<>> troubles;  // by the provider's id
        std::map<std::string, core::UtcTime, std::less<>> answered_at;
        // By provider and model, until take_answers().
        std::map<std::pair<std::string, std::string>, core::UtcTime> new_answers;
        core::UtcTime any_answered_at{};  // when any provider answered last
        core::UtcTime unanswered_at{};    // when a request last ended without an answer
        core::UtcTime changed_at{};       // when the settings last changed who is asked, or how

        void forget(const std::string& provider_id);
    };

    const core::Clock& clock_;
    core::Guarded<State> state_;
};

// Stores that these models work, so that their old errors don't come back when the program starts
// again. Waits for files.
core::Result<void> end_stored_errors(settings::ConfigStore& config_store, Stores& stores,
                                     const std::vector<ModelAnswer>& answers);

}  // namespace ravo::policy
