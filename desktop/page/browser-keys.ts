export interface Keystroke {
  key?: string;
  /** What the browser's own shortcuts go by: the Latin letter, also on a Cyrillic keyboard. */
  keyCode?: number;
  ctrlKey?: boolean;
  metaKey?: boolean;
  shiftKey?: boolean;
  altKey?: boolean;
}

/**
 * Whether the browser behind the window would take the keys for one of its commands: reload, save, print, history and
 * the like. Editing text, zooming, full screen and closing stay. Its text is sent to the page, so it stands alone.
 */
export function isBrowserShortcut(stroke: Keystroke, platform: string): boolean {
  const { key = '', keyCode = 0, shiftKey, altKey } = stroke;
  const isMac = platform === 'darwin';
  if (/^(F(1|3|5|7|12)|Browser(Refresh|Home|Search|Favorites))$/.test(key)) return true;
  // On macOS, Control edits text.
  if (!(isMac ? stroke.metaKey : stroke.ctrlKey)) return !isMac && altKey === true && key === 'Home';
  // Windows reports AltGr, which writes letters, as Control with Alt.
  if (altKey && !isMac) return false;
  if (shiftKey && key === 'Delete') return true;
  if (keyCode < 65 || keyCode > 90) return false;
  const kept = shiftKey ? 'VZW' : `ACVXZW${isMac ? 'QHM' : 'Y'}`;
  return !kept.includes(String.fromCharCode(keyCode));
}
