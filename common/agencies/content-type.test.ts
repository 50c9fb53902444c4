import { describe, expect, it } from 'vitest';
import type { ContentTypePick } from './content-type';
import {
  applyContentTypePick,
  isCsvFtpFormat,
  parseContentTypeOverride,
  pickForFile,
  validateJobOverride,
} from './content-type';

const ADOBE = 'cannot be sent to Adobe Stock. Allowed: commercial, editorial, ai, illustration.';
const NO_PICK = 'no content type can be picked for that agency.';

describe('parseContentTypeOverride', () => {
  it('accepts the picks of the agency, and no pick at all', () => {
    expect(parseContentTypeOverride('adobe', 'ai')).toEqual({ ok: true, pick: 'ai' });
    expect(parseContentTypeOverride('adobe', undefined)).toEqual({ ok: true });
    expect(parseContentTypeOverride(undefined, undefined)).toEqual({ ok: true });
  });

  it.each([
    [
      'shutterstock',
      'ai',
      '"ai" cannot be sent to Shutterstock. Allowed: commercial, editorial, illustration.',
    ],
    ['getty', null, 'null cannot be sent to Getty / iStock. Allowed: commercial, editorial, illustration.'],
    ['pond5', '', '"" cannot be sent to Pond5. Allowed: commercial, editorial.'],
    ['adobe', 'Editorial', `"Editorial" ${ADOBE}`],
    ['adobe', 'say "ai"', `"say \\"ai\\"" ${ADOBE}`],
    ['adobe', 5, `(number 5) ${ADOBE}`],
    ['adobe', true, `(boolean true) ${ADOBE}`],
    ['adobe', ['ai'], `(an array) ${ADOBE}`],
    ['adobe', { pick: 'ai' }, `(an object) ${ADOBE}`],
    ['shutter', 'editorial', `"editorial" cannot be sent to "shutter": ${NO_PICK}`],
    ['toString', 'editorial', `"editorial" cannot be sent to "toString": ${NO_PICK}`],
    [undefined, 'editorial', '"editorial" needs an agency to be sent to.'],
    ['', 'editorial', '"editorial" needs an agency to be sent to.'],
  ])('refuses for %s: %j', (agency, raw, error) => {
    expect(parseContentTypeOverride(agency, raw)).toEqual({ ok: false, error: `Content type ${error}` });
  });
});

describe('validateJobOverride', () => {
  it.each([undefined, null, 'editorial', 3, [{ contentTypeOverride: 'ai' }], {}])(
    'finds no pick in the options %j',
    (options) => {
      expect(validateJobOverride('ai-only', 'adobe', options)).toEqual({ ok: true });
    },
  );

  it.each([
    ['ai-only', '"ai-only"'],
    [undefined, '"undefined"'],
    [{ toString: null }, '"(an object)"'],
  ])('refuses a pick for the intent %j, which has no submit step', (intent, shown) => {
    expect(validateJobOverride(intent, 'adobe', { contentTypeOverride: 'ai' })).toEqual({
      ok: false,
      error: `A content type can only be picked for a submit-only or tavik-submit job, not ${shown}.`,
    });
  });

  it('tests the pick for the agency of the job', () => {
    const check = (agency: unknown, contentTypeOverride: unknown) =>
      validateJobOverride('submit-only', agency, { contentTypeOverride });
    expect(check('adobe', 'ai')).toEqual({ ok: true, pick: 'ai' });
    expect(check('getty', 'ai')).toMatchObject({ ok: false });
    expect(check('adobe', null)).toMatchObject({ ok: false });
    expect(check(7, 'ai')).toEqual({
      ok: false,
      error: 'Content type "ai" needs an agency to be sent to.',
    });
  });
});

describe('applyContentTypePick', () => {
  const marks = { editorial: true, aiGenerated: false, illustration: false, folderForcedFlags: {} };

  it.each<[ContentTypePick, Partial<typeof marks>]>([
    ['commercial', { editorial: false }],
    ['editorial', {}],
    ['ai', { editorial: false, aiGenerated: true }],
    ['illustration', { editorial: false, illustration: true }],
  ])('%s replaces the marks on a copy', (pick, changes) => {
    const before = structuredClone(marks);
    expect(applyContentTypePick(marks, pick)).toEqual({ ...marks, ...changes });
    expect(marks).toEqual(before);
  });

  it('leaves the flags alone without a pick and on AI-generated files', () => {
    const generated = { editorial: false, aiGenerated: true, illustration: true };
    expect(applyContentTypePick(marks)).toBe(marks);
    expect(applyContentTypePick(generated, 'editorial')).toBe(generated);
  });
});

it.each<[string, boolean, ContentTypePick, ContentTypePick | undefined]>([
  ['adobe', true, 'illustration', 'commercial'],
  ['adobe', true, 'editorial', 'commercial'],
  ['adobe', true, 'ai', 'ai'],
  ['adobe', false, 'illustration', 'illustration'],
  ['getty', true, 'editorial', undefined],
  ['getty', false, 'editorial', 'editorial'],
  ['shutterstock', true, 'editorial', 'editorial'],
])('pickForFile: %s, video %s, %s gives %s', (agency, isVideo, pick, expected) => {
  expect(pickForFile(agency, isVideo, pick)).toBe(expected);
});

it('isCsvFtpFormat knows layouts, not agencies', () => {
  const values = ['deposit', '123rf', 'depositphotos', 'Vecteezy', ['deposit'], undefined];
  expect(values.filter(isCsvFtpFormat)).toEqual(['deposit', '123rf']);
});
