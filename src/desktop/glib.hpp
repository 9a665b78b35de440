// Owners for the objects and texts that GLib returns.
#pragma once

#include <glib-object.h>

#include <memory>

namespace ravo::desktop {

struct Unref {
    void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using Object = std::unique_ptr<T, Unref>;

struct Free {
    void operator()(void* memory) const { g_free(memory); }
};
using Text = std::unique_ptr<char, Free>;

struct FreeError {
    void operator()(GError* error) const { g_error_free(error); }
};
using Failure = std::unique_ptr<GError, FreeError>;

}  // namespace ravo::desktop
