import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  type Address,
  clearGeocodeCache,
  extractGps,
  isNoFixPosition,
  parseStoredCoords,
  resolveFolderGps,
  resolveLocationForCoords,
  reverseGeocode,
} from './geocoding';

/** Stands in for the service: answers by zoom, and notes what it was asked. */
let answers: Record<string, { status?: number; address?: Address; body?: string }>;
let asked: { url: string; agent?: string }[];
let service: Server;

beforeEach(async () => {
  answers = {};
  asked = [];
  service = createServer((request, response) => {
    const url = new URL(request.url ?? '', 'http://localhost');
    asked.push({ url: url.pathname + url.search, agent: request.headers['user-agent'] });
    const { status = 200, address, body } = answers[url.searchParams.get('zoom') ?? ''] ?? { status: 500 };
    response.writeHead(status).end(body ?? JSON.stringify({ address }));
  });
  await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve));
  vi.stubEnv('CVO_NOMINATIM_URL', `http://127.0.0.1:${(service.address() as AddressInfo).port}`);
});

afterEach(async () => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  vi.unstubAllEnvs();
  clearGeocodeCache();
  service.closeAllConnections();
  await new Promise((resolve) => service.close(resolve));
});

/** Leaves out the second between two requests. */
function hurry(): void {
  const { setTimeout } = globalThis;
  const withoutPause = (run: () => void, ms?: number) => setTimeout(run, ms === 1000 ? 0 : ms);
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(withoutPause as typeof setTimeout);
}

describe('one look-up', () => {
  it('asks once for a place and remembers the answer by zoom', async () => {
    answers['18'] = {
      address: { road: 'Main St', city: 'Cusco', state: 'Cusco', country: 'Perú', suburb: '中環' },
    };
    const result = await reverseGeocode(-13.53, -71.97);
    expect(result?.addressKeywords).toEqual(['Main St', 'Cusco', 'Perú']);
    expect(await reverseGeocode(-13.5301, -71.9702)).toEqual(result);
    expect(asked).toEqual([
      {
        url: '/reverse?format=json&lat=-13.53&lon=-71.97&zoom=18&addressdetails=1&accept-language=en',
        agent: 'Corvalo/1.0',
      },
    ]);
    expect(await reverseGeocode(-13.53, -71.97, 6)).toBeNull();
    expect(asked).toHaveLength(2);
  });

  it.each([
    ['an error', { status: 500 }],
    ['no JSON', { body: '<html>' }],
    ['no address', { body: '{"error":"Unable to geocode"}' }],
  ])('does not remember %s', async (_case, answer) => {
    hurry();
    answers['18'] = answer;
    expect(await reverseGeocode(1, 2)).toBeNull();
    expect(await reverseGeocode(1, 2)).toBeNull();
    expect(asked).toHaveLength(2);
  });

  it('asks once a second at most, whoever asks, and once for photos of one place', async () => {
    answers['18'] = { address: { city: 'Cusco' } };
    const times: number[] = [];
    service.on('request', () => times.push(performance.now()));
    await Promise.all([1, 1, 2, 3].map((lat) => reverseGeocode(lat, 2)));
    expect(times).toHaveLength(3);
    expect(Math.min(times[1]! - times[0]!, times[2]! - times[1]!)).toBeGreaterThan(990);
  });

  it('leaves a service alone that twice has not answered', async () => {
    hurry();
    vi.useFakeTimers({ toFake: ['performance'] });
    let isSilent = true;
    service.prependListener('request', ({ socket }) => isSilent && socket.destroy());
    const askedAfter = async (lookUps: number) => {
      for (let at = 0; at < lookUps; at++) expect(await reverseGeocode(1, 2)).toBeNull();
      return asked.length;
    };
    expect(await askedAfter(3)).toBe(2);
    vi.advanceTimersByTime(60_000);
    expect(await askedAfter(2)).toBe(3);
    vi.advanceTimersByTime(60_000);
    // An error is an answer.
    isSilent = false;
    expect(await askedAfter(3)).toBe(6);
    isSilent = true;
    expect(await askedAfter(3)).toBe(8);
  });

  it('waits longer each time it is told to slow down, and gives up after three', async () => {
    answers['18'] = { status: 429 };
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const timers = vi.spyOn(globalThis, 'setTimeout');

    const lookUp = reverseGeocode(1, 2);
    for (const [attempt, pause] of [2000, 4000, 6000].entries()) {
      while (!timers.mock.calls.some(([, ms]) => ms === pause)) await new Promise(setImmediate);
      expect(asked).toHaveLength(attempt + 1);
      vi.advanceTimersByTime(pause);
    }
    expect(await lookUp).toBeNull();
    expect(asked).toHaveLength(3);
  });
});

describe('a location', () => {
  beforeEach(hurry);

  it.each<[string, Address | undefined, Address | undefined, string, string[]]>([
    [
      'joins the city of the coarse look with the street of the fine one',
      { city: 'Cusco', country: 'Peru' },
      { road: 'Main St', city: 'cusco', village: 'San Blas', country: 'Peru' },
      'Cusco, Peru',
      ['Cusco', 'Main St', 'Peru'],
    ],
    [
      'names the village, not the town that gives its district the name',
      { village: 'Montlebon', municipality: 'Pontarlier', country: 'France' },
      undefined,
      'Montlebon, France',
      ['Montlebon'],
    ],
    [
      'has the village among the keywords of a region',
      { state: 'Franche-Comté', country: 'France' },
      { village: 'Montlebon', municipality: 'Pontarlier', country: 'France' },
      'Franche-Comté, France',
      ['Franche-Comté', 'Montlebon', 'France'],
    ],
    [
      'goes past districts up to the city',
      { city: 'Dongcheng District', state: 'Beijing', country: 'China' },
      undefined,
      'Beijing, China',
      ['Beijing'],
    ],
    [
      'takes a district where there is nothing else',
      { county: 'Lake District', country: 'England' },
      undefined,
      'Lake District, England',
      ['Lake District'],
    ],
    [
      'names a city state once',
      { city: 'Singapore', country: 'Singapore' },
      { city: 'Singapore', country: 'Singapore' },
      'Singapore',
      ['Singapore'],
    ],
    [
      'does with the fine look alone',
      undefined,
      { town: 'Pisac', country: 'Peru' },
      'Pisac, Peru',
      ['Pisac', 'Peru'],
    ],
    [
      'reads Vietnamese',
      { city: 'Thủ Đức', country: 'Vietnam' },
      { road: 'Đường Võ Văn Ngân', city: 'Thủ Đức', country: 'Vietnam' },
      'Thủ Đức, Vietnam',
      ['Thủ Đức', 'Đường Võ Văn Ngân', 'Vietnam'],
    ],
    ['leaves out names in other scripts', { city: '東京', country: 'Japan' }, undefined, 'Japan', []],
  ])('%s', async (_case, coarse, fine, location, keywords) => {
    if (coarse) answers['6'] = { address: coarse };
    if (fine) answers['18'] = { address: fine };
    expect(await resolveLocationForCoords(1, 2)).toEqual({ location, keywords });
  });

  it.each([
    [22.2759, 114.1455, 'Hong Kong', ['Hong Kong']],
    [34.53, 69.17, 'Kabul, Afghanistan', ['Kabul']],
    [-33.92, 18.42, 'Cape Town, South Africa', ['Cape Town']],
  ])(
    'comes from the places inside the program without a network: %d, %d',
    async (lat, lon, location, keywords) => {
      vi.stubEnv('CVO_NOMINATIM_URL', '');
      expect(await resolveLocationForCoords(lat, lon)).toEqual({ location, keywords });
      expect(asked).toEqual([]);
    },
  );
});

it.each([
  ['22.3193, 114.1694', { lat: 22.3193, lon: 114.1694 }],
  ['0,0', { lat: 0, lon: 0 }],
  ['-90, 180 east', { lat: -90, lon: 180 }],
  ['1,2,3', null],
  ['1,', null],
  ['91, 0', null],
  ['0, 181', null],
  ['', null],
  [undefined, null],
])('stored coordinates %j', (text, coords) => {
  expect(parseStoredCoords(text)).toEqual(coords);
});

it('tells no fix from places on the equator and the prime meridian', () => {
  expect([
    isNoFixPosition(0, 0),
    isNoFixPosition(-0, -0),
    isNoFixPosition(0, 12.5),
    isNoFixPosition(-33, 0),
  ]).toEqual([true, true, false, false]);
});

describe('a folder', () => {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'geocoding-'));
    vi.stubEnv('CVO_NOMINATIM_URL', '');
  });
  afterEach(() => rmSync(folder, { recursive: true, force: true }));

  async function picture(name: string, lat?: string, lon?: string): Promise<string> {
    const image = sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } });
    const gps = {
      GPSLatitudeRef: 'N',
      GPSLatitude: lat ?? '',
      GPSLongitudeRef: 'E',
      GPSLongitude: lon ?? '',
    };
    const path = join(folder, name);
    await (lat ? image.withExif({ IFD3: gps }) : image).jpeg().toFile(path);
    return path;
  }

  it('has the position of its first picture with one, before any stored one', async () => {
    const stored = { lat: -33.92, lon: 18.42 };
    writeFileSync(join(folder, 'notes.txt'), '');
    await picture('a.jpg');
    const noFix = await picture('b.jpg', '0/1 0/1 0/1', '0/1 0/1 0/1');
    expect(await extractGps(noFix)).toBeNull();
    expect(await resolveFolderGps(folder)).toBeNull();
    expect((await resolveFolderGps(folder, noFix, 6, 18, stored))?.location).toBe('Cape Town, South Africa');

    const kabul = await picture('c.JPG', '34/1 32/1 0/1', '69/1 10/1 0/1');
    expect(await extractGps(kabul)).toEqual({
      lat: expect.closeTo(34.533, 2),
      lon: expect.closeTo(69.167, 2),
    });
    expect((await resolveFolderGps(folder, undefined, 6, 18, stored))?.location).toBe('Kabul, Afghanistan');
    expect(await resolveFolderGps(join(folder, 'gone'))).toBeNull();
  });
});
