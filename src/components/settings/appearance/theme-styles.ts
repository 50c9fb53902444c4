/** How a custom theme treats its surfaces. Offsets are steps in lightness away from the background. */
export interface ThemeStylePreset {
  /**
   * Added on a dark page and subtracted on a light one: 0.04 takes a base of 0.2 to 0.24, and one
   * of 0.563 to 0.523.
   */
  offsetCard: number;
  offsetPopover: number;
  offsetMuted: number;
  offsetSecondary: number;
  offsetInput: number;
  offsetAccent: number;
  /**
   * Counts only in a style without chrome; with chrome the side bar takes the colour of the frame.
   */
  offsetSidebar: number;
  offsetSidebarAccent: number;
  offsetBorder: number;
  offsetSidebarBorder: number;
  /** How much colour the surfaces may keep. */
  surfaceChromaMax: number;
  /**
   * Overrides surfaceChromaMax and greys the frame too, since its chroma is a multiple of the
   * surfaces'. The primary colour keeps its chroma.
   */
  forceGreyscaleSurfaces: boolean;
  /** The frame around the content: title bar, tool strips, path bar, side bar. Without it they are cards. */
  chrome?: ChromeRules;
}

export interface ChromeRules {
  /** Lighter than the content, or darker. */
  direction: 'elevated' | 'sunken';
  /** How far below the background a sunken frame lies. */
  anchorDepth: number;
  /**
   * Applied after chromaMult: a strong colour in dusk reaches 0.11 * 1.1 = 0.121 and is cut to
   * 0.1.
   */
  chromaMax: number;
  /** In degrees. */
  hueOffset: number;
  /**
   * Multiplies the chroma the surfaces have after their own limit, not that of the chosen colour.
   */
  chromaMult: number;
  /**
   * Added as it stands, without regard to a light or dark page, so a positive value lightens the
   * frame on both. In slate a card at 0.503 gives a frame at 0.515.
   */
  lightnessAdjust: number;
}

/**
 * Also what an unknown style name resolves to. Having no chrome, it gives the bars the card's
 * lightness and the side bar its own: 0.523 and 0.543 for a base of 0.563.
 */
const MINIMAL: ThemeStylePreset = {
  offsetCard: 0.04,
  offsetPopover: 0.06,
  offsetMuted: 0.07,
  offsetSecondary: 0.1,
  offsetInput: 0.1,
  offsetAccent: 0.12,
  offsetSidebar: 0.02,
  offsetSidebarAccent: 0.12,
  offsetBorder: 0.17,
  offsetSidebarBorder: 0.17,
  surfaceChromaMax: 0.12,
  forceGreyscaleSurfaces: false,
};

/**
 * Neutral is spread from this one, so a changed offset here moves both styles.
 */
const SHARP: ThemeStylePreset = {
  offsetCard: 0.09,
  offsetPopover: 0.13,
  offsetMuted: 0.11,
  offsetSecondary: 0.16,
  offsetInput: 0.13,
  offsetAccent: 0.18,
  offsetSidebar: 0.04,
  offsetSidebarAccent: 0.18,
  offsetBorder: 0.27,
  offsetSidebarBorder: 0.27,
  surfaceChromaMax: 0.12,
  forceGreyscaleSurfaces: false,
};

/**
 * Dusk takes everything but its chrome from here.
 */
const SLATE: ThemeStylePreset = {
  offsetCard: 0.06,
  offsetPopover: 0.09,
  offsetMuted: 0.08,
  offsetSecondary: 0.12,
  offsetInput: 0.11,
  offsetAccent: 0.15,
  offsetSidebar: 0.03,
  offsetSidebarAccent: 0.15,
  offsetBorder: 0.22,
  offsetSidebarBorder: 0.22,
  surfaceChromaMax: 0.11,
  forceGreyscaleSurfaces: false,
  chrome: elevated({ chromaMax: 0.1, hueOffset: 0, chromaMult: 1, lightnessAdjust: 0.012 }),
};

/**
 * Checked with satisfies instead of a type annotation, which would widen the keys to string and
 * cost ThemeStyle its list of names.
 */
export const THEME_STYLE_PRESETS = {
  minimal: MINIMAL,
  sharp: SHARP,
  crisp: {
    offsetCard: 0.14,
    offsetPopover: 0.19,
    offsetMuted: 0.15,
    offsetSecondary: 0.21,
    offsetInput: 0.17,
    offsetAccent: 0.23,
    offsetSidebar: 0.06,
    offsetSidebarAccent: 0.23,
    offsetBorder: 0.36,
    offsetSidebarBorder: 0.36,
    surfaceChromaMax: 0.1,
    forceGreyscaleSurfaces: false,
  },
  neutral: { ...SHARP, surfaceChromaMax: 0, forceGreyscaleSurfaces: true },
  slate: SLATE,
  graphite: {
    offsetCard: 0.09,
    offsetPopover: 0.13,
    offsetMuted: 0.1,
    offsetSecondary: 0.14,
    offsetInput: 0.12,
    offsetAccent: 0.17,
    offsetSidebar: 0.04,
    offsetSidebarAccent: 0.17,
    offsetBorder: 0.27,
    offsetSidebarBorder: 0.27,
    surfaceChromaMax: 0.07,
    forceGreyscaleSurfaces: false,
    chrome: elevated({ chromaMax: 0.05, hueOffset: -4, chromaMult: 0.9, lightnessAdjust: 0.02 }),
  },
  dusk: {
    ...SLATE,
    chrome: elevated({ chromaMax: 0.1, hueOffset: 6, chromaMult: 1.1, lightnessAdjust: 0.015 }),
  },
  midnight: {
    offsetCard: 0.07,
    offsetPopover: 0.1,
    offsetMuted: 0.06,
    offsetSecondary: 0.1,
    offsetInput: 0.09,
    offsetAccent: 0.13,
    offsetSidebar: 0.02,
    offsetSidebarAccent: 0.13,
    offsetBorder: 0.22,
    offsetSidebarBorder: 0.22,
    surfaceChromaMax: 0.1,
    forceGreyscaleSurfaces: false,
    chrome: sunken({ anchorDepth: 0.07, chromaMax: 0.06, chromaMult: 1 }),
  },
  obsidian: {
    offsetCard: 0.08,
    offsetPopover: 0.11,
    offsetMuted: 0.07,
    offsetSecondary: 0.11,
    offsetInput: 0.1,
    offsetAccent: 0.14,
    offsetSidebar: 0.02,
    offsetSidebarAccent: 0.14,
    offsetBorder: 0.23,
    offsetSidebarBorder: 0.23,
    surfaceChromaMax: 0,
    forceGreyscaleSurfaces: true,
    chrome: sunken({ anchorDepth: 0.08, chromaMax: 0, chromaMult: 0 }),
  },
} satisfies Record<string, ThemeStylePreset>;

/**
 * Follows the keys of the presets. A group below cannot list a style that has no preset, but a new
 * preset is not offered until someone adds it to a group; the compiler does not ask for it.
 */
type ThemeStyle = keyof typeof THEME_STYLE_PRESETS;

/** As the settings offer them; the texts have keys of the same names. */
export const THEME_STYLE_OPTION_GROUPS = [
  { group: 'contrast', styles: ['minimal', 'sharp', 'crisp', 'neutral'] },
  { group: 'elevated', styles: ['slate', 'graphite', 'dusk'] },
  { group: 'sunken', styles: ['midnight', 'obsidian'] },
] as const satisfies readonly { group: string; styles: readonly ThemeStyle[] }[];

/** A name that is none, from an older version perhaps, is the plain style. */
export function resolveThemeStyle(name: string): ThemeStyle {
  // Looks at own keys alone, so that an inherited name such as toString does not pass for a style.
  return Object.hasOwn(THEME_STYLE_PRESETS, name) ? (name as ThemeStyle) : 'minimal';
}

/**
 * Has to stay a function declaration: the presets above call it while the module loads, before a
 * const down here would have a value. The depth is 0 because an elevated frame is measured from
 * the card.
 */
function elevated(rules: Omit<ChromeRules, 'direction' | 'anchorDepth'>): ChromeRules {
  return { direction: 'elevated', anchorDepth: 0, ...rules };
}

/**
 * The type leaves hue and lightness shifts out, so the frame keeps the page's hue and lies
 * anchorDepth below the background, short of the limit near black.
 */
function sunken(rules: Pick<ChromeRules, 'anchorDepth' | 'chromaMax' | 'chromaMult'>): ChromeRules {
  return { direction: 'sunken', hueOffset: 0, lightnessAdjust: 0, ...rules };
}
