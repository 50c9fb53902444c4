import {
  type AgencyKey,
  agencyKey,
  TRACKED_AGENCIES,
  type TrackedAgency,
} from '../../../common/agencies/agencies';

export function enabledAgencyIds(switches: Record<AgencyKey, boolean>): TrackedAgency[] {
  return TRACKED_AGENCIES.filter((id) => switches[agencyKey(id)]);
}
