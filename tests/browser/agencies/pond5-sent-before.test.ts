/* What a run to Pond5 does about files, and namesakes of files, that went there before. */
import { renameSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { recordProvenUploads } from '../../../server/services/status-controller/upload-records';
import { getDb } from '../../../server/services/storage/database';
import { leavingNotes } from '../../../server/submission/pond5/run/in-transit';
import { at, call, JSON_HEADERS, library, makeFolder, post } from '../../server/running-library';
import { keepOneChrome } from '../helpers/kept-chrome';
import { onceInIngest, passMinutes } from '../helpers/pond5-pauses';
import { ask, beside, described, pond5, recorded, run, runAgainstPond5 } from '../helpers/pond5-runs';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/pond5-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runAgainstPond5();
keepOneChrome();

/** As while Corvalo is closed: its watcher would forget within seconds what it knew of a folder that vanished. */
async function renameUnseen(folder: string, to: string): Promise<void> {
  const body = JSON.stringify({ path: library });
  await call('/api/workspaces', { method: 'DELETE', headers: JSON_HEADERS, body });
  renameSync(folder, to);
}

const mark = (action: string, names: string[]) =>
  post('/api/untracked-uploads/files', { agency: 'pond5', action, files: names.map((name) => at(name)) });

it("does not put an earlier shoot's text on the clip of a later one", async () => {
  const files = described(['C0001.MP4', 'C0002.MP4']);
  recordProvenUploads('pond5', at('Earlier'), ['C0002.MP4']);
  passMinutes(1);
  recordProvenUploads('pond5', library, files);
  passMinutes(1);
  recordProvenUploads('pond5', at('Later'), ['C0001.MP4']);
  const clips = files.map((name) => pond5.add(name, { title: 'As it was' }));
  expect((await run(files, { mode: 'apply-only' })).said).toContain('1 skipped: name in use');
  expect(clips.map(({ title }) => title)).toEqual(['As it was', 'Title of C0002.MP4']);
});

it('puts no text on the clip of a deleted file of that name, and sends the new one once that is submitted', async () => {
  const files = described(['DJI_0001.MP4']);
  await run(files);
  await post('/api/files/delete', { files: [at('DJI_0001.MP4')] });
  described(files);
  getDb().exec("UPDATE image_metadata SET title = 'New'");
  expect((await run(files)).said).toContain('1 skipped: name in use');
  expect([pond5.clip('DJI_0001.MP4')?.title, recorded(files)]).toEqual(['Title of DJI_0001.MP4', []]);
  for (const clip of pond5.state.clips) clip.place = 'review';
  expect((await run(files)).summary).toMatchObject({ uploaded: 1 });
});

it('knows the clips of renamed files from those of the files that have their names now', async () => {
  const files = described(['1.jpg', '2.jpg']);
  await run(files);
  await post('/api/files/rename', { filePath: at('1.jpg'), newName: 'pier.jpg' });
  await post('/api/files/rename', { filePath: at('2.jpg'), newName: '1.jpg' });
  described(['2.jpg']);
  expect((await run(files)).said).toContain('2 skipped: name in use');
  expect(files.map((name) => pond5.clip(name)?.title)).toEqual(['Title of 1.jpg', 'Title of 2.jpg']);
  expect(recorded(['pier.jpg', ...files])).toEqual(['pier.jpg', '1.jpg']);
});

it('fills the clip of a file whose folder was renamed outside, once it is marked, and sends it no more', async () => {
  const folder = makeFolder('Shoot');
  const files = ['a.jpg', 'b.jpg'];
  described(files.map((name) => `Shoot/${name}`));
  await run(files, { folder });
  await renameUnseen(folder, at('Alps'));
  described(files.map((name) => `Alps/${name}`));
  const moved = { folder: at('Alps') };
  const { said, text } = await run(files, moved);
  expect(said).toContain('mark it as uploaded to Pond5, then use Apply CSV');
  expect(text).toContain('a.jpg: Pond5 lists a clip of this name. If it is the same file, mark it');
  passMinutes(1);
  await mark('mark', ['Alps/a.jpg']);
  expect((await run(files, { ...moved, mode: 'apply-only' })).said).toContain('applied metadata to 1 clip');
  expect(files.map((name) => pond5.clip(name)?.title)).toEqual([
    'Title of Alps/a.jpg',
    'Title of Shoot/b.jpg',
  ]);
  expect(pond5.names()).toEqual(files);
});

it('sends no second copy of a file whose folder was renamed outside after a stopped run', async () => {
  const folder = makeFolder('Stopped');
  described(['Stopped/a.jpg']);
  pond5.state.delays.hiddenReads = 3;
  onceInIngest(() => ask('stop'));
  await run(['a.jpg'], { folder });
  await renameUnseen(folder, at('Moved'));
  described(['Moved/a.jpg']);
  const moved = { folder: at('Moved') };
  expect((await run(['a.jpg'], moved)).text).toContain('a.jpg: may have reached Pond5');
  pond5.state.delays.hiddenReads = 0;
  expect((await run(['a.jpg'], moved)).said).toContain('If it is the same file, mark it');
  passMinutes(1);
  await mark('mark', ['Moved/a.jpg']);
  expect((await run(['a.jpg'], { ...moved, mode: 'apply-only' })).said).toContain('metadata to 1 clip');
  expect(pond5.names()).toEqual(['a.jpg']);
});

it('sends what is marked as uploaded only once the mark is cleared, and still fills and submits its clip', async () => {
  const files = described(['gone.jpg', 'listed.jpg', 'new.jpg']);
  await mark('mark', ['gone.jpg', 'listed.jpg']);
  pond5.add('listed.jpg');
  const { said, summary } = await run(files, { mode: 'submit' });
  expect(said).toMatch(/selected 2, .* 1 file\(s\) marked as uploaded, .*: gone.jpg\. Submitted 2 clip/);
  expect([summary, pond5.state.submissions]).toMatchObject([
    { uploaded: 1, skipped: 2 },
    [['new.jpg', 'listed.jpg']],
  ]);
  expect(await run(['gone.jpg'])).toMatchObject({ outcome: 'warning', summary: { uploaded: 0 } });
  await mark('clear', ['gone.jpg']);
  expect((await run(['gone.jpg'])).summary).toMatchObject({ uploaded: 1 });
});

it('sends a renamed file again only when its clip is listed no more, and then knows the new one', async () => {
  await run(described(['My pier.jpg']));
  await post('/api/files/rename', { filePath: at('My pier.jpg'), newName: 'pier.jpg' });
  expect((await run(['pier.jpg'])).text).toContain('pier.jpg: an earlier upload began as My pier.jpg');
  expect(pond5.names()).toEqual(['My pier.jpg']);
  pond5.reset();
  await beside.signIn();
  await mark('clear', ['pier.jpg']);
  await run(['pier.jpg']);
  expect((await run(['pier.jpg'], { mode: 'apply-only' })).said).toContain('applied metadata to 1 clip');
});

it('does not send again what a stopped run has sent, though an earlier shoot had that name', async () => {
  const files = described(['C0001.MP4']);
  recordProvenUploads('pond5', at('Earlier'), files);
  pond5.state.delays.hiddenReads = 2;
  onceInIngest(() => ask('stop'));
  expect([(await run(files)).said, recorded(files)]).toEqual([
    'Pond5 run stopped. 1 file(s) sent (Apply CSV adds missing texts once Pond5 lists them): C0001.MP4.',
    [],
  ]);
  expect(await run(files)).toMatchObject({
    said: expect.stringContaining('applied metadata to 1 clip'),
    summary: { uploaded: 0, skipped: 1 },
  });
  expect([pond5.names(), recorded(files)]).toEqual([files, files]);
});

it('does not send again what the user has submitted there after a stop, until its mark is cleared', async () => {
  const files = described(['a.jpg', 'b.jpg']);
  pond5.state.delays.hiddenReads = 2;
  onceInIngest(() => ask('stop'));
  await run(files);
  for (const clip of pond5.state.clips) clip.place = 'review';
  await post('/api/files/rename', { filePath: at('b.jpg'), newName: 'c.jpg' });
  passMinutes(30 * 60);
  const again = async () => (await run(['a.jpg', 'c.jpg'])).summary;
  expect(await again()).toMatchObject({ uploaded: 0, skipped: 2 });
  await mark('clear', ['a.jpg']);
  expect(await again()).toMatchObject({ uploaded: 1, skipped: 1 });
});

it('does not send again what has left, after another file of its name has gone', async () => {
  const folder = makeFolder('Card 2');
  const [name = ''] = described(['a.jpg', 'Card 2/a.jpg']);
  leavingNotes(library)({ complete: [name], doubtful: [] });
  passMinutes(24 * 60);
  expect((await run([name], { folder })).said).toContain('applied metadata to 1 clip');
  for (const clip of pond5.state.clips) clip.place = 'review';
  expect((await run([name])).summary).toMatchObject({ uploaded: 0, skipped: 1 });
});

it('does not send again a file that may be on its way, nor one that was renamed there', async () => {
  const files = described(['a.jpg', 'b.jpg']);
  leavingNotes(library)({ complete: ['b.jpg'], doubtful: ['a.jpg'] });
  pond5.add('b.jpg');
  await post('/api/files/rename', { filePath: at('b.jpg'), newName: 'c.jpg' });
  const { text } = await run(['a.jpg', 'c.jpg'], { mode: 'upload-only' });
  expect(text).toMatch(/a.jpg: may have reached Pond5.*c.jpg: an earlier upload began as b.jpg/s);
  expect([pond5.names(), recorded([...files, 'c.jpg'])]).toEqual([['b.jpg'], ['c.jpg']]);
});

it('repeats an upload that broke off at its end only after the user was told to look', async () => {
  leavingNotes(library)({ complete: [], doubtful: described(['a.jpg', 'b.jpg']) });
  await post('/api/files/rename', { filePath: at('b.jpg'), newName: 'c.jpg' });
  passMinutes(30 * 60);
  const files = ['a.jpg', 'c.jpg'];
  expect(await run(files)).toMatchObject({
    said: expect.stringMatching(/^2 not sent: look on Pond5 first/),
    text: expect.stringMatching(/a.jpg: may have reached Pond5.*c.jpg: may have reached Pond5/s),
    summary: { uploaded: 0, failed: 2 },
  });
  expect((await run(files)).summary).toMatchObject({ uploaded: 2 });
});

it('applies later to a clip that came late, and sends a lost one again when its mark is cleared', async () => {
  const files = described(['late.jpg', 'lost-1.jpg']);
  recordProvenUploads('pond5', at('Earlier'), ['late.jpg']);
  pond5.state.delays.hiddenReads = 3;
  expect((await run(files)).said).toContain('2 still processing: Apply CSV later.');
  expect((await run(['late.jpg'], { mode: 'apply-only' })).said).toContain('applied metadata to 1 clip');
  const upload = async () => (await run(files, { mode: 'upload-only' })).summary;
  expect(await upload()).toMatchObject({ uploaded: 0, skipped: 2 });
  await mark('clear', ['lost-1.jpg']);
  expect(await upload()).toMatchObject({ uploaded: 1, skipped: 1 });
});
