/* Countries by their borders, under the names that the agencies know. */

type Borders = typeof import('@rapideditor/country-coder');

let loading: Promise<Borders> | undefined;

/** Loaded at first use: most starts need no borders. After a failure the next call tries again. */
export async function loadBorders(): Promise<Borders> {
  loading ??= import('@rapideditor/country-coder');
  return loading.catch((error) => {
    loading = undefined;
    throw error;
  });
}

/** These go by who holds a region. Agencies and their buyers keep to the United Nations. */
const CRIMEA = 'Q7835';
/** A line along a circle of latitude. */
const WESTERN_SAHARA_BELOW = 27 + 2 / 3;

/** The ISO code; undefined at sea and where no country is recognised. */
export function countryCodeAt(borders: Borders, latitude: number, longitude: number): string | undefined {
  const point: [number, number] = [longitude, latitude];
  // Else Puerto Rico would be the United States, and Hong Kong China.
  const code = borders.iso1A2Code(point, { level: 'territory' }) ?? undefined;
  if (code === 'RU' && borders.isIn(point, CRIMEA)) return 'UA';
  if (code === 'MA' && latitude < WESTERN_SAHARA_BELOW) return 'EH';
  // Ceuta and Melilla have a code, but no list of countries has them.
  return code === 'EA' ? 'ES' : code;
}

const KM_PER_DEGREE = 111.2;

/** The countries within this distance, as a square, the one at the point included. */
export function countryCodesAround(
  borders: Borders,
  latitude: number,
  longitude: number,
  km: number,
): string[] {
  const north = km / KM_PER_DEGREE;
  const east = north / Math.max(0.01, Math.cos((latitude * Math.PI) / 180));
  return borders.iso1A2Codes([longitude - east, latitude - north, longitude + east, latitude + north]);
}

const countryNames = new Intl.DisplayNames('en', { type: 'region' });

/** The platform's names of these are made for menus ("Congo - Kinshasa"), and stand in no agency's list. */
const PLAIN_NAMES: Partial<Record<string, string>> = {
  CD: 'Democratic Republic of the Congo',
  CG: 'Republic of the Congo',
  CI: "Côte d'Ivoire",
  GS: 'South Georgia and the South Sandwich Islands',
  HM: 'Heard Island and McDonald Islands',
  MM: 'Myanmar',
  PN: 'Pitcairn',
  PS: 'Palestine',
  UM: 'United States Minor Outlying Islands',
  VC: 'Saint Vincent and the Grenadines',
  VI: 'United States Virgin Islands',
};

/** The name becomes a file's country, which the agencies' CSV files look up by its exact spelling. */
export function countryName(code: string): string {
  const name = PLAIN_NAMES[code] ?? countryNames.of(code) ?? code;
  return name
    .replace(/ SAR China$/, '')
    .replace(/^St\. /, 'Saint ')
    .replace(' & ', ' and ');
}
