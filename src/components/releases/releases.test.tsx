import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { GenerationRequest } from '../../../common/releases/generation';
import { EMPTY_MODEL } from '../../../common/releases/models';
import { type Route, refuse, serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { GenerateReleaseDialog } from './dialogs/GenerateReleaseDialog';
import { ImportReleaseDialog } from './dialogs/ImportReleaseDialog';
import { ReleaseManagerDetail } from './ReleaseManagerDetail';
import { useReleaseManager } from './state/manager';

const API = '/api/model-releases';
const model = (id: number) => ({ ...EMPTY_MODEL, id, fullLegalName: `Model ${id}` });

afterEach(() => vi.unstubAllGlobals());

async function openTab(routes: Record<string, Route> = {}) {
  const saves: unknown[] = [];
  const server = { refusesSaves: false };
  const asked = serve({
    [`GET ${API}/models`]: () => ({ models: [], releaseTotal: 0 }),
    '*': (body, url, { method }) => {
      const id = Number(url.pathname.split('/').at(-1));
      if (method === 'PUT') saves.push([id, body]);
      if (method === 'PUT' && server.refusesSaves) return refuse(500, {});
      return { model: model(id), releases: [], folder: '/releases' };
    },
    ...routes,
  });
  const page = inPage();
  const manager = page.render(useReleaseManager).result.current;
  const { unmount } = render(<ReleaseManagerDetail />, { wrapper: page.wrapper });
  act(() => manager.setSelectedId(1));
  await screen.findByDisplayValue('Model 1');
  return { manager, saves, server, asked, unmount, wrapper: page.wrapper };
}

const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });

describe('editing a model', () => {
  it('sends what was typed to its own model when another is chosen, or the tab is left', async () => {
    const { manager, saves, unmount } = await openTab();
    type('Phone', '555');
    type('Email', 'a@b.c');
    act(() => manager.setSelectedId(2));
    await screen.findByDisplayValue('Model 2');
    expect(saves).toEqual([[1, { phone: '555', email: 'a@b.c' }]]);
    type('Full legal name', 'Kim');
    unmount();
    await waitFor(() => expect(saves[1]).toEqual([2, { fullLegalName: 'Kim' }]));
  });

  it('selects the name of a model that was added, for typing over it, and of no other', async () => {
    const { manager } = await openTab({ [`POST ${API}/models`]: () => ({ model: model(2) }) });
    const selected = async (name: string) => {
      const field = await screen.findByDisplayValue<HTMLInputElement>(name);
      return name.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
    };
    await act(manager.addModel);
    expect(await selected('Model 2')).toBe('Model 2');
    for (const id of [1, 2]) {
      act(() => manager.setSelectedId(id));
      expect(await selected(`Model ${id}`)).toBe('');
    }
  });

  it('keeps a name back until it is finished', async () => {
    const { saves } = await openTab();
    type('Phone', '555');
    type('Full legal name', 'Alex');
    await waitFor(() => expect(saves).toEqual([[1, { phone: '555' }]]));
    type('Full legal name', 'Alex Sample');
    fireEvent.blur(screen.getByLabelText('Full legal name'));
    await waitFor(() => expect(saves.slice(1)).toEqual([[1, { fullLegalName: 'Alex Sample' }]]));
  });

  it('says that a save was refused, and sends its fields with the next', async () => {
    const { saves, server } = await openTab();
    server.refusesSaves = true;
    type('Phone', '555');
    await screen.findByText('Those details were not saved. Please try again.');
    server.refusesSaves = false;
    type('Country', 'Peru');
    await waitFor(() => expect(saves[1]).toEqual([1, { phone: '555', country: 'Peru' }]));
  });
});

it('says of a scan that is too large how large it may be', async () => {
  const { wrapper } = await openTab();
  const signer = { ...model(1), folderName: 'Model 1', createdAt: '', updatedAt: '' };
  render(<ImportReleaseDialog model={signer} />, { wrapper });
  const choose = (size: number) => {
    const scan = new File(['x'], 'scan.pdf');
    Object.defineProperty(scan, 'size', { value: size });
    fireEvent.change(screen.getByLabelText('Release document'), { target: { files: [scan] } });
  };
  const tooLarge = /is 16\.5 MB and the limit is 7\.0 MB — re-export it at a lower resolution/;
  choose(16.5 * 1024 * 1024);
  await screen.findByText(tooLarge);
  expect(screen.getByText(/^Still needed: a file/)).toBeDefined();
  choose(7 * 1024 * 1024);
  await waitFor(() => expect(screen.queryByText(/^Still needed: a file/)).toBeNull());
  expect(screen.queryByText(tooLarge)).toBeNull();
});

describe('generating', () => {
  it('shows the signature that the document would carry', async () => {
    const signed = { ...model(1), signaturePath: 'M1.0 1.0L9.0 9.0' };
    const { manager, wrapper } = await openTab({
      [`GET ${API}/models`]: () => ({ models: [{ ...signed, hasSignature: true }], releaseTotal: 0 }),
      [`GET ${API}/models/1`]: () => ({ model: signed, releases: [], folder: '/r' }),
    });
    await act(manager.load);
    manager.store.set({ generateOpen: true });
    render(<GenerateReleaseDialog />, { wrapper });
    expect(document.querySelector(`path[d="${signed.signaturePath}"]`)).not.toBeNull();
    expect(screen.queryByText(/would show a blank signature line/)).toBeNull();
  });

  it.each([
    { born: '2008-06-06', asked: 'The model is under 18: .* signs for them. First enter their name' },
    { born: '2008-06-05', asked: '^Hand the device to the model' },
  ])('asks a guardian to sign for a minor: born $born', async ({ born, asked }) => {
    vi.useFakeTimers({ now: new Date(2026, 5, 5), toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const signer = { ...model(1), dateOfBirth: born };
    const { manager, wrapper } = await openTab({
      [`GET ${API}/models`]: () => ({ models: [signer], releaseTotal: 0 }),
      [`GET ${API}/models/1`]: () => ({ model: signer, releases: [], folder: '/r' }),
    });
    await act(manager.load);
    manager.store.set({ generateOpen: true });
    render(<GenerateReleaseDialog />, { wrapper });
    // An adult signs for pictures from before, too.
    type('Shoot date', '2020-01-01');
    expect(screen.getAllByText(/hand the device to/i).map(({ textContent }) => textContent)).toEqual([
      expect.stringMatching(asked),
    ]);
  });

  const request: GenerationRequest = {
    modelIds: [1],
    purpose: 'P',
    shootDate: '2026-06-05',
    shootCountry: '',
    shootStateProvince: '',
    format: 'pdf',
  };
  const prepared = () => ({
    models: [model(1)],
    targets: [{ dir: '/r', fileName: 'a.pdf', outputPath: '/r/a.pdf' }],
  });

  it.each([
    { notice: '1 release generated.', completes: 1 },
    { shootDate: '2026-02-30', notice: 'The shoot date is not a valid date' },
    {
      prepare: () => refuse(400, 'creator-signature-missing'),
      notice: 'Your signature goes on every release.',
    },
    { prepare: () => refuse(400, 'filename-taken'), notice: 'Generation was refused.' },
    { prepare: () => refuse(400, 'The folder /r is not there.'), notice: 'The folder /r is not there.' },
    { shell: {}, notice: 'only be generated in the desktop app' },
    {
      shell: { renderRelease: () => Promise.reject(new Error('Disk full')) },
      notice: 'Could not create /r/a.pdf. No release documents were written.',
    },
    {
      complete: () => refuse(400, 'no'),
      notice: '1 document were written to /r but could not be recorded.',
      completes: 1,
    },
  ])('ends in "$notice", once for a double click', async ({ notice, completes = 0, ...given }) => {
    vi.stubGlobal('desktopAPI', given.shell ?? { renderRelease: async () => [] });
    const { manager, asked } = await openTab({
      [`POST ${API}/generate/prepare`]: given.prepare ?? prepared,
      [`POST ${API}/generate/complete`]: given.complete ?? (() => ({ ok: true })),
    });
    const generate = () => manager.generate({ ...request, shootDate: given.shootDate ?? request.shootDate });
    await act(() => Promise.all([generate(), generate()]));
    expect(screen.getByRole('status').textContent).toContain(notice);
    expect(manager.store.get().notice?.tone).toBe(notice.endsWith(' generated.') ? 'success' : 'warning');
    expect(asked.filter((name) => name.endsWith('/complete'))).toHaveLength(completes);
  });
});
