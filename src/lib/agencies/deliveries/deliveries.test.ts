import { expect, test } from 'vitest';
import { parseListSetting, toggleListSetting, visibilityEntries } from '../../settings/list-setting';
import { SECRET_MASK } from '../../settings/settings';
import { initI18n, type Translate } from '../../text/i18n';
import { commonParentFolder } from '../upload-targets';
import { contentTypeChips } from './content-type-chips';
import { agencyCsvExportMessages } from './csv-export';
import {
  emptyFtpFormValues,
  type FtpFormValues,
  formValuesToPayload,
  switchFormProtocol,
  validateFtpFormValues,
} from './destination-form';

test.each([
  [['C:\\a.jpg', 'C:\\b.jpg'], 'C:\\'],
  [['/a.jpg'], '/'],
  [['/x/a.jpg', '/X/b.jpg'], '/x'],
  [['/x/a.jpg', '/y/b.jpg'], null],
  [['a.jpg'], null],
  [[], null],
])('the folder of %j is %s', (paths, folder) => {
  expect(commonParentFolder(paths.map((path) => ({ path })))).toBe(folder);
});

test('a backslash in a name leads to no other folder', () => {
  const files = ['a.jpg', 'b\\c.jpg'].map((name) => ({ path: `/x/${name}`, name }));
  expect(commonParentFolder(files)).toBe('/x');
});

test.each([
  ['adobe', 'editorial', 'editorial 1, ai 1, commercial 2'],
  ['adobe', undefined, 'ai 1, commercial 3'],
  ['getty', 'editorial', 'editorial 1, ai 1, commercial 2'],
  ['shutterstock', undefined, 'editorial 1, ai 1, illustration 1, commercial 1'],
  ['depositphotos', undefined, 'editorial 1, ai 1 not sent, illustration 1, commercial 1'],
] as const)('the files go to %s with the pick %s as %s', (agency, pick, expected) => {
  const files = [
    { mediaType: 'photo' },
    { mediaType: 'photo', aiGenerated: true },
    { mediaType: 'video', illustration: true },
    { mediaType: 'video', editorial: true },
  ];
  const chips = contentTypeChips(files, agency, pick);
  expect(
    chips.map(({ type, count, notSent }) => `${type} ${count}${notSent ? ' not sent' : ''}`).join(', '),
  ).toBe(expected);
});

const FORM: FtpFormValues = {
  ...emptyFtpFormValues,
  name: 'Mine',
  host: 'nas.test',
  username: 'jane',
  password: 'x',
};

test.each<[Partial<FtpFormValues>, string | undefined, string[]]>([
  [{}, undefined, []],
  [emptyFtpFormValues, undefined, ['name', 'host', 'username', 'password']],
  [{ name: ' nas ' }, undefined, ['duplicate']],
  [{ name: 'nas', password: SECRET_MASK }, 'id', []],
  [{ password: SECRET_MASK }, undefined, ['password']],
  [{ host: 'nas.test/in', port: '65536' }, undefined, ['host', 'port']],
  [{ host: 'nas.test:21', port: '2e1' }, undefined, ['host', 'port']],
])('the form %j of %s has the problems %j', (change, id, problems) => {
  expect(validateFtpFormValues({ ...FORM, ...change }, [{ id: 'id', name: 'NAS' }], id)).toEqual(problems);
});

test('a typed port stays with another protocol, and an untouched password is not sent', () => {
  expect(switchFormProtocol(FORM, 'sftp').port).toBe('22');
  expect(switchFormProtocol({ ...FORM, port: '2121' }, 'sftp').port).toBe('2121');
  expect(formValuesToPayload({ ...FORM, password: SECRET_MASK })).not.toHaveProperty('password');
});

test.each([
  [['C:\\p\\p_pond5.csv'], 0, 'Exported 1 CSV — p_pond5.csv'],
  [['/p/a.csv', '/p/b.csv'], 1, 'Exported 2 CSVs — a.csv, b.csv (1 skipped)'],
  [[], 2, 'Nothing exported (2 skipped) — the selected agencies do not match the selected files.'],
])('tells of the export of %j', (written, outside, text) => {
  const body = { written, skipped: Array(outside).fill({}), warnings: ['No title.'] };
  expect(agencyCsvExportMessages(initI18n().t as Translate, { ok: true, body })).toEqual([
    [written.length > 0 ? 'success' : 'warning', text],
    ['warning', 'No title.'],
  ]);
});

test('a list setting keeps its order and forgets strangers; a running card is never hidden', () => {
  const order = ['a', 'b', 'c'];
  expect(parseListSetting(' c,gone,a,a', order)).toEqual(['a', 'c']);
  expect([toggleListSetting(['c'], 'a', order), toggleListSetting(['a', 'c'], 'c', order)]).toEqual([
    'a,c',
    'a',
  ]);
  expect(visibilityEntries(order, order, () => false).allHidden).toBe(true);
  expect(visibilityEntries(order, order, (key) => key === 'b')).toMatchObject({
    hiddenCount: 2,
    allHidden: false,
  });
});
