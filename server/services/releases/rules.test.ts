import { expect, it } from 'vitest';
import { toGettyEthnicities, toGettyGender } from './getty-release-rules';
import { buildReleaseFilename } from './model-release-filename';
import { deriveFolderName } from './model-release-paths';

it.each([
  ['陳 大文', [], '陳大文'],
  ['Alex S..', [], 'AlexS'],
  ['../..', [], 'Model'],
  ['A:l\\e\tx', ['Alex', 'Alex02'], 'Alex03'],
  [`a${'陳'.repeat(100)}`, [], `a${'陳'.repeat(79)}`],
])('the folder of %j beside %j is %s', (name, taken: string[], folder) => {
  expect(deriveFolderName(name, (candidate) => taken.includes(candidate))).toBe(folder);
});

it.each([
  ['Alex Sample', ' Beach  - run/2: ', 'Alex-Sample-Beach-run2-20260314.pdf'],
  ['', '..\\x', '..x-20260314.pdf'],
  ['陳 大文', '?', '陳-大文-20260314.pdf'],
  ['Bo', '海'.repeat(100), `Bo-${'海'.repeat(38)}-20260314.pdf`],
  ['陳'.repeat(100), '😀'.repeat(100), `${'陳'.repeat(38)}-${'😀'.repeat(28)}-20260314.pdf`],
])('the document of %j for %j is %s', (name, purpose, fileName) => {
  expect(buildReleaseFilename(name, purpose, '2026-03-14T09:30', 'pdf')).toBe(fileName);
});

it("puts a person into Getty's words", () => {
  expect(['Male', 'Others', ''].map(toGettyGender)).toEqual([
    'Male',
    'Other - refer to release',
    'Other - refer to release',
  ]);
  expect(toGettyEthnicities(['Chinese', ' ', 'Thai'])).toEqual(['Asian, Chinese', 'Thai']);
});
