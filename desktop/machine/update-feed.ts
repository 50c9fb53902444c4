import type { UpdateJson } from '../../common/desktop-bridge';
import { httpRequest } from '../../server/lib/http-client';

const TIMEOUT_MS = 30_000;

/** The vendor's host with the update feed and the installers, a setting of the build. Without it nobody is asked. */
export function updateFeedUrl(): string | undefined {
  const host = process.env.CVO_DOWNLOAD_HOST?.replace(/\/+$/, '');
  return host ? `${host}/latest/update.json` : undefined;
}

/** The shell asks, not the page: the feed's host lets no foreign page read it. Null whatever goes wrong. */
export async function fetchUpdateJson(url: string): Promise<UpdateJson | null> {
  try {
    const answer = await httpRequest(url, { timeoutMs: TIMEOUT_MS });
    const text = await answer.text();
    return answer.ok ? acceptUpdateJson(JSON.parse(text)) : null;
  } catch {
    return null;
  }
}

export function acceptUpdateJson(value: unknown): UpdateJson | null {
  if (typeof value !== 'object' || value === null) return null;
  const { schemaVersion, version, highlights, fullChangelog } = value as Record<string, unknown>;
  if (schemaVersion !== 1 || typeof version !== 'string') return null;
  if (!Array.isArray(highlights) || !highlights.every((line) => typeof line === 'string')) return null;
  return { schemaVersion, version, highlights, ...(typeof fullChangelog === 'string' && { fullChangelog }) };
}
