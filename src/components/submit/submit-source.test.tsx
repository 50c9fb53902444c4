import { expect, it } from 'vitest';
import { fileAt, inPage } from '../../../tests/page/test-page';
import { screen } from '../workspace/state/screen-state';
import { useAgencyOffer } from './submit-source';

it.each([
  ['one AI-generated photo among the hits of a search', [true, false, false], { count: 2, isBlocked: false }],
  ['nothing else there', [true, true], { count: 0, isBlocked: true }],
])('an agency that takes no AI work, with %s', (_case, marks, expected) => {
  const shownFiles = marks.map((aiGenerated, at) => fileAt(`/p/${at}.jpg`, { aiGenerated }));
  screen.set({ leftTab: 'search', shownFiles });
  expect(inPage().render(() => useAgencyOffer('getty')).result.current).toMatchObject(expected);
});
