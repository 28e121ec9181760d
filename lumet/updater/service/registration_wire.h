#ifndef LUMET_UPDATER_SERVICE_REGISTRATION_WIRE_H_
#define LUMET_UPDATER_SERVICE_REGISTRATION_WIRE_H_

#include "ferry/public/wire/base_types.h"
#include "lumet/updater/service/records.h"

// The message format of a `RegistrationRequest`. Never change it: old and new browsers send such
// messages.
template <>
struct ferry::Record<updater::RegistrationRequest>
    : Fields<&updater::RegistrationRequest::app_id, &updater::RegistrationRequest::brand_code,
             &updater::RegistrationRequest::brand_path, &updater::RegistrationRequest::ap,
             &updater::RegistrationRequest::version,
             &updater::RegistrationRequest::existence_checker_path,
             &updater::RegistrationRequest::user_id, &updater::RegistrationRequest::ap_path,
             &updater::RegistrationRequest::ap_key, &updater::RegistrationRequest::version_path,
             &updater::RegistrationRequest::version_key, &updater::RegistrationRequest::install_id,
             &updater::RegistrationRequest::lang, &updater::RegistrationRequest::date_last_active,
             &updater::RegistrationRequest::date_last_roll_call,
             &updater::RegistrationRequest::install_date, &updater::RegistrationRequest::cohort,
             &updater::RegistrationRequest::cohort_name,
             &updater::RegistrationRequest::cohort_hint> {};

static_assert(ferry::Record<updater::RegistrationRequest>::kLayout.newest().num_bytes == 152);

#endif  // LUMET_UPDATER_SERVICE_REGISTRATION_WIRE_H_
