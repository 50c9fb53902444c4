import { afterEach, describe, expect, it, vi } from 'vitest';
import type { ReleaseModel } from '../../../common/releases/models';
import { EMPTY_MODEL } from '../../../common/releases/models';
import { composeBlankSpecimen, composeReleaseDocument } from './document/compose';
import { splitReleaseDate } from './document/release-template';
import { suggestEthnicities } from './ethnicities';
import { nameInitials, needsGuardian } from './model-rules';
import { portraitCropRect } from './portrait';
import { strokesToPath } from './signature';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

describe('the document', () => {
  const MARKUP = '"><script>A & B</script>';
  const creator = { fullLegalName: MARKUP, email: MARKUP, versionMarker: MARKUP, signaturePath: MARKUP };
  const shoot = { purpose: MARKUP, shootDate: MARKUP, shootCountry: MARKUP, shootStateProvince: MARKUP };
  const parse = (html: string) => new DOMParser().parseFromString(html, 'text/html');

  it('prints whatever was typed as text, on a sheet for each model', async () => {
    const texts = Object.keys(EMPTY_MODEL).map((name) => [name, MARKUP]);
    const model = { ...Object.fromEntries(texts), ethnicities: [MARKUP, 'Thai'], profileImage: '' };
    const other = { ...model, gender: 'Others', genderOther: 'Non-binary' };
    const page = parse(await composeReleaseDocument([model, other], creator, shoot));
    expect(page.querySelector('script')).toBeNull();
    expect(page.querySelectorAll('.page > .colL + .colR')).toHaveLength(2);
    expect(page.body.textContent).toContain(
      `Sex / Gender identity:Non-binaryRace / Ethnicity:${MARKUP}, Thai`,
    );
  });

  it('is signed on the local day', async () => {
    vi.stubEnv('TZ', 'Asia/Hong_Kong');
    vi.setSystemTime('2026-06-04T23:00:00Z');
    const page = parse(await composeReleaseDocument([EMPTY_MODEL as ReleaseModel], creator, shoot));
    expect(page.querySelector('.signed')?.textContent).toContain('MonthJuneDay5Year2026');
  });

  it('carries no signature as a specimen', () => {
    expect(parse(composeBlankSpecimen(creator)).querySelector('.signature svg')).toBeNull();
  });

  it.each(['2026-13-05', 'June 2026'])('prints %s whole', (text) => {
    expect(splitReleaseDate(text)).toEqual({ month: text, day: '', year: '' });
  });
});

it.each([
  [
    [
      [
        [0, 40],
        [50, 0],
        [150, 60],
      ],
    ],
    'M72.5 25.7Q100.8 3.0 129.2 20.0L157.5 37.0',
  ],
  [
    [
      [
        [0, 9],
        [50, 9],
        [100, 9],
      ],
      [[900, 900]],
    ],
    'M3.0 18.9Q115.0 18.9 171.0 18.9L227.0 18.9',
  ],
  [[[[5, 5]]], ''],
])('fits the strokes %j into the box, without the taps', (strokes, path) => {
  expect(strokesToPath(strokes.map((stroke) => stroke.map(([x = 0, y = 0]) => ({ x, y }))))).toBe(path);
});

it.each([
  [0, 759],
  [500, 0],
  [-500, 1517],
])('keeps a portrait that is dragged by %i within the picture', (x, left) => {
  const crop = portraitCropRect({ width: 4000, height: 3000, zoom: 1, x, y: 40 });
  expect(Object.values(crop).map(Math.round)).toEqual([left, 0, 2483, 3000]);
});

it.each([
  ['2008-03-15', '2026-03-14', true],
  ['2008-03-15', '2026-03-15', false],
  ['1980-01-01', '2026-13-01', true],
  ['2020-01-01', '', false],
  ['unknown', '2026-03-14', false],
])('born %s, shot %s: guardian %s', (born, shot, expected) => {
  expect(needsGuardian(born, shot)).toBe(expected);
});

it('takes initials of whole characters, and offers no ethnicity twice', () => {
  expect(['  ', 'ada de luca', '𠮷田'].map(nameInitials)).toEqual(['?', 'AL', '𠮷']);
  expect(suggestEthnicities(' ASIAN', ['Asian'])).toHaveLength(6);
});
