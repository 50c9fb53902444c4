import type { AgencyId } from '../../common/agencies/agencies';
import type { Agency } from './core/agency';

/** Each agency's folder is loaded when it is first needed: it brings a browser driver or a transfer client. */
const DOORS: Record<AgencyId, () => Promise<Agency>> = {
  dreamstime: async () => (await import('./dreamstime')).dreamstime,
  getty: async () => (await import('./getty')).getty,
  depositphotos: async () => (await import('./depositphotos')).depositphotos,
  pond5: async () => (await import('./pond5')).pond5,
  adobe: async () => (await import('./adobe')).adobe,
  shutterstock: async () => (await import('./shutterstock')).shutterstock,
};

export function loadAgency(id: AgencyId): Promise<Agency> {
  return DOORS[id]();
}
