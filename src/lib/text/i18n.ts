import i18next, { type i18n } from 'i18next';
import { initReactI18next } from 'react-i18next';

export const NAMESPACES = [
  'common',
  'workspace',
  'settings',
  'operate',
  'ai',
  'submission',
  'search',
  'errors',
] as const;

/** A looked-up text. Every screen's `t` fits, and a test can hand in a plain function. */
export type Translate = (key: string, values?: Record<string, unknown>) => string;

type Table = Record<string, string>;
type NestedTable = { [key: string]: string | NestedTable };

/** English ends every fallback chain, so it comes with the page. */
const ENGLISH = tablesOf(import.meta.glob('../../locales/en/*.json', { eager: true, import: 'default' }));

/**
 * Any other language is fetched when it is chosen. The two Chinese ones hold the same keys, so
 * neither needs the other although each names it as a fallback.
 */
export const FETCHED_LANGUAGES = new Map([
  ['zh-TW', () => import('../../locales/zh-TW')],
  ['zh-CN', () => import('../../locales/zh-CN')],
]);

/** Language, then namespace, then key. A language is here once `loadLanguage` has fetched it. */
export const TRANSLATION_RESOURCES: Record<string, Record<string, Table>> = { en: ENGLISH };

export function normalizeLanguage(code: string): string {
  return code === 'zh' ? 'zh-TW' : code;
}

export function initI18n(language = 'en'): i18n {
  if (i18next.isInitialized) return i18next;
  void i18next.use(initReactI18next).init({
    resources: { ...TRANSLATION_RESOURCES },
    lng: normalizeLanguage(language),
    ns: NAMESPACES,
    defaultNS: 'common',
    fallbackLng: {
      'zh-TW': ['zh-CN', 'en'],
      'zh-CN': ['zh-TW', 'en'],
      zh: ['zh-TW', 'zh-CN', 'en'],
      default: ['en'],
    },
    load: 'currentOnly',
    // Keys carry dots themselves (`general.language` stands beside `general.language.en`).
    keySeparator: false,
    ignoreJSONStructure: false,
    // React escapes what it shows; escaping here too would show "&amp;" in file names.
    interpolation: { escapeValue: false },
    initAsync: false,
  });
  return i18next;
}

export async function loadLanguage(language: string): Promise<void> {
  const fetchTables = FETCHED_LANGUAGES.get(language);
  if (!fetchTables || TRANSLATION_RESOURCES[language]) return;
  const tables = tablesOf((await fetchTables()).TABLE_FILES);
  for (const [namespace, table] of Object.entries(tables)) {
    initI18n().addResourceBundle(language, namespace, table);
  }
  TRANSLATION_RESOURCES[language] = tables;
}

let chosenLanguage: string | undefined;

/** Fetches the language if need be, then rewords every screen. Of two quick choices the later holds. */
export async function switchLanguage(code = 'en'): Promise<void> {
  const language = normalizeLanguage(code);
  const runtime = initI18n(language);
  chosenLanguage = language;
  if (runtime.language === language && TRANSLATION_RESOURCES[language]) return;
  try {
    await loadLanguage(language);
  } catch (error) {
    // A page in English is better than no page.
    console.warn(`Could not load the texts of ${language}`, error);
  }
  if (chosenLanguage === language) await runtime.changeLanguage(language);
}

const ERROR_CODE = /^[a-z][a-zA-Z0-9]*(\.[a-zA-Z0-9]+)+$/;

/** Words a dotted error code; any other text is a sentence already and stays as it is. */
export function translateErrorCode(text: string | null | undefined, t: Translate): string {
  if (!text) return '';
  return ERROR_CODE.test(text) ? t(`errors:${text}`, { defaultValue: text }) : text;
}

/** A file is named after its namespace. */
function tablesOf(files: Record<string, unknown>): Record<string, Table> {
  return Object.fromEntries(
    Object.entries(files).map(([path, table]) => [
      path.slice(path.lastIndexOf('/') + 1, -'.json'.length),
      flattenTable(table as NestedTable),
    ]),
  );
}

export function flattenTable(table: NestedTable, prefix = ''): Table {
  const flat: Table = {};
  for (const [key, value] of Object.entries(table)) {
    if (typeof value === 'string') flat[prefix + key] = value;
    else Object.assign(flat, flattenTable(value, `${prefix}${key}.`));
  }
  return flat;
}
