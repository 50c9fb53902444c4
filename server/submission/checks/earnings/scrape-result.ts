/* What the earnings readers of all agencies share. A reader never throws, and stores nothing. */
import type { EarningsHistoryInput } from '../../../../common/reports/earnings';
import { errorText } from '../../../lib/error-text';
import { isLoginPage } from '../../browser/login-page';
import type { EarningsReading } from '../../core/earnings-source';

export type EarningsScrapeResult<Data> =
  | { success: true; data: Data; needsAuth: false; error?: undefined }
  | { success: false; data: null; needsAuth: boolean; error: string };

/** Thrown inside `scrape` when the portal wants a sign-in. */
export class SignedOut extends Error {}

/** Runs a read on a page that is signed in. What it throws becomes the result's error. */
export async function scrape<Data>(
  page: { url(): string },
  loginRequired: string,
  read: (assertSignedIn: () => void) => Promise<Data>,
): Promise<EarningsScrapeResult<Data>> {
  const assertSignedIn = () => {
    if (isLoginPage(page.url())) throw new SignedOut(loginRequired);
  };
  try {
    assertSignedIn();
    return { success: true, data: await read(assertSignedIn), needsAuth: false };
  } catch (error) {
    return { success: false, data: null, needsAuth: error instanceof SignedOut, error: errorText(error) };
  }
}

export function historyReading({
  success,
  data,
  error,
}: EarningsScrapeResult<EarningsHistoryInput[]>): EarningsReading {
  return { success, rows: data, error };
}

/** The first figure behind a dollar sign. Below zero it has a minus before or behind that. */
export function parseDollarAmount(text: string | null | undefined): number | null {
  return numberOf(text?.match(/(?:-?\$|\$-)\d[\d,]*(?:\.\d+)?/)?.[0].replace('$', ''));
}

export function parseWholeNumber(text: string | null | undefined): number | null {
  return numberOf(text?.match(/\d[\d,]*/)?.[0]);
}

function numberOf(figure: string | undefined): number | null {
  return figure === undefined ? null : Number(figure.replaceAll(',', ''));
}
