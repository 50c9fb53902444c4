/** Places without a network: the nearest one of some 13,000, all inside the program. */
interface OfflinePlace {
  name: string;
  /** In English. */
  country: string;
}

/** Null when the place data cannot be loaded; the next call tries again. */
export async function findOfflinePlace(latitude: number, longitude: number): Promise<OfflinePlace | null> {
  loading ??= loadPlaces();
  const places = await loading.catch(() => null);
  if (!places) {
    loading = null;
    return null;
  }
  const point = pointOnGlobe(latitude, longitude);
  const index = places.byCell.get(cellAt(point)) ?? nearestTo(point, places.points);
  return { name: places.names[index]!, country: countryName(places.countryCodes[index]!) };
}

interface Places {
  names: string[];
  countryCodes: string[];
  /** Three coordinates a place. */
  points: Float64Array;
  byCell: Map<number, number>;
}

let loading: Promise<Places> | null = null;

/**
 * The package's own search gives up far from towns, or wanders off to another continent, so only its data is
 * used: one town for each cell of the globe that has any.
 */
async function loadPlaces(): Promise<Places> {
  const { getBaseDataCities } = await import('offline-geocode-city');
  const cells = Object.entries(getBaseDataCities());
  const points = new Float64Array(3 * cells.length);
  const byCell = new Map<number, number>();
  for (const [index, [name]] of cells.entries()) {
    const centre = centreOfCell(name);
    points.set(centre, 3 * index);
    byCell.set(cellAt(centre), index);
  }
  return {
    names: cells.map(([, place]) => String(place[0])),
    countryCodes: cells.map(([, place]) => CORRECTED_CODES[String(place[1])] ?? String(place[1])),
    points,
    byCell,
  };
}

/** The data files Afghanistan under Åland, and has codes of its own for regions that ISO counts elsewhere. */
const CORRECTED_CODES: Partial<Record<string, string>> = { AX: 'AF', XG: 'PS', XW: 'PS', XR: 'SJ' };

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

/** A point of a globe with radius 1, whose centre is the origin. */
type Point = [x: number, y: number, z: number];

function pointOnGlobe(latitude: number, longitude: number): Point {
  const [lat, lon] = [(latitude * Math.PI) / 180, (longitude * Math.PI) / 180];
  return [Math.cos(lat) * Math.cos(lon), Math.cos(lat) * Math.sin(lon), Math.sin(lat)];
}

function nearestTo([x, y, z]: Point, points: Float64Array): number {
  let nearest = 0;
  let best = -2;
  for (let i = 0; i < points.length; i += 3) {
    const closeness = x * points[i]! + y * points[i + 1]! + z * points[i + 2]!;
    if (closeness > best) {
      best = closeness;
      nearest = i / 3;
    }
  }
  return nearest;
}

/*
 * Cells follow the S2 scheme: the globe in a cube, each face quartered eight times. A cell's name is its face,
 * then a digit for each quartering along a Hilbert curve.
 */
const CELLS_A_SIDE = 2 ** 8;

function centreOfCell(name: string): Point {
  const digits = name.slice(2);
  let [i, j] = [0, 0];
  for (let level = digits.length - 1, size = 1; level >= 0; level--, size *= 2) {
    const right = digits[level] === '2' || digits[level] === '3';
    const up = digits[level] === '1' || digits[level] === '2';
    if (!up) {
      if (right) [i, j] = [size - 1 - i, size - 1 - j];
      [i, j] = [j, i];
    }
    i += right ? size : 0;
    j += up ? size : 0;
  }
  const face = Number(name[0]);
  if (face % 2 === 1) [i, j] = [j, i];

  const [u, v] = [toFace((i + 0.5) / CELLS_A_SIDE), toFace((j + 0.5) / CELLS_A_SIDE)];
  const onCube: Point[] = [
    [1, u, v],
    [-u, 1, v],
    [-u, -v, 1],
    [-1, -v, -u],
    [v, -1, -u],
    [v, u, -1],
  ];
  const [x, y, z] = onCube[face]!;
  const length = Math.hypot(x, y, z);
  return [x / length, y / length, z / length];
}

/** A number for the cell that holds the point. */
function cellAt([x, y, z]: Point): number {
  const largest = Math.max(Math.abs(x), Math.abs(y), Math.abs(z));
  const face = [x, y, z, -x, -y, -z].indexOf(largest);
  const onFace = [
    [y / x, z / x],
    [-x / y, z / y],
    [-x / z, -y / z],
    [z / x, y / x],
    [z / y, -x / y],
    [-y / z, -x / z],
  ];
  const [i, j] = onFace[face]!.map((u) => Math.min(CELLS_A_SIDE - 1, Math.floor(fromFace(u) * CELLS_A_SIDE)));
  return (face * CELLS_A_SIDE + i!) * CELLS_A_SIDE + j!;
}

/** The scheme stretches its cells so that all cover about the same area of the globe. */
function toFace(s: number): number {
  return s >= 0.5 ? (4 * s * s - 1) / 3 : (1 - 4 * (1 - s) * (1 - s)) / 3;
}

function fromFace(u: number): number {
  return u >= 0 ? Math.sqrt(1 + 3 * u) / 2 : 1 - Math.sqrt(1 - 3 * u) / 2;
}
