import { basename } from 'node:path';
import type { UntrackedAgency } from '../../../../common/agencies/agencies';
import { parseContentTypeOverride } from '../../../../common/agencies/content-type';
import {
  RUN_MODES,
  type RunMode,
  type UntrackedRunRequest,
} from '../../../../common/agencies/deliveries/untracked';

interface RunBodyRules<Mode extends string> {
  agency: UntrackedAgency;
  /** Nothing refuses the request. */
  modeOf(sent: unknown): Mode | undefined;
  allowsRepeats?: boolean;
}

type ParsedRunBody<Mode extends string> =
  { ok: true; options: UntrackedRunRequest<Mode> } | { ok: false; error: string };

/** The options of a run, or the first thing that is wrong with its request. */
export function parseRunBody<Mode extends string>(
  body: Record<string, unknown>,
  { agency, modeOf, allowsRepeats }: RunBodyRules<Mode>,
): ParsedRunBody<Mode> {
  const refuse = (error: string) => ({ ok: false, error }) as const;
  const { folder, files } = body;
  if (typeof folder !== 'string' || folder.trim() === '') return refuse("Missing 'folder' in request body.");
  if (!Array.isArray(files) || files.length === 0) return refuse("Missing or empty 'files' array.");
  if (!files.every(isPlainBasename)) {
    return refuse("Every entry in 'files' must be a plain file name inside 'folder'.");
  }
  if (!allowsRepeats && new Set(files).size < files.length) {
    return refuse("'files' names the same file more than once.");
  }
  const mode = modeOf(body.mode);
  if (!mode) return refuse(`'mode' must be "upload-apply" or "apply-only".`);
  const picked = parseContentTypeOverride(agency, body.contentTypeOverride);
  if (!picked.ok) return picked;
  const pick = picked.pick && { contentTypeOverride: picked.pick };
  return { ok: true, options: { folder, files: [...files], mode, ...pick } };
}

/** Sending files is the heavier action, and so no default for a malformed request. */
export function strictMode(sent: unknown): RunMode | undefined {
  return RUN_MODES.find((mode) => mode === sent);
}

/** On Windows "D:x" has no slash, and still leads elsewhere: its base name is "x". */
function isPlainBasename(name: unknown): name is string {
  return typeof name === 'string' && !/[/\\]|^\.{0,2}$/.test(name) && basename(name) === name;
}
