import { createHmac, randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';
import { getAppDataDir } from '../app-data-dir';
import { isErrorObject } from './log-json';
import {
  buildTextMasker,
  classifyKey,
  classifyRecordedKey,
  type KeyClass,
  type TextMasker,
} from './mask-rules';

/** Stands beside the log folder, not in it: a log handed to support never carries it. */
export const SALT_FILE_NAME = 'log-mask.key';
export const JSON_MAX_DEPTH = 32;

const LOG_MAX_DEPTH = 8;
const MAX_CACHED_TAGS = 1000;
const SALT_RE = /^[0-9a-f]{64}$/;

interface MaskerOptions {
  homeDir: string;
  hostName: string;
  /** The folder of the salt file; the data folder when absent. */
  appDataDir?: string;
  /** A ready salt. The salt file is then neither read nor written. */
  salt?: string;
}

interface MaskableEntry {
  op?: unknown;
  message?: unknown;
  context?: unknown;
}

export interface Masker {
  maskText: TextMasker;
  /** Also takes what was read back from a day file, where any member may be missing or strange. */
  maskEntry<Entry extends MaskableEntry>(entry: Entry): Entry;
  /** The same address gives the same tag in every log of this installation. */
  maskEmailTag(email: string): string;
  maskJson(value: unknown, maxDepth?: number): unknown;
}

export function createMasker(options: MaskerOptions): Masker {
  let salt = options.salt;
  const emailTags = new Map<string, string>();

  const maskEmailTag = (email: string) => {
    const address = email.toLowerCase();
    const known = emailTags.get(address);
    if (known) return known;
    salt ??= loadOrCreateSalt(options.appDataDir ?? getAppDataDir());
    const digest = createHmac('sha256', salt).update(address).digest('hex');
    const tag = `<email#${digest.slice(0, 4)}>`;
    if (emailTags.size > MAX_CACHED_TAGS) emailTags.clear();
    emailTags.set(address, tag);
    return tag;
  };

  const { homeDir, hostName } = options;
  const maskText = buildTextMasker({ homeDir, hostName, tagEmail: maskEmailTag });
  const logWalk: WalkRules = { maskText, maxDepth: LOG_MAX_DEPTH, classify: classifyKey, inherit: false };

  return {
    maskText,
    maskEmailTag,
    maskEntry: (entry) => {
      const masked = {
        ...entry,
        message: walk(entry.message, logWalk),
        context: walk(entry.context, logWalk),
      };
      // The operation is free text too: it holds the name that a user gave to an upload destination.
      if (typeof entry.op === 'string') masked.op = maskText(entry.op);
      return masked;
    },
    maskJson: (value, maxDepth = JSON_MAX_DEPTH) =>
      walk(value, { maskText, maxDepth, classify: classifyRecordedKey, inherit: true }),
  };
}

export const maskText: TextMasker = (text) => defaultMasker().maskText(text);
export const maskEntry: Masker['maskEntry'] = (entry) => defaultMasker().maskEntry(entry);
export const maskJson: Masker['maskJson'] = (value, maxDepth) => defaultMasker().maskJson(value, maxDepth);

let machineMasker: Masker | undefined;

function defaultMasker(): Masker {
  machineMasker ??= createMasker({ homeDir: homeFolder(), hostName: hostname() });
  return machineMasker;
}

/** The system cannot always name one, for instance to a service account. */
function homeFolder(): string {
  try {
    return homedir();
  } catch {
    return '';
  }
}

let processSalt: string | undefined;

/** The salt of this installation. When it cannot be kept, the tags at least stay the same for this run. */
export function loadOrCreateSalt(appDataDir: string): string {
  const file = join(appDataDir, SALT_FILE_NAME);
  const stored = readSalt(file);
  if (stored) return stored;
  const salt = newSalt();
  try {
    mkdirSync(appDataDir, { recursive: true });
    writeFileSync(file, salt, { mode: 0o600 });
  } catch {
    processSalt ??= newSalt();
    return processSalt;
  }
  try {
    // A file that was there before has kept its wider rights.
    chmodSync(file, 0o600);
  } catch {
    // Not every file system knows rights.
  }
  return salt;
}

function readSalt(file: string): string | undefined {
  try {
    const text = readFileSync(file, 'utf8').trim();
    return SALT_RE.test(text) ? text : undefined;
  } catch {
    return undefined;
  }
}

function newSalt(): string {
  return randomBytes(32).toString('hex');
}

interface WalkRules {
  maskText: TextMasker;
  maxDepth: number;
  classify(key: string): KeyClass | null;
  /** Whether everything below a secret key is secret too. */
  inherit: boolean;
}

/** Masks every text in a value. Containers without a change are returned as they are, never a copy. */
function walk(root: unknown, rules: WalkRules): unknown {
  const { maskText, maxDepth, classify, inherit } = rules;
  const onPath = new Set<object>();

  const visit = (value: unknown, keyClass: KeyClass | null, depth: number): unknown => {
    if (typeof value === 'string') return keyClass ?? maskText(value);
    if (typeof value !== 'object' || value === null) return value;
    if (ArrayBuffer.isView(value) || isErrorObject(value)) return value;
    if (onPath.has(value)) return '<circular>';
    if (depth >= maxDepth) return '<too deep>';
    onPath.add(value);
    const masked = visitContainer(value, keyClass, depth + 1);
    onPath.delete(value);
    return masked;
  };

  const visitContainer = (value: object, keyClass: KeyClass | null, depth: number): unknown => {
    if (Array.isArray(value)) return visitList(value, keyClass, depth);
    if ('toJSON' in value && typeof value.toJSON === 'function') {
      const json: unknown = value.toJSON();
      if (json !== value) {
        const masked = visit(json, keyClass, depth);
        return Object.is(masked, json) ? value : masked;
      }
    }
    return visitMembers(value as Record<string, unknown>, keyClass, depth);
  };

  const visitList = (list: unknown[], keyClass: KeyClass | null, depth: number): unknown[] => {
    let copy: unknown[] | undefined;
    for (const [index, item] of list.entries()) {
      const masked = visit(item, keyClass, depth);
      if (Object.is(masked, item)) continue;
      copy ??= [...list];
      copy[index] = masked;
    }
    return copy ?? list;
  };

  const visitMembers = (value: Record<string, unknown>, keyClass: KeyClass | null, depth: number): object => {
    let copy: [string, unknown][] | undefined;
    const keys = Object.keys(value);
    for (const [index, key] of keys.entries()) {
      const member = value[key];
      const masked = visit(member, classify(key) ?? (inherit ? keyClass : null), depth);
      const maskedKey = maskText(key);
      if (maskedKey !== key || !Object.is(masked, member)) {
        copy ??= keys.slice(0, index).map((earlier) => [earlier, value[earlier]]);
      }
      copy?.push([maskedKey, masked]);
    }
    return copy ? Object.fromEntries(copy) : value;
  };

  return visit(root, null, 0);
}
