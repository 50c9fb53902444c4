/*
 * A run wants the portal in English, and gives the contributor's own language back. What is owed stands in the
 * settings until the portal has confirmed it, so that the next run or approval check can finish after a crash.
 * Nothing here throws.
 */
import type { Page } from 'puppeteer-core';
import { GETTY_LANGUAGE_RESTORE_KEY as RESTORE_KEY } from '../../../common/settings-defaults';
import { errorText } from '../../lib/error-text';
import { deleteSetting, getSetting, setSetting } from '../../services/storage/settings';
import { log } from './portal/log';
import {
  asPreferences,
  type Channel,
  localeOf,
  type Preferences,
  patchPersistedCulture,
  readPreferences,
  throughPage,
  throughSavedCookies,
  writeCulture,
  writePreferences,
} from './portal/preferences';

interface LanguageTakeover {
  /** Empty when the account had none. */
  originalLocale: string;
  blob: Preferences;
}

function isEnglishLocale(locale = ''): boolean {
  return /^en(-|$)/i.test(locale);
}

/** Takes effect with the next page load. Nothing when nothing was changed. */
export async function takeoverLanguage(page: Page): Promise<LanguageTakeover | undefined> {
  const blob = await readPreferences(throughPage(page));
  if (!blob) return undefined;
  const originalLocale = localeOf(blob);
  if (isEnglishLocale(originalLocale)) {
    log(`language: portal already English (${originalLocale}) — no takeover`);
    return undefined;
  }
  try {
    // Before the cookie: there is no takeover without a way back.
    setSetting(RESTORE_KEY, JSON.stringify(blob));
  } catch (error) {
    log(`language: could not record pending restore, skipping takeover: ${errorText(error)}`);
    return undefined;
  }
  if (!(await writeCulture(page, 'en'))) {
    forgetRecord();
    return undefined;
  }
  log(`language: session taken to English for this run (was "${originalLocale || 'unset'}")`);
  return { originalLocale, blob };
}

/** Also works when a stop or the end of the program has closed the browser. */
export async function restoreLanguage(
  page: Page,
  takeover: LanguageTakeover | undefined,
  profile: string,
): Promise<void> {
  if (!takeover) return;
  const { originalLocale, blob } = takeover;
  await writeCulture(page, originalLocale);
  await patchPersistedCulture(profile, originalLocale);
  const restored =
    (await giveBack(throughPage(page), blob)) || (await giveBack(throughSavedCookies(profile), blob));
  log(
    restored
      ? `language: restored to "${originalLocale || 'unset'}"`
      : 'language: restore failed — pending record kept for the next run',
  );
}

export async function recoverPendingRestore(send: Channel, profile: string): Promise<void> {
  const blob = readRecord();
  if (!blob) return;
  const locale = localeOf(blob);
  await patchPersistedCulture(profile, locale);
  log(
    (await giveBack(send, blob))
      ? `language: recovered a pending restore to "${locale || 'unset'}"`
      : 'language: pending restore could not be applied — kept for the next run',
  );
}

/** Only the language: the contributor may have changed other preferences since. */
async function giveBack(send: Channel, stored: Preferences): Promise<boolean> {
  const current = await readPreferences(send);
  const written = await writePreferences(send, current ? { ...current, locale: stored.locale } : stored);
  if (written) forgetRecord();
  return written;
}

function readRecord(): Preferences | undefined {
  try {
    const record = getSetting(RESTORE_KEY);
    if (record === null) return undefined;
    const blob = asPreferences(JSON.parse(record));
    if (blob) return blob;
  } catch (error) {
    if (!(error instanceof SyntaxError)) return undefined;
  }
  log('language: pending restore record was unparseable — discarded');
  forgetRecord();
  return undefined;
}

function forgetRecord(): void {
  try {
    deleteSetting(RESTORE_KEY);
  } catch {
    // The next run then writes the same language once more.
  }
}
