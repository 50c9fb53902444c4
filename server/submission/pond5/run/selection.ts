/* Ticks clips one by one, by what Pond5 itself lists of them. Its Submit acts only on the page that shows. */
import type { Page } from 'puppeteer-core';
import { type Emit, emitBrowser } from '../../core/run-voice';
import { isPond5ClipComplete } from '../../csv/pond5-rows';
import { isLastPage, needsEditsPages, type Pond5Clip, tickClipCheckbox } from '../portal/listing';
import { MAX_PER_PAGE } from '../portal/urls';
import type { Pond5Run } from './run-state';

interface Selection {
  selected: number;
  skippedIncomplete: number;
}

/** Of the run's own clips. */
export async function selectCompleteClips(page: Page, run: Pond5Run): Promise<Selection> {
  const { emit, signal, options } = run;
  const counts = { selected: 0, skippedIncomplete: 0 };
  const unseen = new Set(run.targetClipIds);
  let pages = 0;
  for await (const clips of needsEditsPages(page, options.files, signal)) {
    pages++;
    for (const clip of clips.filter(({ clipId }) => unseen.delete(clipId))) {
      if (!isPond5ClipComplete(clip)) {
        say(
          emit,
          `${clip.originalFilename}: skipped — metadata incomplete (needs title, description, and more than 20 keywords)`,
        );
      }
      await tickIfComplete(page, clip, counts, emit);
    }
    // A further page would only cost the ticks.
    if (unseen.size === 0) break;
  }
  if (counts.selected > 0 && pages > 1) {
    say(
      emit,
      `Selected clips span ${pages} listing pages — Pond5's Submit acts on the last page only; submit fewer files at once (≤ ${MAX_PER_PAGE}) or submit manually on Pond5.`,
    );
  }
  return counts;
}

/** Of all clips, on the first page that has a ready one. */
export async function selectReadyClips(
  page: Page,
  emit: Emit,
  signal: AbortSignal,
): Promise<Selection & { hasMorePages: boolean }> {
  const counts = { selected: 0, skippedIncomplete: 0 };
  for await (const clips of needsEditsPages(page, [], signal)) {
    for (const clip of clips) await tickIfComplete(page, clip, counts, emit);
    if (counts.selected > 0) return { ...counts, hasMorePages: !isLastPage(clips) };
  }
  return { ...counts, hasMorePages: false };
}

async function tickIfComplete(page: Page, clip: Pond5Clip, counts: Selection, emit: Emit): Promise<void> {
  if (isPond5ClipComplete(clip)) {
    if (await tickClipCheckbox(page, clip.clipId)) {
      counts.selected++;
      return;
    }
    say(emit, `${clip.originalFilename}: checkbox not found — not selected`);
  }
  counts.skippedIncomplete++;
}

function say(emit: Emit, message: string): void {
  emitBrowser(emit, message, 'select-batch');
}
