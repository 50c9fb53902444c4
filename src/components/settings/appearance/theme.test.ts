/*
 * Checks the palette as numbers and the hook on a real document element. The table pins colours
 * for chosen pairs of colour and style, a grey goes through a style that turns the hue, and one
 * rendered hook is taken through custom, dark, system and light in turn. That last test depends on
 * its order, since each step starts from what the one before left on the page.
 */
import { renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useApplyTheme } from './apply-theme';
import { deriveCustomPalette } from './custom-palette';

const BLUE = '#0066ff';

it.each([
  // colour, style, some of its colours
  [
    BLUE,
    'minimal',
    { background: '0.563 0.120 260.8', foreground: '0.080 0.000 0.0', card: '0.523 0.120 260.8' },
  ],
  [BLUE, 'minimal', { primary: '0.250 0.241 260.8', 'primary-foreground': '0.980 0.000 0.0' }],
  [BLUE, 'minimal', { 'muted-foreground': '0.183 0.000 0.0', border: '0.393 0.120 260.8' }],
  [BLUE, 'no such style', { sidebar: '0.543 0.120 260.8', 'toolbar-bg': '0.523 0.120 260.8' }],
  [
    BLUE,
    'midnight',
    { background: '0.500 0.100 260.8', card: '0.570 0.100 260.8', sidebar: '0.430 0.060 260.8' },
  ],
  [BLUE, 'midnight', { primary: '0.850 0.241 260.8', 'primary-foreground': '0.080 0.000 0.0' }],
  [BLUE, 'obsidian', { background: '0.500 0.000 260.8', primary: '0.850 0.241 260.8' }],
  ['#f5f5f0', 'sharp', { background: '0.960 0.007 106.5', card: '0.870 0.007 106.5' }],
  ['#f5f5f0', 'midnight', { background: '0.500 0.007 106.5', foreground: '0.980 0.000 0.0' }],
])('%s in the style %s', (color, style, expected) => {
  const palette = deriveCustomPalette(color, style);
  // The table leaves out the two dashes and the oklch() around the numbers; they are added here.
  // Variables not named in a row are not compared.
  const wanted = Object.entries(expected).map(([name, value]) => [`--${name}`, `oklch(${value})`]);
  expect(palette).toMatchObject(Object.fromEntries(wanted));
});

it('gives a grey theme no colour anywhere, its frame included', () => {
  // Dusk shifts the hue by 6 degrees, which would show up as 6.0 if greys were not exempt. Chart
  // and message colours are fixed sets with colour of their own, so they are left out.
  const derived = Object.entries(deriveCustomPalette('#777777', 'dusk')).filter(
    ([name]) => !/chart|destructive|success|warning|info|color-scheme/.test(name),
  );
  // Compared with an empty list so that a failure prints the offending variables.
  expect(derived.filter(([, value]) => !value.endsWith(' 0.000 0.0)'))).toEqual([]);
});

afterEach(() => vi.unstubAllGlobals());

it('dresses the page, undresses it again, and follows the system where it may', () => {
  // The hook needs no more of a media query than matches and the two listener methods.
  const system = Object.assign(new EventTarget(), { matches: false });
  vi.stubGlobal('matchMedia', () => system);
  const root = document.documentElement;
  const looks = () => [root.classList.contains('dark'), root.style.getPropertyValue('--card') !== ''];

  const { rerender } = renderHook(({ theme }) => useApplyTheme(theme, '#ffffff', 'sharp'), {
    initialProps: { theme: 'custom' },
  });
  expect(looks()).toEqual([true, true]);
  rerender({ theme: 'dark' });
  expect(looks()).toEqual([true, false]);
  // Stricter than the look at --card: no variable of the palette may stay behind, color-scheme
  // included.
  expect(root.style).toHaveLength(0);
  rerender({ theme: 'system' });
  expect(looks()).toEqual([false, false]);
  // Set before the event, because the hook reads matches again and ignores the event itself.
  system.matches = true;
  system.dispatchEvent(new Event('change'));
  expect(looks()).toEqual([true, false]);
  rerender({ theme: 'light' });
  // The system is still dark here, so a listener left over from the system theme would bring the
  // dark class back.
  system.dispatchEvent(new Event('change'));
  expect(looks()).toEqual([false, false]);
});
