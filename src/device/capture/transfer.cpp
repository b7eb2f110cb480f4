#include "device/capture/transfer.h"

using namespace devicedriver;

bool TransferSettings::IsSupported() const
{
    return facts.IsNetwork() || facts.Interface() == interface::multicast;
}

void TransferSettings::Apply(const Settings &next)
{
    if (next == settings) return;
    Require(IsSupported(), error::notSupported);
    Require(next.imageDelay <= longestTime && next.packetInterval <= longestTime);
    Require(connected && Send(next), error::unspecified);
    settings = next;
}

bool TransferSettings::Send(const Settings &next)
{
    TransferParameters record{.imageDelay = next.imageDelay, .packetInterval = next.packetInterval};
    return Attempt([&] { driver.Control(Request::TransferParameters, record); });
}
