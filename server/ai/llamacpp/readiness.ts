import { within } from '../../lib/waits';
import { AiRecognitionError, abortError } from '../core/errors';
import { numberSetting, setting } from '../core/settings';
import { entryById, isVisionCapable } from './catalogue';
import { DEFAULT_IDLE_SECONDS, ensureLlamacppRunning } from './router';
import { probeHealth, warmEntry } from './router-client';
import { readRuntimeState } from './runtime';

const START_WAIT_SECONDS = 30;

interface ReadyOptions {
  /** Whose model is needed. "extract" is for an extract step that has a model of its own. */
  step?: 'vision' | 'extract';
  /** Ends the wait with the error "aborted". The router goes on starting. */
  signal?: AbortSignal;
}

/** After how long the router frees a model that nobody asks. */
export function llamacppIdleSeconds(): number {
  return numberSetting('llamacppSleepIdleSeconds', DEFAULT_IDLE_SECONDS);
}

/**
 * Comes before every question to a model; does nothing for other providers. Nothing is remembered between calls,
 * since the router may drop a model at any moment.
 */
export async function ensureLlamacppReady(
  providerName: string,
  { step = 'vision', signal }: ReadyOptions = {},
): Promise<void> {
  if (providerName !== 'llamacpp') return;
  const id = setting(step === 'vision' ? 'llamacppModel' : 'extractLlamacppModel');
  const entry = entryById(id);
  if (step === 'vision' && entry && !isVisionCapable(entry)) {
    throw rejection(
      `The Vision model "${id}" is a text-only model and cannot read images. ` +
        'Open Settings → AI → Vision Model and pick a model with a vision projector.',
    );
  }
  await loadLlamacppModel(id, signal);
}

/** Starts the router if need be. One that ends over the load is started once more. */
export async function loadLlamacppModel(id: string, signal?: AbortSignal): Promise<void> {
  let warmed = await startAndWarm(id, signal);
  if (warmed.kind === 'load-failed' && (await probeHealth()) === 'down')
    warmed = await startAndWarm(id, signal);
  if (signal?.aborted) throw abortError();
  if (warmed.kind === 'load-failed') throw rejection(`The llama.cpp model failed to load: ${warmed.reason}`);
  if (warmed.kind === 'timeout')
    throw new Error(`The llama.cpp model did not finish loading in time (${id})`);
}

async function startAndWarm(id: string, signal?: AbortSignal) {
  const { asset, backend } = readRuntimeState();
  if (!asset)
    throw rejection('The llama.cpp runtime is not downloaded yet. Open Settings → AI and download it.');

  const starting = ensureLlamacppRunning(asset, START_WAIT_SECONDS, llamacppIdleSeconds());
  const started = await within(Infinity, starting, signal);
  if (started.outcome !== 'done') throw abortError();
  const { ready, failure } = started.value;
  if (!ready) {
    const detail = failure?.kind === 'spawn-failed' ? ` (${failure.stderr})` : '';
    throw new Error(`Cannot start the llama.cpp server${detail}`);
  }

  return warmEntry(id, backend, signal);
}

function rejection(message: string): AiRecognitionError {
  return new AiRecognitionError(message, undefined, 'provider-rejected');
}
