import { readdirSync, readFileSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { join, posix } from 'node:path';
import { expect, test } from 'vitest';
import { SIDES } from './floors';

const ROOT = join(import.meta.dirname, '..');
const ROOMS = Object.entries(SIDES)
  .flatMap(([side, floors]) => floors.flatMap((names, floor) => names.map((name) => ({ side, floor, name }))))
  .sort((one, other) => other.name.length - one.name.length);

/** Static, bare and dynamic imports, those of types and re-exports included. */
const IMPORT = /(?:^(?:import|export)\b[^'"`;]*?\bfrom|^import|\b(?:import|require)\()\s*['"`]([^'"`]+)/gm;
const TEST_FILE = /\.test(\.tsx?)?$/;
const TEST_HELPER = /^(tests|vitest|@testing-library)(\/|$)/;

function roomOf(path: string) {
  const module = path.replace(/\.tsx?$/, '');
  return ROOMS.find(
    ({ name }) => `${module}/`.startsWith(`${name}/`) || name === `${posix.dirname(module)}/*`,
  );
}

/** Why the file may not import this, if it may not. */
function objection(file: string, specifier: string): string | undefined {
  const from = roomOf(file)!;
  const isTest = TEST_FILE.test(file);
  const isOurs = specifier.startsWith('.');
  const target = isOurs ? posix.join(posix.dirname(file), specifier) : specifier;
  if (TEST_HELPER.test(target) || TEST_FILE.test(target))
    return isTest ? undefined : 'that is for tests only';
  if (!isOurs) return isBuiltin(target) && from.side !== 'server' ? 'a browser has no Node' : undefined;
  const to = roomOf(target);
  if (!to) return 'that lies in no room';
  if (to === from || to.side === 'common') return undefined;
  if (to.side !== from.side) return `${to.name} is on another side`;
  if (to.floor === from.floor) return `${to.name} is on the same floor as ${from.name}`;
  return to.floor > from.floor && !isTest ? `${to.name} stands above ${from.name}` : undefined;
}

function faultsOf(file: string): string[] {
  if (!roomOf(file)) return [`${file} lies in no room`];
  return [...readFileSync(join(ROOT, file), 'utf8').matchAll(IMPORT)].flatMap(([, specifier]) => {
    const why = objection(file, specifier!);
    return why ? [`${file} imports ${specifier}: ${why}`] : [];
  });
}

function modulesIn(folder: string): string[] {
  return readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' })
    .filter((name) => /\.tsx?$/.test(name))
    .map((name) => `${folder}/${name.replaceAll('\\', '/')}`);
}

test.each(['common', 'server', 'desktop', 'src'])('%s keeps to the floors of tests/floors.ts', (folder) => {
  const files = modulesIn(folder);
  expect(files).not.toEqual([]);
  expect(files.flatMap(faultsOf)).toEqual([]);
});

const REQUEST =
  /['"`]\/api\/|\b(?:fetch|fetchJson|callServer|streamRecords)[<(]|new (?:EventSource|XMLHttpRequest)\b/;

test('the page makes its requests in src/lib', () => {
  const files = ['src/components', 'src/processing']
    .flatMap(modulesIn)
    .filter((file) => !TEST_FILE.test(file));
  expect(files.filter((file) => REQUEST.test(readFileSync(join(ROOT, file), 'utf8')))).toEqual([]);
});
