#include "net/maker.h"

namespace vembra::net {

Maker const& maker()
{
    static Maker const maker {VEMBRA_PORTAL, VEMBRA_UPDATE_DOMAIN, VEMBRA_UPDATE_KEY};
    return maker;
}

} // namespace vembra::net
