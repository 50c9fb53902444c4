/*
 * Turns one colour and a style name into the CSS variables of a whole page. The colour is taken
 * apart into lightness, chroma and hue; the lightness, held within limits, becomes the background,
 * and the other surfaces are steps away from it whose sizes come from the style's preset. Text,
 * primary colour and frame are worked out from the same base. The numbers become CSS text at the
 * very end, where the fixed colours and the message colours that suit the base are added.
 */
import { resolveThemeStyle, THEME_STYLE_PRESETS, type ThemeStylePreset } from './theme-styles';

/** Lightness from 0 to 1, chroma, and hue in degrees. */
type Oklch = readonly [l: number, c: number, h: number];

/** The style variables of the page by name, all made from one colour. */
export type Palette = Record<string, string>;

/**
 * Rounding leaves a grey with a tiny chroma and a meaningless hue, so anything below this counts
 * as having no colour.
 */
const GREY_BELOW_CHROMA = 0.001;

export function deriveCustomPalette(color: string, style = 'minimal'): Palette {
  // The annotation widens the literal presets to their common interface, so that chrome can be
  // asked for whichever style it is.
  const preset: ThemeStylePreset = THEME_STYLE_PRESETS[resolveThemeStyle(style)];
  const [lightness, chroma, colorHue] = hexToOklch(color);
  const isGrey = chroma < GREY_BELOW_CHROMA;
  const hue = isGrey ? 0 : colorHue;

  const isSunken = preset.chrome?.direction === 'sunken';
  // A sunken style is always dark, so its background stops at 0.5: #0066ff has a lightness of
  // 0.563 and gives 0.500 in midnight, but stays 0.563 in minimal.
  const base = clamp(lightness, 0.08, isSunken ? 0.5 : 0.96);
  // The first test is needed because a sunken base may be exactly 0.5, which the second would call
  // light.
  const isDark = isSunken || base < 0.5;
  // Surfaces move towards the middle of the scale: lighter on a dark page, darker on a light one.
  const away = isDark ? 1 : -1;
  const surfaceChroma =
    isGrey || preset.forceGreyscaleSurfaces ? 0 : clamp(chroma, 0, preset.surfaceChromaMax);
  // A grey style keeps the hue of the colour and drops its chroma, hence 0.500 0.000 260.8 for a
  // blue obsidian background.
  const surface = (offset: number): Oklch => [toSurface(base + away * offset), surfaceChroma, hue];

  // With a base of 0.563 on a light page this is 0.563 - 0.35 = 0.213, raised to 0.25; the text on
  // it is then the pale 0.98.
  const primaryLightness = clamp(base + away * 0.35, isDark ? 0.55 : 0.25, isDark ? 0.85 : 0.55);
  // At least 0.15, so buttons stay coloured even where the chosen colour is faint; a true grey
  // stays grey.
  const primary: Oklch = [primaryLightness, isGrey ? 0 : clamp(chroma, 0.15, 0.4), hue];
  const onPrimary: Oklch = [primaryLightness < 0.5 ? 0.98 : 0.08, 0, 0];
  const text: Oklch = [isDark ? 0.98 : 0.08, 0, 0];
  const mutedText: Oklch = [toSurface(base + away * 0.38), 0, 0];
  const card = surface(preset.offsetCard);

  let frame = card;
  let sidebar = surface(preset.offsetSidebar);
  if (preset.chrome) {
    const { anchorDepth, chromaMax, chromaMult, hueOffset, lightnessAdjust } = preset.chrome;
    // An elevated frame starts from the card, a sunken one from below the background: midnight at
    // 0.5 gives 0.5 - 0.07 = 0.43.
    const anchor = isSunken ? toSurface(base - anchorDepth) : card[0];
    // Adding 360 before the remainder keeps a negative offset in range: hue 2 with offset -4
    // becomes 358. A grey skips the offset, or its hue would no longer be 0.
    frame = [
      toSurface(anchor + lightnessAdjust),
      clamp(surfaceChroma * chromaMult, 0, chromaMax),
      isGrey ? 0 : (hue + hueOffset + 360) % 360,
    ];
    sidebar = frame;
  }

  const colors: Record<string, Oklch> = {
    '--background': surface(0),
    '--foreground': text,
    '--card': card,
    '--card-foreground': text,
    '--popover': surface(preset.offsetPopover),
    '--popover-foreground': text,
    '--primary': primary,
    '--primary-foreground': onPrimary,
    '--secondary': surface(preset.offsetSecondary),
    '--secondary-foreground': text,
    '--muted': surface(preset.offsetMuted),
    '--muted-foreground': mutedText,
    '--accent': surface(preset.offsetAccent),
    '--accent-foreground': text,
    '--border': surface(preset.offsetBorder),
    '--input': surface(preset.offsetInput),
    '--ring': primary,
    '--sidebar': sidebar,
    '--sidebar-foreground': text,
    '--sidebar-primary': primary,
    '--sidebar-primary-foreground': onPrimary,
    '--sidebar-accent': surface(preset.offsetSidebarAccent),
    '--sidebar-accent-foreground': text,
    '--sidebar-border': surface(preset.offsetSidebarBorder),
    '--sidebar-ring': primary,
    '--toolbar-bg': frame,
    '--controls-bg': frame,
    '--breadcrumb-bg': frame,
  };
  const derived = Object.entries(colors).map(([name, oklch]) => [name, formatOklch(...oklch)]);
  // Later entries win, so messageColors replaces the fixed --destructive when it returns any
  // colours, and leaves it standing when it returns none.
  return {
    ...Object.fromEntries(derived),
    ...FIXED_COLORS,
    ...messageColors(base, isDark),
    'color-scheme': isDark ? 'dark' : 'light',
  };
}

/**
 * Paired by position with the lists in messageColors, so both must keep the same order.
 */
const MESSAGES = ['--destructive', '--success', '--warning', '--info'];

/** The bright messages of the dark theme are read on dark pages only. */
function messageColors(base: number, isDark: boolean): Palette {
  const colors = () => {
    // The light theme's.
    if (base > 0.75) return ['0.54 0.2 27', '0.51 0.12 155', '0.54 0.115 70', '0.51 0.11 240'];
    // Halfway between black and white there is room for little more than dark or bright.
    if (!isDark) return ['0.27 0.11 27', '0.25 0.06 155', '0.27 0.06 70', '0.25 0.08 260'];
    // At 0.35 and below nothing is named, and the page's own dark theme supplies the messages,
    // apart from the fixed --destructive.
    return base > 0.35 ? ['0.89 0.06 22', '0.92 0.08 155', '0.93 0.08 90', '0.92 0.04 240'] : [];
  };
  return Object.fromEntries(colors().map((color, at) => [MESSAGES[at], `oklch(${color})`]));
}

/** What means the same in every theme. */
const FIXED_COLORS: Palette = {
  '--destructive': 'oklch(0.704 0.191 22.216)',
  '--chart-1': 'oklch(0.488 0.243 264.376)',
  '--chart-2': 'oklch(0.696 0.170 162.480)',
  '--chart-3': 'oklch(0.769 0.188 70.080)',
  '--chart-4': 'oklch(0.627 0.265 303.900)',
  '--chart-5': 'oklch(0.645 0.246 16.439)',
};

function formatOklch(l: number, c: number, h: number): string {
  return `oklch(${l.toFixed(3)} ${c.toFixed(3)} ${h.toFixed(1)})`;
}

/** Of a colour like #0066ff. */
function hexToOklch(hex: string): Oklch {
  // Needs the leading # and six digits: #0066ff is cut into 00, 66 and ff, which are 0, 0.4 and 1
  // before srgbToLinear.
  const [r = 0, g = 0, b = 0] = [1, 3, 5].map((at) =>
    srgbToLinear(Number.parseInt(hex.slice(at, at + 2), 16) / 255),
  );
  const long = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b);
  const medium = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b);
  const short = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b);
  const lightness = 0.2104542553 * long + 0.793617785 * medium - 0.0040720468 * short;
  const towardsRed = 1.9779984951 * long - 2.428592205 * medium + 0.4505937099 * short;
  const towardsYellow = 0.0259040371 * long + 0.7827717662 * medium - 0.808675766 * short;
  const hue = (Math.atan2(towardsYellow, towardsRed) * 180) / Math.PI;
  // atan2 gives -180 to 180 degrees; negative hues are moved up so the result lies between 0 and
  // 360.
  return [lightness, Math.hypot(towardsRed, towardsYellow), hue < 0 ? hue + 360 : hue];
}

function srgbToLinear(channel: number): number {
  return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
}

/** Neither quite black nor quite white. */
const toSurface = (lightness: number) => clamp(lightness, 0.02, 0.98);

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));
