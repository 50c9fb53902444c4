import { expect, it } from 'vitest';
import {
  getAllWatchedRoots,
  getEnabledAgencies,
  parseAutoSubmitConfig,
  withMark,
  withoutMark,
} from './auto-submit-config';
import { submitLimitLines } from './submit-limits';

it('hands a mark down the tree until a folder is switched off, and a new mark takes that back', () => {
  const marked = withMark({}, 'C:\\photos', 'adobe', 30);
  const below = ['C:/photos/2024/may', 'C:/photos/2025', 'C:/Photos/2024', 'C:/photos-old/x'];
  const on = (config: typeof marked) => below.map((folder) => getEnabledAgencies(config, folder).length);
  expect(on(marked)).toEqual([1, 1, 0, 0]);
  const excluded = withoutMark(marked, 'C:/photos/2024', 'adobe');
  expect(on(excluded)).toEqual([0, 1, 0, 0]);
  expect(getAllWatchedRoots(excluded)).toEqual([{ folder: 'C:\\photos', agency: 'adobe', intervalMin: 30 }]);
  expect(on(withMark(excluded, 'C:/photos/2025', 'adobe', 30))).toEqual([0, 1, 0, 0]);
  expect(withMark(excluded, 'C:\\photos', 'adobe', 30)).toEqual(marked);
  expect(withoutMark(marked, 'C:\\photos', 'adobe')).toEqual({});
});

it.each(['', '[1', '{"/p":null}', '{"/p":{"adobe":{"enabled":true,"intervalMin":0}}}'])(
  'starts no timer for %j',
  (text) => {
    expect(getAllWatchedRoots(parseAutoSubmitConfig(text))).toEqual([]);
  },
);

it("tells of Shutterstock's limit only for the media types that are sent, and once for each", () => {
  const quota = { photo: { used: 0, cap: 500, remaining: 500 }, video: { used: 9, cap: 10, remaining: 1 } };
  const files = [{ name: 'a.MOV' }, { name: 'b.mp4' }, { name: 'c.webp' }];
  const lines = (mediaType: 'photo' | 'video') =>
    submitLimitLines('shutterstock', { limits: [{ mediaType, at: 'then' }], quota }, files);
  expect(lines('photo')).toEqual([{ mediaType: 'video', cap: 10, remaining: 1, selected: 2 }]);
  expect(lines('video')).toEqual([{ mediaType: 'video', at: 'then' }]);
});
