#include "storage/program/device_id.h"

#include "protocol/hlc.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

namespace vembra::storage {

Result<std::string> get_or_create_device_id(Storage& storage)
{
    constexpr std::string_view KEY = "device_id";
    if (auto known = TRY(get_setting(storage, KEY)))
        return std::move(*known);
    // Another program may have made one since; the write lock settles whose it is.
    return storage.write_system([&](Connection& system) -> Result<std::string> {
        if (auto known = TRY(get_setting(system, KEY)))
            return std::move(*known);
        std::string made = protocol::generate_device_id();
        TRY(set_setting(system, KEY, made));
        return made;
    });
}

} // namespace vembra::storage
