import { rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { installLlamacppStandIn } from '../../../tests/stand-ins/models/llamacpp';
import { getAppDataDir } from '../../lib/app-data-dir';
import { CATALOGUE, entryById, entryStatus, filePath } from './catalogue';
import { assertPresetSafePath, buildPresetIni, presetHash } from './preset';
import {
  readRuntimeManifest,
  readRuntimeState,
  verifyRuntimeManifest,
  writeRuntimeManifest,
} from './runtime';
import { ensureApiKey, resolveLlamacppSpawn } from './spawn-plan';

const gemma = entryById('qat-q4kxl')!;

beforeEach(() => rmSync(getAppDataDir(), { recursive: true, force: true }));

describe('the preset', () => {
  it('names projector and drafter only where there are some', () => {
    expect(buildPresetIni({ modelsDir: '/模 型', entries: [gemma, entryById('qwen25-q4km')!] })).toBe(
      `version = 1

[*]
ngl = 99
fit = off

[qat-q4kxl]
model = /模 型/unsloth__gemma-4-E2B-it-qat-GGUF/gemma-4-E2B-it-qat-UD-Q4_K_XL.gguf
mmproj = /模 型/ggml-org__gemma-4-E2B-it-GGUF/mmproj-gemma-4-E2B-it-Q8_0.gguf
model-draft = /模 型/unsloth__gemma-4-E2B-it-qat-GGUF/mtp-gemma-4-E2B-it.gguf
spec-type = draft-mtp
spec-draft-n-max = 4
c = 8192
load-on-startup = false

[qwen25-q4km]
model = /模 型/Qwen__Qwen2.5-1.5B-Instruct-GGUF/qwen2.5-1.5b-instruct-q4_k_m.gguf
c = 8192
load-on-startup = false
`,
    );
    expect(buildPresetIni({ entries: CATALOGUE, draftPresent: () => false })).not.toContain('draft');
  });

  it.each([
    ['/a;b#c', '#'],
    ['/a;b', ';'],
  ])('refuses %s, which the router would cut short', (modelsDir, character) => {
    expect(() => buildPresetIni({ modelsDir, entries: CATALOGUE })).toThrow(`Path contains "${character}"`);
  });

  it('refuses what llama.cpp cannot read on Windows, and there alone', () => {
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
    expect(() => assertPresetSafePath('C:\\Users\\Jürgen')).toThrow(
      'Path contains "ü", which llama.cpp cannot',
    );
    expect(() => assertPresetSafePath('C:\\Users\\Ann Lee (2)')).not.toThrow();
    platform.mockReturnValue('linux');
    expect(() => assertPresetSafePath('/home/Jürgen')).not.toThrow();
    platform.mockRestore();
  });

  it('hashes as FNV-1a does', () => {
    expect(['', 'foobar'].map(presetHash)).toEqual(['811c9dc5', 'bf9cf968']);
  });
});

describe('what counts as installed', () => {
  it.each([
    ['gguf', -1, { installed: false }],
    ['gguf', 1, { installed: false }],
    ['mmproj', -1, { installed: false }],
    ['draft', -1, { installed: true, draftPresent: false }],
    ['draft', 0, { installed: true, draftPresent: true }],
  ] as const)('a model whose %s is off by %i bytes', (part, difference, status) => {
    installLlamacppStandIn();
    truncateSync(filePath(gemma[part]!), gemma[part]!.bytes + difference);
    expect(entryStatus(gemma)).toMatchObject(status);
  });

  it.each(['llama-server', 'runtime-manifest.json'])('no runtime without its %s', (name) => {
    const { folder, asset } = installLlamacppStandIn();
    expect(readRuntimeState()).toMatchObject({ installed: true, asset, backend: 'CPU' });
    rmSync(join(folder, name));
    expect(readRuntimeState()).toMatchObject({ installed: false, asset: null, backend: null });
  });

  it('a runtime is damaged when its GPU library is gone or its program has changed', async () => {
    const { folder, asset, executable } = installLlamacppStandIn();
    writeRuntimeManifest({ ...readRuntimeManifest(asset)!, backend: 'CUDA' });
    expect(await verifyRuntimeManifest(asset)).toBe(false);
    writeFileSync(join(folder, 'ggml-cuda.dll'), '');
    expect(await verifyRuntimeManifest(asset)).toBe(true);
    writeFileSync(executable, 'another');
    expect(await verifyRuntimeManifest(asset)).toBe(false);
  });
});

it('keeps one private token for a runtime, which reaches the processes of the models and no command line', () => {
  const { folder, asset } = installLlamacppStandIn();
  writeFileSync(join(folder, 'api-key'), ' \n');
  const token = ensureApiKey(asset);
  expect(token).toMatch(/^[\da-f]{64}$/);
  expect(ensureApiKey(asset)).toBe(token);
  expect(statSync(join(folder, 'api-key')).mode & 0o777).toBe(0o600);
  const { args, env } = resolveLlamacppSpawn(asset, token, 7);
  expect(env).toEqual({ LLAMA_API_KEY: token, LLAMA_ARG_CACHE_RAM: '256' });
  expect(args.slice(2).join(' ')).toBe(
    '--host 127.0.0.1 --port 11436 --models-max 2 --sleep-idle-seconds 7 --jinja --no-ui',
  );
});
