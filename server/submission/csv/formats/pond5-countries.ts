import { groupBy } from '../../../../common/group-by';
import { COUNTRY_NAME_TO_ISO2, toIso2Country } from './country-codes';
import { POND5_COUNTRIES } from './pond5-country-names';

/** Pond5's spelling of a country, or empty: its import takes an empty cell and refuses a name it does not know. */
export function normalizePond5Country(country: string): string {
  const key = countryKey(country);
  return NAMES_BY_KEY.get(key) ?? POND5_COUNTRY_ALIASES.get(key) ?? OTHER_NAMES.get(key) ?? '';
}

/** Case, blanks, punctuation and accents never matter. */
function countryKey(name: string): string {
  return name
    .normalize('NFD')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '');
}

const NAMES_BY_KEY = new Map(POND5_COUNTRIES.map((name) => [countryKey(name), name]));

const NAMES_BY_CODE = new Map(groupBy(POND5_COUNTRIES, toIso2Country));

/** "Slovakia" for its "Slovak Republic": every known name of a country for which Pond5 has exactly one. */
const OTHER_NAMES = new Map(
  [...COUNTRY_NAME_TO_ISO2].map(([name, code]) => {
    const names = NAMES_BY_CODE.get(code);
    return [countryKey(name), names?.length === 1 ? names[0] : undefined];
  }),
);

/** Everyday and geocoder spellings, by key. */
const POND5_COUNTRY_ALIASES: ReadonlyMap<string, string> = new Map([
  ['prc', 'China, Peoples Rep'],
  ['us', 'United States'],
  ['uk', 'United Kingdom'],
  ['greatbritain', 'United Kingdom'],
  ['britain', 'United Kingdom'],
  ['unitedkingdomofgreatbritainandnorthernireland', 'United Kingdom'],
  ['koreasouth', 'South Korea'],
  ['koreanorth', 'North Korea'],
  ['vietnamese', 'Vietnam'],
  ['cnmi', 'Northern Marianas'],
  ['hongkongsar', 'HongKong'],
  ['taiwanprovinceofchina', 'Taiwan'],
]);
