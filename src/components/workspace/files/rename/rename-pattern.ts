import { splitExtension } from '../../../../../common/library/file-names';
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

/** `index` is the file's place in the list, from 0. */
export function applyRenamePattern(name: string, rule: RenameRule, index: number): string {
  // Replacing nothing must not clean a name up on the side.
  if (rule.type === 'find-replace' && rule.find === '') return name;
  const { base, extension } = splitExtension(name);
  return stripIllegalFilenameChars(
    rule.type === 'direct' ? rule.name : newBase(base, rule, index) + extension,
  );
}

function newBase(base: string, rule: Exclude<RenameRule, { type: 'direct' }>, index: number): string {
  switch (rule.type) {
    case 'find-replace':
      return base.replaceAll(rule.find, () => rule.replace);
    case 'prefix':
      return rule.prefix + base;
    case 'suffix':
      return base + rule.suffix;
    case 'sequential':
      return rule.template + String(rule.start + index).padStart(rule.padding, '0');
    case 'random':
      return (rule.prefix && `${rule.prefix}_`) + randomText(rule.length);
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

export function previewRenames(
  files: readonly { name: string; path: string }[],
  rule: RenameRule,
): RenamePreview[] {
  return files.map(({ name, path }, index) => ({
    oldName: name,
    newName: applyRenamePattern(name, rule, index),
    oldPath: path,
  }));
}

/** The requests for the files whose name really changes. */
export function renamesIn(preview: readonly RenamePreview[]): FileRenameRequest[] {
  return preview
    .filter(({ oldName, newName }) => newName !== oldName)
    .map(({ oldPath, newName }) => ({ oldPath, newName }));
}
