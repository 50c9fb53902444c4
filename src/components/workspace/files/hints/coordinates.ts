export interface Coordinates {
  lat: number;
  lon: number;
}

/** Reads what maps and cameras put on the clipboard: "25.63, 100.21" or 25°37'52"N 100°12'53"E. */
export function parseCoordinates(text: string | null | undefined): Coordinates | null {
  const trimmed = withPoints(text?.trim() ?? '');
  const found = trimmed.includes('°') ? parseDms(trimmed) : parseDecimalPair(trimmed);
  return found && Math.abs(found.lat) <= 90 && Math.abs(found.lon) <= 180 ? found : null;
}

const COMMA_IN_DIGITS = /(?<=\d),(?=\d)/g;

/** Most languages of Europe write "48,85° N, 2,35° E" and "48,85, 2,35". Yet "4,5" are two numbers. */
function withPoints(text: string): string {
  const areDecimal = text.includes('°') || text.match(COMMA_IN_DIGITS)?.length === 2;
  return areDecimal ? text.replace(COMMA_IN_DIGITS, '.') : text;
}

const NUMBER = String.raw`\d+(?:\.\d+)?`;
const DMS_PART = new RegExp(
  String.raw`(${NUMBER})\s*°(?:\s*(${NUMBER})\s*')?(?:\s*(${NUMBER})\s*")?\s*([NSEW])`,
  'gi',
);

/** Each part names its own direction, so their order does not matter. */
function parseDms(text: string): Coordinates | null {
  const straight = text.replace(/[′’]/g, "'").replace(/[″”]/g, '"');
  const parts = [...straight.matchAll(DMS_PART)].map(([, degrees, minutes = 0, seconds = 0, letter]) => {
    const magnitude = Number(degrees) + Number(minutes) / 60 + Number(seconds) / 3600;
    const direction = letter!.toUpperCase();
    return { isLatitude: /[NS]/.test(direction), value: /[SW]/.test(direction) ? -magnitude : magnitude };
  });
  const latitude = parts.find(({ isLatitude }) => isLatitude);
  const longitude = parts.find(({ isLatitude }) => !isLatitude);
  return parts.length === 2 && latitude && longitude ? { lat: latitude.value, lon: longitude.value } : null;
}

const DECIMAL_PAIR = new RegExp(
  String.raw`^([+-]?${NUMBER})\s*([NS]?)[^\d.+\-NSEW]+([+-]?${NUMBER})\s*([EW]?)$`,
  'i',
);

function parseDecimalPair(text: string): Coordinates | null {
  const match = DECIMAL_PAIR.exec(text);
  if (!match) return null;
  const [, lat, northOrSouth, lon, eastOrWest] = match;
  return { lat: signed(lat!, northOrSouth!), lon: signed(lon!, eastOrWest!) };
}

/** A letter outweighs a sign. */
function signed(number: string, letter: string): number {
  const value = Number(number);
  if (letter === '') return value;
  return /[SW]/i.test(letter) ? -Math.abs(value) : Math.abs(value);
}
