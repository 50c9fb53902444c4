import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { EntryStatus } from '../../../common/ai/llamacpp';
import { getAppDataDir } from '../../lib/app-data-dir';

export interface CatalogueFile {
  filename: string;
  /** "owner/name" on the model hub. */
  repo: string;
  /** One in which the file has this size. In a later one it may have been replaced. */
  commit: string;
  bytes: number;
}

export interface CatalogueEntry {
  /** Also its section in the preset, the `model` of a request, and what the settings store. */
  id: string;
  label: string;
  gguf: CatalogueFile;
  /** The vision projector. Without one the model reads only text. */
  mmproj?: CatalogueFile;
  /** The drafter only makes the model faster; it works without. */
  draft?: CatalogueFile;
  contextLength: number;
  extraPresetKeys: Readonly<Record<string, string>>;
  /** An estimate. */
  vramMiB: number;
}

export const DEFAULT_ENTRY_ID = 'qat-q4kxl';

export const CATALOGUE: readonly CatalogueEntry[] = [
  {
    id: DEFAULT_ENTRY_ID,
    label: 'Gemma 4 E2B · QAT UD-Q4_K_XL',
    gguf: {
      filename: 'gemma-4-E2B-it-qat-UD-Q4_K_XL.gguf',
      repo: 'unsloth/gemma-4-E2B-it-qat-GGUF',
      commit: '66a399f68ddd113b06dff02fca9523e55465d11d',
      bytes: 2_620_370_976,
    },
    mmproj: {
      filename: 'mmproj-gemma-4-E2B-it-Q8_0.gguf',
      repo: 'ggml-org/gemma-4-E2B-it-GGUF',
      commit: '6938c58e698502037401a5f19f6905f2fb2f7dee',
      bytes: 557_368_064,
    },
    draft: {
      filename: 'mtp-gemma-4-E2B-it.gguf',
      repo: 'unsloth/gemma-4-E2B-it-qat-GGUF',
      commit: '66a399f68ddd113b06dff02fca9523e55465d11d',
      bytes: 59_235_648,
    },
    contextLength: 8192,
    extraPresetKeys: {},
    vramMiB: 2600,
  },
  {
    id: 'qwen3vl-2b-q8',
    label: 'Qwen3-VL 2B Instruct · Q8_0',
    gguf: {
      filename: 'Qwen3-VL-2B-Instruct-Q8_0.gguf',
      repo: 'ggml-org/Qwen3-VL-2B-Instruct-GGUF',
      commit: 'ea6a11058182570be6436b9a2e4ee7f7b49f908d',
      bytes: 1_834_427_296,
    },
    mmproj: {
      filename: 'mmproj-Qwen3-VL-2B-Instruct-Q8_0.gguf',
      repo: 'ggml-org/Qwen3-VL-2B-Instruct-GGUF',
      commit: 'ea6a11058182570be6436b9a2e4ee7f7b49f908d',
      bytes: 445_053_056,
    },
    contextLength: 8192,
    extraPresetKeys: {},
    vramMiB: 2400,
  },
  {
    id: 'qwen25-q4km',
    label: 'Qwen2.5 1.5B Instruct · Q4_K_M',
    gguf: {
      filename: 'qwen2.5-1.5b-instruct-q4_k_m.gguf',
      repo: 'Qwen/Qwen2.5-1.5B-Instruct-GGUF',
      commit: '91cad51170dc346986eccefdc2dd33a9da36ead9',
      bytes: 1_117_320_736,
    },
    contextLength: 8192,
    extraPresetKeys: {},
    vramMiB: 1400,
  },
];

export function entryById(id: string): CatalogueEntry | undefined {
  return CATALOGUE.find((entry) => entry.id === id);
}

export function isVisionCapable(entry: CatalogueEntry): boolean {
  return entry.mmproj !== undefined;
}

export function mandatoryFiles({ gguf, mmproj }: CatalogueEntry): CatalogueFile[] {
  return mmproj ? [gguf, mmproj] : [gguf];
}

export function entryFiles(entry: CatalogueEntry): CatalogueFile[] {
  return entry.draft ? [...mandatoryFiles(entry), entry.draft] : mandatoryFiles(entry);
}

export function requiredBytes(entry: CatalogueEntry): number {
  return sumOf(entryFiles(entry));
}

function requiredBytesWithoutDraft(entry: CatalogueEntry): number {
  return sumOf(mandatoryFiles(entry));
}

export function modelsDir(): string {
  return join(getAppDataDir(), 'llamacpp-models');
}

/** A folder for each repository, since two may publish the same file name. */
export function filePath({ repo, filename }: CatalogueFile, store = modelsDir()): string {
  return join(store, repo.replace('/', '__'), filename);
}

/** The size is enough: a file gets its name only after its content was verified. */
export function isPresent(file: CatalogueFile, store = modelsDir()): boolean {
  try {
    return statSync(filePath(file, store)).size === file.bytes;
  } catch {
    return false;
  }
}

export function entryStatus(entry: CatalogueEntry, store = modelsDir()): EntryStatus {
  return {
    id: entry.id,
    installed: mandatoryFiles(entry).every((file) => isPresent(file, store)),
    draftPresent: entry.draft !== undefined && isPresent(entry.draft, store),
    requiredBytes: requiredBytes(entry),
    requiredBytesWithoutDraft: requiredBytesWithoutDraft(entry),
    vramMiB: entry.vramMiB,
  };
}

export function allEntryStatus(): EntryStatus[] {
  return CATALOGUE.map((entry) => entryStatus(entry));
}

export function installedEntries(): CatalogueEntry[] {
  return CATALOGUE.filter((entry) => entryStatus(entry).installed);
}

function sumOf(files: readonly CatalogueFile[]): number {
  return files.reduce((sum, { bytes }) => sum + bytes, 0);
}
