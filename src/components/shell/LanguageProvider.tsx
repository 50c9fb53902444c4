import { type ReactElement, type ReactNode, useEffect } from 'react';
import { I18nextProvider } from 'react-i18next';
import { settingOrDefault, useSettings } from '../../lib/settings/settings';
import { initI18n, normalizeLanguage, switchLanguage } from '../../lib/text/i18n';

/** Follows the language setting: every screen changes its words at once, without a reload. */
export function LanguageProvider({ children }: { children: ReactNode }): ReactElement {
  const i18n = initI18n();
  const { settings } = useSettings();
  const language = normalizeLanguage(settingOrDefault(settings, 'language'));
  useEffect(() => {
    document.documentElement.lang = language;
    void switchLanguage(language);
  }, [language]);
  return <I18nextProvider i18n={i18n}>{children}</I18nextProvider>;
}
