import type { AgencyId } from '../../common/agencies/agencies';
import type { Agency } from './core/agency';

/** Each agency's folder is loaded when it is first needed: it brings a browser driver or a transfer client. */
const DOORS: Partial<Record<AgencyId, () => Promise<Agency>>> = {};

/** An agency without a folder has a record that can do nothing. */
export async function loadAgency(id: AgencyId): Promise<Agency> {
  return (await DOORS[id]?.()) ?? { id };
}
