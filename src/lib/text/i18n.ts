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

const LANGUAGES = ['en', 'zh-TW', 'zh-CN'] as const;

/** A looked-up text. Every screen's `t` fits, and a test can hand in a plain function. */
export type Translate = (key: string, values?: Record<string, unknown>) => string;

type Table = Record<string, string>;
type NestedTable = { [key: string]: string | NestedTable };

const TABLE_FILES = import.meta.glob<NestedTable>('../../locales/*/*.json', {
  eager: true,
  import: 'default',
});

/** Language, then namespace, then key. */
export const TRANSLATION_RESOURCES: Record<string, Record<string, Table>> = Object.fromEntries(
  LANGUAGES.map((language) => [
    language,
    Object.fromEntries(NAMESPACES.map((namespace) => [namespace, tableOf(language, namespace)])),
  ]),
);

export function normalizeLanguage(code: string): string {
  return code === 'zh' ? 'zh-TW' : code;
}

export function initI18n(language = 'en'): i18n {
  if (i18next.isInitialized) return i18next;
  void i18next.use(initReactI18next).init({
    resources: TRANSLATION_RESOURCES,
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

const ERROR_CODE = /^[a-z][a-zA-Z0-9]*(\.[a-zA-Z0-9]+)+$/;

/** Words a dotted error code; any other text is a sentence already and stays as it is. */
export function translateErrorCode(text: string | null | undefined, t: Translate): string {
  if (!text) return '';
  return ERROR_CODE.test(text) ? t(`errors:${text}`, { defaultValue: text }) : text;
}

function tableOf(language: string, namespace: string): Table {
  return flattenTable(TABLE_FILES[`../../locales/${language}/${namespace}.json`] ?? {});
}

export function flattenTable(table: NestedTable, prefix = ''): Table {
  const flat: Table = {};
  for (const [key, value] of Object.entries(table)) {
    if (typeof value === 'string') flat[prefix + key] = value;
    else Object.assign(flat, flattenTable(value, `${prefix}${key}.`));
  }
  return flat;
}
