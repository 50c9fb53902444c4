/* Places without a network, from data inside the program. */
import { countryCodeAt, countryName, loadBorders } from './borders';
import { findTown } from './towns';

interface OfflinePlace {
  /** Empty in a country without towns. */
  name: string;
  /** In English. */
  country: string;
}

/** Null when the place data cannot be loaded; the next call tries again. */
export async function findOfflinePlace(latitude: number, longitude: number): Promise<OfflinePlace | null> {
  try {
    const borders = await loadBorders();
    const country = countryCodeAt(borders, latitude, longitude);
    const town = await findTown(
      latitude,
      longitude,
      country,
      (...point) => countryCodeAt(borders, ...point) === country,
    );
    // At sea the nearest town decides.
    const code = country ?? town?.country;
    return code ? { name: town?.name ?? '', country: countryName(code) } : null;
  } catch {
    return null;
  }
}

/** The country alone, for which the towns are loaded only at sea. Empty when there is none. */
export async function findOfflineCountry(latitude: number, longitude: number): Promise<string> {
  const borders = await loadBorders().catch(() => null);
  const code = borders && countryCodeAt(borders, latitude, longitude);
  return code ? countryName(code) : ((await findOfflinePlace(latitude, longitude))?.country ?? '');
}
