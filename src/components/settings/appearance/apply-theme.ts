import { useLayoutEffect } from 'react';
import { SETTINGS_DEFAULTS } from '../../../../common/settings-defaults';
import { writeStored } from '../../../lib/shell/page-storage';
import { deriveCustomPalette, type Palette } from './custom-palette';

/** The start script of index.html shows the last theme again before anything has loaded. */
const START_THEME_KEY = 'cvo:start-theme';

interface AppliedTheme {
  /** Null follows the operating system. */
  dark: boolean | null;
  palette?: Palette;
}

/** A pale palette names the most. */
const CUSTOM_PALETTE_VARIABLES = Object.keys(deriveCustomPalette('#ffffff'));

/** Dresses the whole page, and follows the operating system where the user left it the choice. */
export function useApplyTheme(
  theme: string = SETTINGS_DEFAULTS.theme,
  color: string = SETTINGS_DEFAULTS.themeCustomColor,
  style: string = SETTINGS_DEFAULTS.themeCustomStyle,
): void {
  useLayoutEffect(() => {
    const applied = resolveTheme(theme, color, style);
    writeStored(START_THEME_KEY, JSON.stringify(applied));

    const root = document.documentElement;
    for (const name of CUSTOM_PALETTE_VARIABLES) root.style.removeProperty(name);
    for (const [name, value] of Object.entries(applied.palette ?? {})) root.style.setProperty(name, value);

    const setDark = (dark: boolean) => root.classList.toggle('dark', dark);
    if (applied.dark !== null) {
      setDark(applied.dark);
      return;
    }
    const system = matchMedia('(prefers-color-scheme: dark)');
    const follow = () => setDark(system.matches);
    follow();
    system.addEventListener('change', follow);
    return () => system.removeEventListener('change', follow);
  }, [theme, color, style]);
}

function resolveTheme(theme: string, color: string, style: string): AppliedTheme {
  switch (theme) {
    case 'custom':
      // However light the colour is: what the palette does not name comes from the dark theme.
      return { dark: true, palette: deriveCustomPalette(color, style) };
    case 'dark':
      return { dark: true };
    case 'light':
      return { dark: false };
    default:
      return { dark: null };
  }
}
