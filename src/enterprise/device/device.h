#pragma once

#include "enterprise/control_plane.h"
#include "enterprise/device/enrolment.h"
#include "enterprise/device/key_leases.h"
#include "enterprise/device/surroundings.h"
#include "enterprise/policy_sync.h"

#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

namespace vembra::enterprise {

class DeviceIdentity;

// What a lease's key is sealed with besides: it opens for the device, the space and the epoch that it was made for.
std::string lease_associated_data(protocol::HpkeWrappedOrgDbKeyLease const&);
std::string lease_associated_data(protocol::HpkeWrappedSpaceDekLease const&);

// This installation as an organisation knows it. One object serves all threads of a program; its calls wait for the
// control plane.
class Device {
public:
    Device(storage::Storage&, std::shared_ptr<KeyLeases>, std::shared_ptr<net::HttpClient>, DeviceSurroundings);

    // The control plane that this device is set up with, told with each request what the device is.
    Result<ControlPlane> control_plane() const;
    // The same for what is asked or said about a vault. Another organisation's doesn't hear of it.
    Result<ControlPlane> control_plane_of(VaultId const&) const;
    TrustAnchors const& anchors() const { return m_around.anchors; }
    KeyLeases& leases() const { return *m_leases; }
    bool is_managed() const { return is_managed_device(m_around.management_file); }

    // Enrols at the control plane that the device's management names: the organisation's policy and keys come from
    // there, and again with each later enrolment. False when no management names one.
    Result<bool> load_mdm_enrollment(std::stop_token = {});

private:
    ControlPlane::Posture posture(bool is_managed) const;
    std::filesystem::path data_folder() const;
    Result<protocol::DeviceEnrollResponse> enrol(
        MdmEnrollmentConfig const&, DeviceIdentity const&, std::string const& device_id, std::stop_token) const;
    Result<void> take_over(MdmEnrollmentConfig const&, DeviceIdentity const&, std::string const& device_id,
        protocol::DeviceEnrollResponse const&);

    storage::Storage& m_storage;
    std::shared_ptr<KeyLeases> m_leases;
    std::shared_ptr<net::HttpClient> m_client;
    DeviceSurroundings m_around;
    std::mutex m_enrolling;
};

} // namespace vembra::enterprise
