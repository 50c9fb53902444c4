import { join } from 'node:path';
import { fetchFromCloud, isOnlyInCloud } from '../../../lib/entries';
import { type HttpAnswer, HttpFailure, httpRequest } from '../../../lib/http-client';
import { createFlights, createKeyedQueue } from '../../../lib/turns/one-flight';
import { sleep, within } from '../../../lib/waits';
import { readUserEntries } from '../../sources/scanner';
import { type Coordinates, isTaggedPicture, readGpsPosition } from '../embedded/embedded-tags';
import { findOfflinePlace } from './offline-places';

/* Turns GPS positions into "City, Country" and keywords of the address. Nothing here fails: it finds nothing. */

export interface ResolvedLocation {
  /** "City, Country", or whichever of the two is known. */
  location: string;
  keywords: string[];
}

interface GeoResult {
  addressKeywords: string[];
  rawAddress: Address;
}

/** The address of a Nominatim answer. */
export type Address = Partial<Record<string, string>>;

/** Cameras and drones that never found a satellite write 0, 0, a spot in the open sea. */
export function isNoFixPosition(lat: number, lon: number): boolean {
  return lat === 0 && lon === 0;
}

export async function extractGps(filePath: string): Promise<Coordinates | null> {
  const hasCome = isTaggedPicture(filePath) ? fetchFromCloud(filePath) : Promise.resolve();
  const position = await hasCome.then(() => readGpsPosition(filePath)).catch(() => null);
  return position && !isNoFixPosition(position.lat, position.lon) ? position : null;
}

/** Reads "lat, lon" as users store it for a folder; 0, 0 is a place like any other here. */
export function parseStoredCoords(value: string | null | undefined): Coordinates | null {
  const parts = (value ?? '').split(',').map(Number.parseFloat);
  const [lat, lon] = parts as [number, number];
  return parts.length === 2 && Math.abs(lat) <= 90 && Math.abs(lon) <= 180 ? { lat, lon } : null;
}

/** The location of a folder's first picture with a position (`preferFile` is asked first), else of `fallbackCoords`. */
export async function resolveFolderGps(
  folderPath: string,
  preferFile?: string | null,
  locationZoom?: number,
  keywordsZoom?: number,
  fallbackCoords?: Coordinates | null,
): Promise<ResolvedLocation | null> {
  const coords =
    (preferFile && (await extractGps(preferFile))) || (await findFolderGps(folderPath)) || fallbackCoords;
  return coords ? resolveLocationForCoords(coords.lat, coords.lon, locationZoom, keywordsZoom) : null;
}

/** One zoom does not serve both: the city wants a coarse look, the street a fine one. */
export async function resolveLocationForCoords(
  lat: number,
  lon: number,
  locationZoom = 6,
  keywordsZoom = 18,
): Promise<ResolvedLocation> {
  const coarse = await reverseGeocode(lat, lon, locationZoom);
  const fine = await reverseGeocode(lat, lon, keywordsZoom);
  const address = coarse?.rawAddress ?? fine?.rawAddress;
  if (!address) {
    const place = await findOfflinePlace(lat, lon);
    return describe(place?.name ?? '', place?.country ?? '', []);
  }
  const country = coarse?.rawAddress.country || fine?.rawAddress.country || '';
  return describe(pickCity(address), country, fine?.addressKeywords ?? []);
}

/** One online look-up. Only answers are remembered, so after a failure the next call asks again. */
export async function reverseGeocode(lat: number, lon: number, zoom = 18): Promise<GeoResult | null> {
  const key = `${zoom}:${lat.toFixed(3)},${lon.toFixed(3)}`;
  return lookups.get(key) ?? openLookups.join(key, () => lookUp(key, lat, lon, zoom));
}

async function lookUp(key: string, lat: number, lon: number, zoom: number): Promise<GeoResult | null> {
  if (performance.now() < restsUntil) return null;
  const address = await askNominatim(lat, lon, zoom).catch((error: Error) => error);
  unanswered = address instanceof HttpFailure ? unanswered + 1 : 0;
  if (unanswered >= 2) restsUntil = performance.now() + REST_MS;
  if (!address || address instanceof Error) return null;
  const result = buildGeoResult(address);
  lookups.set(key, result);
  return result;
}

function buildGeoResult(address: Address): GeoResult {
  const { road, quarter, suburb, city_district, city, town, village, state, country } = address;
  // Never two of them: each quarter of a Taiwanese city is a "village".
  const settlement = city || town || village;
  const parts = [road, quarter, suburb, city_district, settlement, state, country].filter(
    (text) => typeof text === 'string' && text !== '' && !NON_LATIN.test(text),
  );
  return { addressKeywords: [...new Set(parts as string[])], rawAddress: address };
}

export function clearGeocodeCache(): void {
  lookups.clear();
  unanswered = 0;
  restsUntil = 0;
}

/** By zoom and position, to about 100 m. */
const lookups = new Map<string, GeoResult>();
/** Photos of one place are often described side by side. */
const openLookups = createFlights<GeoResult | null>();

/** Where the service cannot be reached, no photo but the first waits for it. */
const REST_MS = 60_000;
let restsUntil = 0;
/** Look-ups in a row that got no answer, not even an error. */
let unanswered = 0;

const ATTEMPTS = 3;

async function askNominatim(lat: number, lon: number, zoom: number): Promise<Address | null> {
  // Set to another address for tests; set to nothing, only the offline places are used.
  const service = process.env.CVO_NOMINATIM_URL ?? 'https://nominatim.openstreetmap.org';
  if (service === '') return null;
  const query = new URLSearchParams({
    format: 'json',
    lat: decimalText(lat),
    lon: decimalText(lon),
    zoom: String(zoom),
    addressdetails: '1',
    'accept-language': 'en',
  });
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const answer = await requestInTurn(`${service}/reverse?${query}`, attempt);
    const body = await answer.text();
    if (answer.ok) return (JSON.parse(body) as { address?: Address } | null)?.address ?? null;
    if (answer.status !== 429) return null;
  }
  return null;
}

/** The service allows one request a second, over all look-ups, and blocks the address of who asks more. */
const PACE_MS = 1000;
/** After the first time that it says so. */
const SLOWER_MS = 2000;

const turns = createKeyedQueue();

function requestInTurn(url: string, attempt: number): Promise<HttpAnswer> {
  return new Promise((resolve, reject) => {
    turns.run('', async () => {
      const request = httpRequest(url, { headers: { 'User-Agent': 'Corvalo/1.0' }, timeoutMs: 10_000 });
      request.then(resolve, reject);
      const pause = request.then(
        ({ status }) => (status === 429 ? SLOWER_MS * attempt : PACE_MS),
        // Without a network nobody need wait.
        ({ sent }: HttpFailure) => (sent ? PACE_MS : 0),
      );
      const answered = await within(1.5 * PACE_MS, pause);
      if (answered.outcome === 'done') await sleep(answered.value);
    });
  });
}

/** Never 1e-7, which the service does not read. */
function decimalText(degrees: number): string {
  return String(Math.abs(degrees) < 1e-6 ? 0 : degrees);
}

/** Keywords and places are for agencies that take Latin letters. Most Vietnamese ones begin at U+1E00. */
const NON_LATIN = /[\u0250-\u1dff\u1f00-\uffff]/;
const PRINTABLE_LATIN = /^[ -\u024f\u1e00-\u1eff]+$/;

/**
 * Dense cities answer with one of their districts, and some cities stand only as state or province, so the
 * search goes upwards past the districts.
 */
function pickCity(address: Address): string {
  const candidates = ['city', 'town', 'village', 'municipality', 'county', 'state', 'province']
    .map((part) => address[part])
    .filter((text) => typeof text === 'string' && PRINTABLE_LATIN.test(text)) as string[];
  return candidates.find((name) => !/\bdistrict$/i.test(name.trim())) ?? candidates[0] ?? '';
}

function describe(city: string, country: string, addressKeywords: string[]): ResolvedLocation {
  const names = city === country ? [city] : [city, country];
  const keywords = new Map<string, string>();
  for (const keyword of [city, ...addressKeywords]) {
    const key = keyword.toLowerCase();
    if (keyword && !keywords.has(key)) keywords.set(key, keyword);
  }
  return { location: names.filter(Boolean).join(', '), keywords: [...keywords.values()] };
}

async function findFolderGps(folderPath: string): Promise<Coordinates | null> {
  const entries = await readUserEntries(folderPath).catch(() => []);
  const pictures = entries.map(({ name }) => name).filter(isTaggedPicture);
  for (const name of pictures.sort(new Intl.Collator().compare)) {
    const path = join(folderPath, name);
    const coords = (await isOnlyInCloud(path)) ? null : await extractGps(path);
    if (coords) return coords;
  }
  return null;
}
