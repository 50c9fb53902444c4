/*
 * Checks what useAgencyOffer reports for a given view and selection: how many files can go,
 * whether AI work blocks the agency, and whether a rejected file deserves a mention. The hook
 * reads the screen store, so each test fills that first and renders afterwards.
 */
import { expect, it } from 'vitest';
import { fileAt, inPage } from '../../../tests/page/test-page';
import { screen } from '../workspace/state/screen-state';
import { useAgencyOffer } from './submit-source';

// In a search the files themselves decide: one marked file of three leaves two to send, while two
// marked of two leave none and block the agency.
it.each([
  ['one AI-generated photo among the hits of a search', [true, false, false], { count: 2, isBlocked: false }],
  ['nothing else there', [true, true], { count: 0, isBlocked: true }],
])('an agency that takes no AI work, with %s', (_case, marks, expected) => {
  const shownFiles = marks.map((aiGenerated, at) => fileAt(`/p/${at}.jpg`, { aiGenerated }));
  screen.set({ leftTab: 'search', shownFiles });
  expect(inPage().render(() => useAgencyOffer('getty')).result.current).toMatchObject(expected);
});

const rejected = fileAt('/p/rejected.jpg', { adobeStatus: 3, adobeApproval: 'rejected' });
const onSale = fileAt('/p/sale.jpg', { adobeStatus: 3, adobeApproval: 'approved' });
const unsent = fileAt('/p/unsent.jpg');

// In the first case the selection hides the unsent file from the count; in the second there is no
// selection, so the view counts.
it.each([
  ['nothing else is chosen', [rejected, unsent], [rejected.path]],
  ['nothing in view is left to send', [rejected, onSale], []],
])('a rejected file is spoken of where %s', (_case, shownFiles, chosen) => {
  // Renders anew at each call, so the second check sees the changed store.
  const isSpokenOf = () => inPage().render(() => useAgencyOffer('adobe')).result.current.hasRejected;
  screen.set({ leftTab: 'workspaces', shownFiles, selection: new Set(chosen) });
  expect(isSpokenOf()).toBe(true);
  // Without a selection the unsent file counts again, and one sendable file is enough to silence
  // the mention.
  screen.set({ shownFiles: [rejected, unsent], selection: new Set() });
  expect(isSpokenOf()).toBe(false);
});

// Nothing is left to send here either, but the AI mark alone would keep the file back, so its
// rejection is not what stands in the way.
it('a rejected file that could not go again anyway is not spoken of', () => {
  const generated = fileAt('/p/ai.jpg', { gettyStatus: 3, gettyApproval: 'rejected', aiGenerated: true });
  screen.set({ leftTab: 'workspaces', shownFiles: [generated], selection: new Set() });
  expect(inPage().render(() => useAgencyOffer('getty')).result.current.hasRejected).toBe(false);
});
