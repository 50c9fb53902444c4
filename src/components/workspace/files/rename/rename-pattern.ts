import { sanitizeFilename, splitExtension } from '../../../../../common/library/file-names';
import type { FileRenameRequest } from '../../../../lib/files/file-operations';
import { stripIllegalFilenameChars } from '../../../../lib/files/files';

export type RenameRule =
  /** The whole new name, for a single file. */
  | { type: 'direct'; name: string }
  | { type: 'find-replace'; find: string; replace: string }
  | { type: 'prefix'; prefix: string }
  | { type: 'suffix'; suffix: string }
  | { type: 'sequential'; template: string; start: number; padding: number }
  | { type: 'random'; length: number; prefix: string };

/** `index` is the place of the shot in the list, from 0. */
export function applyRenamePattern(name: string, rule: RenameRule, index: number, draw = randomText): string {
  if (rule.type === 'direct') return stripIllegalFilenameChars(rule.name);
  const { base, extension } = splitExtension(name);
  // Macs write an accent behind its letter, which nobody types.
  const typedBase = base.normalize();
  const renamed = newBase(typedBase, rule, index, draw);
  // Names that the rule leaves alone are not cleaned up on the side.
  return renamed === typedBase ? name : acceptedName(renamed, extension);
}

/** The name that agencies accept, which the server gives. One that would lose letters stays as typed: the server refuses it. */
function acceptedName(base: string, extension: string): string {
  const typed = stripIllegalFilenameChars(base + extension);
  const letters = base.normalize('NFD').replace(/[^\p{L}\p{N}]/gu, '');
  if (!/^[a-z\d]+$/i.test(letters)) return typed;
  return sanitizeFilename(typed.normalize('NFD').replace(/\p{M}/gu, ''));
}

function newBase(
  base: string,
  rule: Exclude<RenameRule, { type: 'direct' }>,
  index: number,
  draw: typeof randomText,
): string {
  switch (rule.type) {
    case 'find-replace':
      return rule.find ? base.replaceAll(rule.find.normalize(), () => rule.replace) : base;
    case 'prefix':
      return rule.prefix + base;
    case 'suffix':
      return base + rule.suffix;
    case 'sequential':
      return rule.template + String(rule.start + index).padStart(rule.padding, '0');
    case 'random':
      return (rule.prefix && `${rule.prefix}_`) + draw(rule.length);
  }
}

const RANDOM_CHARACTERS = 'abcdefghijklmnopqrstuvwxyz0123456789';
/** The largest multiple of 36 that a byte holds: the rest would make some characters likelier than others. */
const FAIR_BYTES = 252;

function randomText(length: number): string {
  let text = '';
  while (text.length < length) {
    for (const byte of crypto.getRandomValues(new Uint8Array(length - text.length))) {
      if (byte < FAIR_BYTES) text += RANDOM_CHARACTERS[byte % RANDOM_CHARACTERS.length];
    }
  }
  return text;
}

export interface RenamePreview extends FileRenameRequest {
  oldName: string;
}

/** A raw file, its JPEG and the edits of both find each other by their name only, so they share the new one, too. */
export function previewRenames(
  files: readonly { name: string; path: string }[],
  rule: RenameRule,
): RenamePreview[] {
  const shots = new Map<string, number>();
  const drawn: string[] = [];
  return files.map(({ name, path }) => {
    const shot = splitExtension(path).base;
    const index = shots.get(shot) ?? shots.size;
    shots.set(shot, index);
    const draw = (length: number) => (drawn[index] ??= randomText(length));
    return { oldName: name, newName: applyRenamePattern(name, rule, index, draw), oldPath: path };
  });
}

/** The requests for the files whose name really changes. */
export function renamesIn(preview: readonly RenamePreview[]): FileRenameRequest[] {
  return preview
    .filter(({ oldName, newName }) => newName !== oldName)
    .map(({ oldPath, newName }) => ({ oldPath, newName }));
}
