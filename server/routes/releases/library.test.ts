import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DocumentsAnswer } from '../../../common/releases/documents';
import type { ModelAnswer, ModelDetailAnswer, ModelListAnswer } from '../../../common/releases/models';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { busEmit } from '../../lib/http/event-bus';
import {
  MULTI_PAGE_REASON,
  UNRECORDED_REASON,
  UNRESOLVED_REASONS,
} from '../../services/releases/getty-release-rules';
import { getReleasesRoot } from '../../services/releases/model-release-paths';
import { getModel, renameModel, updateModel } from '../../services/releases/model-release-store';
import { closeDatabase, getDb } from '../../services/storage/database';
import { modelReleaseDocumentRoutes } from './model-release-documents';
import { modelReleaseEnabledRoutes } from './model-release-enabled';
import { modelReleaseGenerationRoutes } from './model-release-generation';
import { modelReleaseImportRoutes } from './model-release-import';
import { modelReleaseRoutes } from './model-releases';

vi.mock('../../lib/http/event-bus');

const served = serveRoutes(
  modelReleaseRoutes,
  modelReleaseGenerationRoutes,
  modelReleaseDocumentRoutes,
  modelReleaseImportRoutes,
  modelReleaseEnabledRoutes,
);
const ask = (method: string, path: string, body?: object) =>
  served.ask(method, `/api/model-releases${path}`, body);
const answer = async <Answer>(...request: Parameters<typeof ask>) => (await ask(...request))[1] as Answer;
const root = getReleasesRoot();

beforeEach(() => {
  vi.mocked(busEmit).mockClear();
  openMemoryDatabase();
  rmSync(root, { recursive: true, force: true });
});
afterEach(() => {
  closeDatabase();
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const DOCUMENT = 'Alex-Beach-20260314.pdf';
const SHOOT = { purpose: 'Beach', shootDate: '2026-03-14' };
const SIGNED = { signaturePath: 'M 1 2 L 3 4', dateOfBirth: '1990-01-02' };
const CREATOR = {
  releaseCreatorName: 'Pat',
  releaseCreatorEmail: 'p@x.test',
  releaseCreatorSignature: 'M 1 1',
};
const GENERATE = { ...SHOOT, modelIds: [1], shootCountry: 'HK', format: 'pdf' };

const uri = (type: string, content: string | Buffer) =>
  `data:${type};base64,${Buffer.from(content).toString('base64')}`;
const add = async (fullLegalName: string, more = {}) =>
  (await answer<ModelAnswer>('POST', '/models', { fullLegalName, ...more })).model;
const edit = async (id: number, patch: object) =>
  (await answer<ModelAnswer>('PUT', `/models/${id}`, patch)).model;
const list = () => answer<ModelListAnswer>('GET', '/models');
const importFor = (id: number, more = {}) =>
  ask('POST', `/models/${id}/releases/import`, {
    ...SHOOT,
    enhanced: false,
    dataUri: uri('application/pdf', 'signed'),
    ...more,
  });
function place(...paths: string[]) {
  for (const path of paths) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), path);
  }
}

describe('models', () => {
  it('keeps a name that is too long for a folder', async () => {
    const name = '陳'.repeat(100);
    await add(name);
    expect(await importFor(1, { purpose: name })).toMatchObject([200, { release: { purpose: name } }]);
    expect(await answer('GET', '/models/1')).toMatchObject({
      model: { fullLegalName: name },
      releases: [{ missing: false }],
    });
  });

  it('keeps every field in its own type, whatever an edit brings', async () => {
    await add('Alex', { town: 'Tai O', phone: '1' });
    const patch = {
      fullLegalName: ' ',
      town: null,
      zip: 852,
      ethnicities: ['Thai', 5],
      guardianEnabled: true,
      folderName: '..',
      id: 9,
    };
    expect(await edit(1, patch)).toMatchObject({
      id: 1,
      fullLegalName: 'Alex',
      folderName: 'Alex',
      town: '',
      zip: '852',
      phone: '1',
      ethnicities: ['Thai'],
      guardianEnabled: true,
    });
    getDb().exec("UPDATE models SET ethnicities = '{'");
    expect(getModel(1)?.ethnicities).toEqual([]);
  });

  it.each([
    ['POST', '/models', { fullLegalName: ' ' }, 400, 'Full legal name is required'],
    ['POST', '/models', { fullLegalName: 'A', signaturePath: 5 }, 400, 'signature-invalid'],
    ['PUT', '/models/1', { signaturePath: 'M 1"' }, 400, 'signature-invalid'],
    ['PUT', '/models/x', {}, 404, 'Model not found'],
    ['POST', '/models/1/photo', { dataUri: uri('image/gif', 'x') }, 400, 'Expected a base64 image data URI'],
    ['PATCH', '/releases/9', { enabled: 'false' }, 400, 'enabled must be true or false'],
    ['PATCH', '/releases/1.5', { enabled: true }, 404, 'Release not found'],
  ])('refuses %s %s %j', async (method, path, body, status, error) => {
    await add('Alex');
    expect(await ask(method, path, body)).toEqual([status, { error }]);
  });

  it('serves a portrait, and nothing from outside the folder', async () => {
    await add('Alex');
    await ask('POST', '/models/1/photo', { dataUri: uri('image/JPEG', 'face') });
    const photo = async () => {
      const reply = await served.send('GET', '/api/model-releases/models/1/photo');
      return [reply.status, await reply.text()];
    };
    expect([getModel(1)?.profileImage, await photo()]).toEqual(['profile.jpg', [200, 'face']]);
    place('secret.jpg');
    for (const profileImage of ['../secret.jpg', 'gone.jpg', '']) {
      await edit(1, { profileImage });
      expect(await photo()).toEqual([404, '']);
    }
  });
});

describe('renaming', () => {
  const chosen = () =>
    JSON.parse(getDb().prepare('SELECT getty_release_docs FROM image_metadata').pluck().get() as string);
  const choose = (...paths: string[]) =>
    getDb()
      .prepare("INSERT INTO image_metadata (file_path, file_mtime, getty_release_docs) VALUES ('/a', 1, ?)")
      .run(JSON.stringify(paths));

  it.each(['Alexa', 'ALEX'])(
    'to %s takes the documents along, and the files that chose them',
    async (name) => {
      await add('Alex');
      await importFor(1);
      choose(`Alex/${DOCUMENT}`, 'alex\\b.pdf', 'Alex02/c.pdf', 'Alex');
      await edit(1, { fullLegalName: name });
      expect([readdirSync(root), readdirSync(join(root, name))]).toEqual([[name], [DOCUMENT]]);
      expect(chosen()).toEqual([`${name}/${DOCUMENT}`, `${name}\\b.pdf`, 'Alex02/c.pdf', 'Alex']);
      expect((await list()).releaseTotal).toBe(1);
      const payload = { type: 'releases:folder-moved', from: 'Alex', to: name };
      expect(busEmit).toHaveBeenCalledExactlyOnceWith('status', { type: payload.type, payload });
    },
  );

  it('changes nothing when the folder cannot be moved', async () => {
    await add('Alex');
    await importFor(1);
    choose('Alex/a.pdf');
    // A link that leads nowhere passes for an empty folder, but cannot be removed as one.
    symlinkSync('nowhere', join(root, 'Bo'));
    expect(() => renameModel(1, 'Bo')).toThrow();
    expect(busEmit).not.toHaveBeenCalled();
    expect([getModel(1)?.fullLegalName, getModel(1)?.folderName, chosen()]).toEqual([
      'Alex',
      'Alex',
      ['Alex/a.pdf'],
    ]);
  });

  it('brings a deleted model back, and records its document again', async () => {
    await add('Alex');
    await importFor(1);
    await ask('DELETE', '/models/1');
    const { id } = await add('New model');
    await ask('GET', `/models/${id}`);
    await edit(id, { fullLegalName: 'alex' });
    expect([getModel(id)?.folderName, readdirSync(root)]).toEqual(['Alex', ['Alex']]);
    await edit(id, { fullLegalName: 'Alex' });
    const taken = [400, { error: 'filename-taken', fileName: DOCUMENT }];
    expect(await importFor(id, { dataUri: uri('application/pdf', 'other') })).toEqual(taken);
    expect(await importFor(id)).toMatchObject([200, { release: { origin: 'imported-standard' } }]);
    expect(await importFor(id)).toEqual(taken);
  });

  it('never mixes the files of two people', async () => {
    place('Alex/old.pdf', 'Bo/own.pdf');
    await add('Bo');
    expect((await edit(1, { fullLegalName: 'Alex' })).folderName).toBe('Alex02');
    expect((await add('alex 02')).folderName).toBe('alex0202');
    expect(readdirSync(join(root, 'Alex02'))).toEqual(['own.pdf']);
  });
});

describe('rows follow the disk', () => {
  it.each(['', 'Alex'])('loses nothing while the folder %j is away', async (name) => {
    storeSettings(CREATOR);
    await add('Alex', SIGNED);
    await importFor(1);
    const [folder, away] = [join(root, name), `${root}-away`];
    renameSync(folder, away);

    expect((await answer<ModelDetailAnswer>('GET', '/models/1')).releases).toMatchObject([{ missing: true }]);
    const refused = [400, { error: expect.stringContaining('is not there') }];
    expect(await importFor(1, { purpose: 'City' })).toEqual(refused);
    expect(await ask('POST', '/models/1/photo', { dataUri: uri('image/png', 'x') })).toEqual(refused);
    expect(await ask('POST', '/generate/prepare', GENERATE)).toEqual(refused);
    await edit(1, { fullLegalName: 'Alexa' });
    expect([existsSync(folder), (await list()).releaseTotal]).toEqual([false, 1]);

    renameSync(away, folder);
    expect((await answer<ModelDetailAnswer>('GET', '/models/1')).releases).toMatchObject([
      { missing: false },
    ]);
    rmSync(join(root, 'Alex', DOCUMENT));
    expect((await list()).releaseTotal).toBe(0);
  });

  it('tells Getty’s picker what each document is', async () => {
    await add('Alex');
    await add('Bo');
    await importFor(1);
    await ask('PATCH', '/releases/1', { enabled: false });
    place(
      's.pdf',
      'Gone/g.pdf',
      `Bo/${DOCUMENT}`,
      'Bo/X.jpg',
      'Bo/X-02.JPG',
      'Bo/X-2.jpg',
      'Bo/Profile.JPG',
      'Bo/a.txt',
    );
    const { documents } = await answer<DocumentsAnswer>('GET', '/documents');
    expect(
      Object.fromEntries(documents.map((entry) => [entry.relativePath.replace('\\', '/'), entry.reason])),
    ).toEqual({
      's.pdf': UNRESOLVED_REASONS['stray-file'],
      'Gone/g.pdf': UNRESOLVED_REASONS['no-model-record'],
      [`Alex/${DOCUMENT}`]: '',
      [`Bo/${DOCUMENT}`]: UNRECORDED_REASON,
      'Bo/X.jpg': MULTI_PAGE_REASON,
      'Bo/X-02.JPG': UNRECORDED_REASON,
      'Bo/X-2.jpg': UNRECORDED_REASON,
    });
    expect(documents.filter((entry) => entry.selectable)).toMatchObject([
      { enabled: false, models: [{ id: 1 }] },
    ]);
  });
});

describe('import', () => {
  const LIMIT = 7_340_032;

  it.each([
    ["Getty's enhanced release", { enhanced: undefined }],
    ['A purpose and a shoot date', { purpose: ' ' }],
    ['a real date', { shootDate: '2026-02-30' }],
    ['Expected a base64 data URI', { dataUri: 'data:image/png;base64,' }],
    ['Only PDF, JPG or PNG', { dataUri: uri('image/jpg', 'x') }],
    ['is 7.0 MB and the limit is 7.0 MB', { dataUri: uri('image/png', Buffer.alloc(LIMIT + 1)) }],
  ])('refuses with "%s" and creates nothing', async (error, more) => {
    await add('Alex');
    expect(await importFor(1, more)).toEqual([400, { error: expect.stringContaining(error) }]);
    expect(existsSync(root)).toBe(false);
  });

  it('takes a file at the limit', async () => {
    await add('Alex');
    await importFor(1, { dataUri: uri('application/pdf', Buffer.alloc(LIMIT)) });
    expect(readFileSync(join(root, 'Alex', DOCUMENT)).length).toBe(LIMIT);
  });
});

describe('generation', () => {
  const prepare = (more = {}) =>
    answer('POST', '/generate/prepare', { ...GENERATE, modelIds: [1, 2], ...more });

  it('names the first thing that is wrong', async () => {
    await add('Alex', SIGNED);
    await add('Bo');
    expect(await prepare({ purpose: '' })).toEqual({ error: 'creator-identity-missing' });
    storeSettings({ ...CREATOR, releaseCreatorSignature: ' ' });
    expect(await prepare({ purpose: '' })).toEqual({ error: 'Shoot purpose and date are required' });
    expect(await prepare({ modelIds: [7] })).toEqual({ error: 'Select at least one model' });
    expect(await prepare()).toEqual({ error: 'creator-signature-missing' });
    storeSettings(CREATOR);
    expect(await prepare()).toEqual({ error: 'signatures-outstanding', unsigned: [{ id: 2, name: 'Bo' }] });
    updateModel(2, { signaturePath: '"><b' });
    expect(await prepare()).toEqual({ error: 'signature-invalid', invalid: [{ id: 2, name: 'Bo' }] });
    updateModel(2, { ...SIGNED, dateOfBirth: 'hello' });
    expect((await list()).models.map(({ missingField }) => missingField)).toEqual(['', 'date of birth']);
    expect(await prepare()).toEqual({ error: 'date-of-birth-missing' });
    updateModel(2, SIGNED);
    place('Bo/Bo-Beach-20260314.pdf');
    expect(await prepare()).toEqual({ error: 'filename-taken', fileName: 'Bo-Beach-20260314.pdf' });
    expect(await prepare({ preview: true })).toMatchObject({ targets: [], models: [{ id: 1 }, { id: 2 }] });
    expect(readdirSync(root)).toEqual(['Bo']);
    for (const modelIds of [[{ toString: 1 }], [{}], { id: 1 }]) {
      expect(await prepare({ modelIds })).toEqual({ error: 'Name each model by its number' });
    }
    const written = [{ modelId: { toString: 1 }, fileName: DOCUMENT }];
    expect(await answer('POST', '/generate/complete', { ...GENERATE, written })).toEqual({
      error: 'Name each model by its number',
    });
    expect(await prepare({ modelIds: [1], format: '/../../x' })).toMatchObject({
      targets: [{ outputPath: join(root, 'Alex', 'Alex-Beach-20260314.jpg') }],
    });
  });

  it('records what was written, on the local day, and uses up only those signatures', async () => {
    vi.stubEnv('TZ', 'Asia/Hong_Kong');
    vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-14T23:00Z') });
    await add('Alex', SIGNED);
    await add('Bo', SIGNED);
    place(`Alex/${DOCUMENT}`);
    const written = [
      { modelId: 1, fileName: DOCUMENT },
      { modelId: 2, fileName: `../Alex/${DOCUMENT}` },
    ];
    await ask('POST', '/generate/complete', { ...GENERATE, modelIds: [1, 2], written });
    await ask('POST', '/generate/complete', { ...GENERATE, written });
    expect((await list()).models).toMatchObject([
      { releaseCount: 1, hasSignature: false },
      { releaseCount: 0, hasSignature: true },
    ]);
    expect((await answer<ModelDetailAnswer>('GET', '/models/1')).releases).toMatchObject([
      { id: 2, dateSigned: '2026-03-15', origin: 'generated', shootCountry: 'HK' },
    ]);
    expect(await answer('GET', '/filename?modelId=1&purpose=Beach&shootDate=2026-03-14&format=pdf')).toEqual({
      fileName: DOCUMENT,
      taken: true,
    });
  });
});
