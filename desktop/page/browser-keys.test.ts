import { expect, it } from 'vitest';
import { isBrowserShortcut } from './browser-keys';

function stroke(keys: string) {
  const key = keys.split('+').at(-1) as string;
  const has = (name: string) => keys.includes(`${name}+`);
  const keyCode = key.length === 1 ? key.charCodeAt(0) : 0;
  return {
    key,
    keyCode,
    ctrlKey: has('Ctrl'),
    metaKey: has('Cmd'),
    shiftKey: has('Shift'),
    altKey: has('Alt'),
  };
}

it.each([
  ['linux', true, 'Ctrl+R Ctrl+Shift+R F5 Ctrl+S Ctrl+P Ctrl+H Ctrl+J Ctrl+U Ctrl+Shift+C Ctrl+Shift+Delete'],
  ['win32', false, 'R F2 Ctrl+A Ctrl+V Ctrl+Y Ctrl+Shift+Z Ctrl+Alt+S Ctrl+Delete Ctrl+0'],
  ['darwin', true, 'Cmd+R Cmd+P Cmd+Y Cmd+Alt+U'],
  ['darwin', false, 'Cmd+C Cmd+Q Cmd+H Ctrl+E Alt+S'],
])('on %s, kept from the browser: %s for %s', (platform, isKept, all) => {
  expect(all.split(' ').filter((keys) => isBrowserShortcut(stroke(keys), platform) !== isKept)).toEqual([]);
});
