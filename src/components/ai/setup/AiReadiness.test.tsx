import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { sleep } from '../../../../common/within';
import { type Route, refuse, serve } from '../../../../tests/page/serve';
import { inPage } from '../../../../tests/page/test-page';
import { checkPreflight } from '../../../lib/ai/preflight';
import { useSettings } from '../../../lib/settings/settings';
import { activeWork } from '../../../processing/active-work';
import { runAiTask } from '../../../processing/tasks/ai/ai-tasks';
import type { ProcessingTask } from '../../../processing/tasks/task';
import { taskStore } from '../../../processing/tasks/task-store';
import { AiReadiness } from './AiReadiness';
import { AiRunSummaryDialog } from './AiRunSummaryDialog';
import { AiSettingsSection } from './AiSettingsSection';
import './PreflightHelp';
import { ProviderConfigForm } from './providers/ProviderConfigForm';
import { ProviderSelect } from './providers/ProviderSelect';

Element.prototype.scrollIntoView ??= () => {};

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const frames = (...all: object[]) =>
  new Response(all.map((frame) => `data: ${JSON.stringify(frame)}\n\n`).join(''));
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByRole('button', { name }));

async function failWith(failure: object, routes: Record<string, Route> = {}): Promise<string[]> {
  const asked = serve({ 'POST /api/ai/preflight': () => ({ ok: false, ...failure }), ...routes });
  render(<AiReadiness />, inPage());
  expect(await act(checkPreflight)).toBe(false);
  return asked;
}

test('a check that the server refuses is shown, and the next good one takes it away', async () => {
  await failWith({}, { 'POST /api/ai/preflight': () => refuse(500, 'boom') });
  await screen.findByText('The local AI server is not ready (network).');
  serve({ 'POST /api/ai/preflight': () => ({ ok: true }) });
  expect(await act(checkPreflight)).toBe(true);
  expect(screen.queryByRole('dialog')).toBeNull();
});

test.each([
  ['model-blind', 'Vision Model', '"qwen" is a text-only model'],
  ['model-missing', 'Local AI is not ready', 'Model "qwen" is not installed'],
  ['api-key-locked', 'API Key', 'The saved API key is locked'],
])('%s is not told as an Ollama that does not run', async (code, name, text) => {
  await failWith({ code, detail: 'qwen' });
  const dialog = await screen.findByRole('dialog', { name });
  expect(dialog.textContent).toContain(text);
});

test.each([
  [
    'arrives',
    () => frames({ status: 'verify', done: false }, { status: 'done', done: true }),
    'Pinned Ollama ready',
  ],
  ['fails', () => frames({ status: 'error', done: true, error: 'Disk full' }), 'Disk full'],
  ['is refused', () => refuse(401, 'Log in'), 'Log in'],
  ['breaks off', () => frames({ status: 'download', done: false }), 'Download failed'],
])('the download of our own Ollama %s', async (_, answer, text) => {
  await failWith({ code: 'pinned-not-provisioned' }, { 'POST /api/ai/ollama/provision-pinned': answer });
  await press('Download');
  await press(/^Download \(/);
  await screen.findByText(text);
});

test.each([
  [{ ok: true, models: ['other'] }, 'qwen — not downloaded'],
  // It may only be closed.
  [{ ok: false, models: [], error: 'Cannot connect' }, 'qwen'],
])('only an Ollama that answers can lack the chosen model: %j', async (answer, text) => {
  serve({ 'GET /api/ai/ollama/models': () => answer, '*': () => ({}) });
  const settings = { aiProvider: 'ollama', ollamaUrl: 'http://localhost:11434', ollamaModel: 'qwen' };
  render(<ProviderConfigForm step="vision" section={{ settings, updateSetting: vi.fn() }} />, inPage());
  const model = await screen.findByRole('combobox', { name: 'Ollama Model' });
  await waitFor(() => expect(model.textContent).toBe(text));
});

test.each([true, false])('our own Ollama is offered where there is a build of it: %s', async (available) => {
  serve({
    'GET /api/ai/ollama/pinned-status': () => ({ provisioned: false, available }),
    '*': () => ({ models: [] }),
  });
  const section = { settings: { aiProvider: 'ollama' }, updateSetting: vi.fn() };
  render(<ProviderConfigForm step="vision" section={section} />, inPage());
  await waitFor(() =>
    expect(screen.queryAllByRole('combobox', { name: 'Ollama runtime' })).toHaveLength(available ? 1 : 0),
  );
  fireEvent.keyDown(screen.getByRole('combobox', { name: 'Provider' }), { key: 'Enter' });
  await screen.findByRole('option', { name: 'Local — Ollama' });
  expect(screen.queryAllByRole('option', { name: /Ollama Default preset/ })).toHaveLength(available ? 1 : 0);
});

const Settings = () => <AiSettingsSection {...useSettings()} />;

test.each([
  ['stays with Ollama', 'Local — Ollama', 1],
  ['chooses another provider', 'Custom — OpenAI-compatible', 0],
])('no word of Ollama comes between the open list and who %s', async (_, name, dialogs) => {
  let answer = (_status: object) => {};
  const status = new Promise<object>((resolve) => {
    answer = resolve;
  });
  const settings = { aiProvider: 'ollama' };
  serve({
    'GET /api/settings': () => settings,
    'PUT /api/settings/aiProvider': ({ value }) => Object.assign(settings, { aiProvider: value }),
    'GET /api/ai/ollama/status': () => status,
    '*': () => ({ models: [] }),
  });
  render(<Settings />, inPage());
  fireEvent.keyDown(await screen.findByRole('combobox', { name: 'Provider' }), { key: 'Enter' });
  const option = await screen.findByRole('option', { name });
  const shown = vi.fn();
  const watch = new MutationObserver(() => screen.queryByText('Ollama Not Running') && shown());
  watch.observe(document.body, { childList: true, subtree: true });
  await act(async () => answer({ ollamaRunning: false }));
  await act(() => sleep(50));
  expect(shown).not.toHaveBeenCalled();
  fireEvent.keyDown(option, { key: 'Enter' });
  await act(() => sleep(50));
  expect(screen.queryAllByText('Ollama Not Running')).toHaveLength(dialogs);
  expect(shown.mock.calls.length > 0).toBe(dialogs > 0);
  watch.disconnect();
});

test('only the missing model is pulled, after asking, and both a failure and the end are told', async () => {
  const pulled: unknown[] = [];
  let workWhilePulled = 0;
  let answer: object = { status: 'error', error: 'no such model' };
  const status = {
    ollamaRunning: true,
    ollamaUrl: 'u',
    visionModel: 'v',
    visionModelFound: true,
    extractModel: 'e',
  };
  await failWith(
    { code: 'model-missing', detail: 'e' },
    {
      'POST /api/ai/batch': () => frames({ status: 'preflight_failed', code: 'model-missing', detail: 'e' }),
      'GET /api/ai/ollama/status': () => status,
      'POST /api/ai/ollama/pull': async (body) => {
        pulled.push(body);
        await sleep(0);
        workWhilePulled = activeWork().files;
        return frames({ done: true, ...answer });
      },
    },
  );
  const refused = { id: 'a', folder: '/p', files: ['a.jpg'], batchGroup: 'bg-1' };
  const task: ProcessingTask = { ...refused, type: 'ai', status: 'running', pipelineOptions: {}, logs: [] };
  taskStore.set({ tasks: [task] });
  await act(() => runAiTask(task));
  const reason = 'Model "e" is not installed. Pull it, then try again.';
  expect(taskStore.get()).toMatchObject({ tasks: [{ error: reason }], aiRunSummary: { stopReason: reason } });
  await press('Pull model');
  await screen.findByText('Download the AI models?');
  expect(pulled).toEqual([]);
  await press('Download');
  await screen.findByText('no such model');
  expect(pulled).toEqual([{ model: 'e', ollamaUrl: 'u' }]);
  expect(workWhilePulled).toBe(1);
  expect(activeWork().files).toBe(0);

  answer = { status: 'success' };
  await press('Retry');
  await press('Download');
  await screen.findByText('Model Ready');
  await act(() => sleep(50));
  Object.assign(status, { extractModelFound: true });
  expect(screen.queryByText('a.jpg')).toBeNull();
  await press('Continue');
  await screen.findByRole('dialog', { name: 'Some files could not be processed' });
  expect([screen.queryByText(reason), taskStore.get().tasks]).toEqual([null, []]);
  await press('Retry these 1');
  await waitFor(() => expect(screen.queryAllByRole('dialog', { hidden: true })).toEqual([]));
});

describe('setting up llama.cpp', () => {
  async function download(runtimeFailure?: object): Promise<string[]> {
    const has = { runtime: false, model: false };
    const asked = await failWith(
      { code: 'llamacpp-model-missing', detail: 'b' },
      {
        'GET /api/ai/llamacpp/status': () => ({
          runtimeInstalled: has.runtime,
          tag: 't',
          requiredBytes: 9e9,
        }),
        'GET /api/ai/llamacpp/models': () => ({
          models: [
            { id: 'a', requiredBytes: 9e9 },
            { id: 'b', requiredBytes: 1.5e9, installed: has.model },
          ],
        }),
        'POST /api/ai/llamacpp/provision-runtime': () => {
          has.runtime = !runtimeFailure;
          return frames({ done: true, ...runtimeFailure });
        },
        'POST /api/ai/llamacpp/download-model': ({ model }) => {
          has.model = model === 'b';
          return frames({ done: true });
        },
      },
    );
    await press('Download model');
    expect((await screen.findByText('Total download')).nextElementSibling?.textContent).toBe('1.50 GB');
    await press('Download');
    return asked;
  }

  test('fetches runtime and model, and leaves no word that they are missing', async () => {
    await download();
    await waitFor(() => expect(screen.queryAllByRole('dialog', { hidden: true })).toEqual([]));
  });

  test('says what works instead where there is no build of it', async () => {
    await failWith(
      { code: 'llamacpp-model-missing', detail: 'b' },
      {
        'GET /api/ai/llamacpp/status': () => ({ runtimeInstalled: false, available: false }),
        'GET /api/ai/llamacpp/models': () => ({ models: [] }),
      },
    );
    await press('Download model');
    await screen.findByText(/Choose Ollama or a cloud model/);
    expect(screen.queryByRole('button', { name: 'Download' })).toBeNull();
  });

  test.each([
    ['llamacpp-preset', 'not available for this computer'],
    ['ollama', 'Local — Ollama'],
  ])('the provider %s is shown as "%s" there', (value, told) => {
    render(
      <ProviderSelect
        value={value}
        onSelect={() => {}}
        offerPresets
        offerLlamacpp={false}
        offerPinnedOllama={false}
        locked
      />,
    );
    expect(screen.getByRole('combobox').textContent).toContain(told);
    expect(screen.queryAllByText(/Choose Ollama or a cloud model/)).toHaveLength(value === 'ollama' ? 0 : 1);
    expect(screen.queryAllByText(/cannot be changed/)).toHaveLength(value === 'ollama' ? 1 : 0);
  });

  test('ends with the runtime when that fails', async () => {
    const asked = await download({ reason: 'checksum', error: 'Wrong digest' });
    await screen.findByRole('button', { name: 'Later' });
    await screen.findByText('Wrong digest');
    expect(asked).not.toContain('POST /api/ai/llamacpp/download-model');
  });
});

test('the summary of a stopped run counts what was done, and offers the rest again', async () => {
  const onRetry = vi.fn();
  const summary = {
    total: 10,
    stopReason: 'consecutive-infra-failures',
    redoable: [{ path: '/p/a.jpg', code: 'model-missing', isInfra: true }],
    redoablePaths: ['/p/a.jpg', '/p/b.jpg'],
    contentErrors: [{ path: 'C:\\p\\c.mp4', code: 'no-frames', text: 'Empty', isInfra: false }],
  };
  const buttons = { onDismiss: () => {}, onRetry };
  const { rerender } = render(<AiRunSummaryDialog summary={summary} {...buttons} />);
  screen.getByText(/7 of 10 files were processed/);
  expect(screen.getAllByRole('listitem').map(({ textContent }) => textContent)).toEqual([
    'a.jpg — model not installed',
    'b.jpg',
    'c.mp4 — no video framesEmpty',
  ]);
  rerender(<AiRunSummaryDialog summary={summary} isCloud {...buttons} />);
  screen.getByText(/The service does not offer this model: choose another one in the settings\./);
  const stopReason = 'Source folder unavailable: /p';
  rerender(<AiRunSummaryDialog summary={{ ...summary, stopReason }} {...buttons} />);
  screen.getByText(stopReason);
  screen.getByText('Unprocessed — retry once the cause is fixed (2)');
  await press('Retry these 2');
  expect(onRetry).toHaveBeenCalledOnce();
});
