/*
 * What counts as private in a logged text, and what is written in its place. The passes run in a fixed order,
 * each on the result of the one before.
 *
 * Masking a masked text must change nothing, since the log export masks stored lines again. A placeholder that
 * a later pass wrote therefore counts as a word to the passes before it: a path that follows a word is left
 * alone, and must still be left alone once that word has become `<host>`.
 */

const SECRET_PLACEHOLDERS = '<token>|<secret>|<cookie>';
const EMAIL_TAG = '<email#[0-9a-f]{4}>';
const HOST_PLACEHOLDERS = `<ip>|<host>|${EMAIL_TAG}`;
const ANY_PLACEHOLDER = `${SECRET_PLACEHOLDERS}|${HOST_PLACEHOLDERS}|<circular>|<too deep>`;

const QUOTE = '"\'`';
const SEPARATORS = '[\\\\/]+';

/** One look at the whole text spares most of them all the passes. */
const ANY_TRIGGER = '[\\\\/@=:]|eyJ|bearer|\\d\\.';

const HEADER_VALUE = new RegExp(
  `(?<!\\w)(set-cookie|cookie|authorization)[ \\t]*:[ \\t]*[^\\r\\n${QUOTE}]+`,
  'gi',
);

/** The last two parts are optional so that a long run without dots is read once, not once for each start. */
const JWT = /(?<!\w)eyJ[\w-]+(\.[\w-]+\.[\w-]+)?/g;

/** A lone `~` is a home folder that has been masked already. */
const BEARER_TOKEN = /(?<!\w)(bearer)\s+(?!~(?![\w.~-]))[\w.~+/-]+=*/gi;

/** The name and password in front of the host. Only the first part lacks colons, so that a long run is read once. */
const URL_LOGIN = /:\/\/[^\s/?#"<>:]*:[^\s/?#"<>]*@/g;

const SECRET_NAME =
  '(?:token|access_token|id_token|refresh_token|api_key|apikey|key|sig|signature|auth|session|sid|code|password)';
const VALUE_CHARACTER = `[^&#\\s${QUOTE}<>]`;
/** A parameter of the URL itself, or of another URL that is encoded inside it. */
const SECRET_PARAMETER = new RegExp(
  `((?:&amp;|&#38;|[?&#])${SECRET_NAME}(?:=|%3D))${VALUE_CHARACTER}+` +
    `|((?:%26|%3F)${SECRET_NAME}(?:=|%3D))(?:(?!%26)${VALUE_CHARACTER})+`,
  'gi',
);

const USER_FOLDER = new RegExp(
  `(?<=^|[\\s${QUOTE}([=]|file://)` +
    `(?:[A-Za-z]:${SEPARATORS}[Uu][Ss][Ee][Rr][Ss]${SEPARATORS}[^\\\\/\\s${QUOTE}<>|:*?()[\\]]+` +
    `|/(?:Users|home)/[^/\\s${QUOTE}<>()[\\]]+)`,
  'g',
);

const UNC_HOST = new RegExp(`(?<![\\w:\\\\]|${HOST_PLACEHOLDERS})\\\\\\\\[A-Za-z0-9][\\w.-]*`, 'g');

const EMAIL = new RegExp(
  `(?<![\\w.%+-]|${HOST_PLACEHOLDERS})[\\w.%+-]+@(?:[A-Za-z0-9-]+\\.)+([A-Za-z]{2,})(?![A-Za-z0-9-])`,
  'g',
);
/** Pictures named like `icon@2x.png` look like addresses. */
const FILE_EXTENSIONS = new Set(
  'png jpg jpeg gif webp tif tiff svg mp4 mov psd eps pdf csv json txt zip'.split(' '),
);

const IPV4 = /(?<![\w.])\d{1,3}(?:\.\d{1,3}){3}(?!\w|\.\d|\.<host>)/g;
const IPV6 = /(?<![\w:.]|<host>)(?:[0-9a-f]{0,4}:){2,7}[0-9a-f]{0,4}(?![\w:]|<host>)/gi;

const MIN_HOST_NAME_LENGTH = 4;

interface TextMaskerOptions {
  homeDir: string;
  hostName: string;
  tagEmail: (email: string) => string;
  /** On for Windows, off elsewhere, when absent. */
  caseInsensitivePaths?: boolean;
}

export type TextMasker = (text: string) => string;

interface Pass {
  pattern: RegExp;
  /** A cheap look at the text that tells whether the pattern can match at all. */
  needs?: RegExp;
  write(found: string, ...groups: string[]): string;
}

/** The text rules for one machine. */
export function buildTextMasker(options: TextMaskerOptions): TextMasker {
  const { homeDir, hostName, tagEmail, caseInsensitivePaths = process.platform === 'win32' } = options;
  const home = homeFolderSource(homeDir);
  const host = hostName.length >= MIN_HOST_NAME_LENGTH ? escapePattern(hostName) : undefined;

  const passes: Pass[] = [
    { needs: /:/, pattern: HEADER_VALUE, write: (_, name) => `${name}: <cookie>` },
    { needs: /eyJ/, pattern: JWT, write: (run, otherParts) => (otherParts ? '<token>' : run) },
    { needs: /bearer/i, pattern: BEARER_TOKEN, write: (_, word) => `${word} <token>` },
    { needs: /@/, pattern: URL_LOGIN, write: () => '://<secret>@' },
    { needs: /:\/\//, pattern: urlPattern(home), write: maskSecretParameters },
  ];
  if (home) passes.push({ pattern: new RegExp(home, caseInsensitivePaths ? 'gi' : 'g'), write: () => '~' });
  passes.push(
    { needs: /[\\/]/, pattern: USER_FOLDER, write: () => '~' },
    { needs: /\\\\/, pattern: UNC_HOST, write: () => '\\\\<host>' },
    {
      needs: /@/,
      pattern: EMAIL,
      write: (run, lastLabel) => (isFileExtension(lastLabel) ? run : tagEmail(run)),
    },
    { needs: /\d\./, pattern: IPV4, write: (run) => (tellsMachine(run) ? '<ip>' : run) },
    { needs: /::|(?::[^:]*){4}/, pattern: IPV6, write: (run) => (isIpv6(run) ? '<ip>' : run) },
  );
  // A machine may be called "host" or "token": placeholders are matched first and written back as they are.
  const hostPattern = new RegExp(`${ANY_PLACEHOLDER}|(?<![\\w-])${host}(?![\\w-])`, 'gi');
  if (host) passes.push({ pattern: hostPattern, write: (run) => (run.startsWith('<') ? run : '<host>') });

  const anyTrigger = new RegExp(host ? `${ANY_TRIGGER}|${host}` : ANY_TRIGGER, 'i');
  return (text) => {
    if (!anyTrigger.test(text)) return text;
    return passes.reduce(
      (masked, { needs, pattern, write }) =>
        !needs || needs.test(masked) ? masked.replace(pattern, write) : masked,
      text,
    );
  };
}

export type KeyClass = '<cookie>' | '<secret>';

const COOKIE_SEGMENTS = new Set(['cookie', 'authorization']);
const SECRET_SEGMENTS = new Set([
  'password',
  'passwd',
  'pwd',
  'secret',
  'token',
  'credential',
  'credentials',
]);
const RECORDER_SECRET_KEYS = new Set([
  'session',
  'sessionid',
  'sid',
  'key',
  'apikey',
  'auth',
  'nonce',
  'signature',
]);

const MAX_CACHED_KEYS = 2000;
const keyClasses = new Map<string, KeyClass | null>();

/** What the texts under this key of a logged context are replaced with, if anything. */
export function classifyKey(key: string): KeyClass | null {
  const known = keyClasses.get(key);
  if (known !== undefined) return known;
  if (keyClasses.size > MAX_CACHED_KEYS) keyClasses.clear();
  const keyClass = classOf(key);
  keyClasses.set(key, keyClass);
  return keyClass;
}

/** The stricter rule for recorded replies of the agencies, which name their sessions in more ways. */
export function classifyRecordedKey(key: string): KeyClass | null {
  const logged = classifyKey(key);
  if (logged) return logged;
  const plain = plainKey(key);
  return /csrf|xsrf/.test(plain) || RECORDER_SECRET_KEYS.has(plain) ? '<secret>' : null;
}

/** `setCookie`, `set-cookie` and `SET_COOKIE` all give `set` and `cookie`. */
export function keySegments(key: string): string[] {
  return key
    .split(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])|[\s_.-]+/)
    .filter((segment) => segment !== '')
    .map((segment) => segment.toLowerCase());
}

/** Whole segments count, so `maxTokens` and `keywords` stay readable. */
function classOf(key: string): KeyClass | null {
  const segments = keySegments(key);
  if (segments.some((segment) => COOKIE_SEGMENTS.has(segment))) return '<cookie>';
  if (segments.some((segment) => SECRET_SEGMENTS.has(segment))) return '<secret>';
  return plainKey(key).includes('apikey') ? '<secret>' : null;
}

function plainKey(key: string): string {
  return key.toLowerCase().replace(/[_-]/g, '');
}

/**
 * The home folder with either separator, but not a longer sibling such as `/home/ann2`. Separators before it
 * belong to it, all of them; the two ways to begin keep a long run of slashes from being read over and over.
 */
function homeFolderSource(homeDir: string): string | undefined {
  const components = homeDir.split(/[\\/]+/).filter((component) => component !== '');
  if (components.length === 0) return undefined;
  const wordBefore = `[\\w.~-]|${HOST_PLACEHOLDERS}`;
  const start = /^[\\/]/.test(homeDir)
    ? `(?:(?<!${wordBefore}|[\\\\/])|(?<=(?:${wordBefore})[\\\\/]))${SEPARATORS}`
    : `(?<!${wordBefore})`;
  return `${start}${components.map(escapePattern).join(SEPARATORS)}(?![\\w.~$-]|${HOST_PLACEHOLDERS})`;
}

/**
 * A URL goes on across placeholders, and across a home folder whose name holds a blank: it will do so anyway
 * once that folder has become a `~`.
 */
function urlPattern(homeSource = ''): RegExp {
  const units = [`[^\\s${QUOTE}<>]+`, SECRET_PLACEHOLDERS, HOST_PLACEHOLDERS];
  const blank = homeSource.search(new RegExp(`[\\s${QUOTE}]`));
  if (blank >= 0) units.push(`(?<=${homeSource.slice(0, blank)})${homeSource.slice(blank)}`);
  return new RegExp(`(?<!\\w)[a-z][a-z0-9+.-]{0,30}://(?:${units.join('|')})+`, 'gi');
}

function maskSecretParameters(url: string): string {
  return url.replace(SECRET_PARAMETER, (_, own?: string, inner?: string) => `${own ?? inner}<token>`);
}

function isFileExtension(label = ''): boolean {
  return FILE_EXTENSIONS.has(label.toLowerCase());
}

/** The addresses that every machine has tell nothing about this one. */
function tellsMachine(address: string): boolean {
  if (address === '127.0.0.1' || address === '0.0.0.0') return false;
  return address.split('.').every((part) => Number(part) <= 255);
}

/** Clock times and a bare `::` in prose are none. */
function isIpv6(run: string): boolean {
  if (!/[0-9a-f]/i.test(run)) return false;
  const groups = run.split(':');
  return run.includes('::') || (groups.length >= 5 && groups.every((group) => group !== ''));
}

function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');
}
