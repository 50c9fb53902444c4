import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type CatalogueEntry, type CatalogueFile, filePath } from './catalogue';
import { pinnedLlamacppDir } from './runtime';

interface PresetOptions {
  modelsDir?: string;
  entries: readonly CatalogueEntry[];
  /** Without it, every drafter counts as present. */
  draftPresent?: (entry: CatalogueEntry) => boolean;
}

const COMMENT_MARKS = ['#', ';'];

export class PresetPathError extends Error {
  readonly reason = 'path-unsupported-chars';

  constructor(
    readonly offendingPath: string,
    readonly character: string,
  ) {
    const trouble = COMMENT_MARKS.includes(character)
      ? 'the llama.cpp preset parser treats as a comment and would silently truncate'
      : 'llama.cpp cannot read on Windows';
    super(`Path contains "${character}", which ${trouble}: ${offendingPath}`);
    this.name = 'PresetPathError';
  }
}

/** The preset's format has neither quotes nor escapes. */
export function assertPresetSafePath(path: string): void {
  const strange = process.platform === 'win32' ? /[^ -~]/u.exec(path)?.[0] : undefined;
  const character = COMMENT_MARKS.find((mark) => path.includes(mark)) ?? strange;
  if (character) throw new PresetPathError(path, character);
}

export function presetPath(asset: string): string {
  return join(pinnedLlamacppDir(asset), 'presets.ini');
}

/** Tells the router which models there are. Each key is one of its command-line options. */
export function buildPresetIni(options: PresetOptions): string {
  const sections = options.entries.flatMap((entry) => sectionOf(entry, options));
  return `${['version = 1', '', '[*]', 'ngl = 99', 'fit = off', ...sections].join('\n')}\n`;
}

/** Gives the text that the file now holds. It has no byte-order mark, at which the router would exit. */
export function writePreset(asset: string, options: PresetOptions): string {
  const text = buildPresetIni(options);
  const path = presetPath(asset);
  // This runs before every photo, and a router that is just starting must not find the file empty.
  if (existsSync(path) && readFileSync(path, 'utf8') === text) return text;
  mkdirSync(pinnedLlamacppDir(asset), { recursive: true });
  writeFileSync(path, text);
  return text;
}

/** 32-bit FNV-1a over the text's code units. */
export function presetHash(text: string): string {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return (hash >>> 0).toString(16);
}

function sectionOf(entry: CatalogueEntry, { modelsDir, draftPresent = () => true }: PresetOptions): string[] {
  const pathOf = (file: CatalogueFile) => {
    const path = filePath(file, modelsDir);
    assertPresetSafePath(path);
    return path;
  };
  return [
    '',
    `[${entry.id}]`,
    `model = ${pathOf(entry.gguf)}`,
    ...(entry.mmproj ? [`mmproj = ${pathOf(entry.mmproj)}`] : []),
    ...Object.entries(entry.extraPresetKeys).map(([key, value]) => `${key} = ${value}`),
    ...(entry.draft && draftPresent(entry)
      ? [`model-draft = ${pathOf(entry.draft)}`, 'spec-type = draft-mtp', 'spec-draft-n-max = 4']
      : []),
    `c = ${entry.contextLength}`,
    'load-on-startup = false',
  ];
}
