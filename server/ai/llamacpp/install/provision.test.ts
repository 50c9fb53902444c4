/*
 * Installs runtimes from a local download host, with small shell scripts packed as the server
 * binary. The machine is passed in, and scripts put first on PATH answer for system tools, so
 * macOS and Windows paths run on one system. Most tests publish some archives, provision, and look
 * at the result, the directories left on disk and the requests made. The last two call the
 * extraction directly. Application data, tools, host and reports start afresh for each test.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ProvisionProgress } from '../../../../common/ai/llamacpp';
import { startStandIn } from '../../../../tests/stand-ins/json-service';
import {
  archiveOf,
  type HostedFile,
  startDownloadHost,
} from '../../../../tests/stand-ins/models/llamacpp-downloads';
import { getAppDataDir } from '../../../lib/app-data-dir';
import { stopOurSpawnedLlamacpp } from '../router';
import { assetsOnDisk, pinnedLlamacppDir, readRuntimeState, verifyRuntimeManifest } from '../runtime';
import type { Machine } from './accelerator';
import { extractArchive } from './extract';
import { provisionLlamacppRuntime } from './provision';

// No router runs here; the tests only look at whether and when it would be stopped.
vi.mock('../router', () => ({ stopOurSpawnedLlamacpp: vi.fn() }));

const MAC: Machine = { platform: 'darwin', arch: 'arm64' };
const WINDOWS: Machine = { platform: 'win32', arch: 'x64' };
const METAL = 'llama-b10356-bin-macos-arm64.tar.gz';
const CUDA = 'llama-b10356-bin-win-cuda-13.3-x64.zip';
const CUDART = 'cudart-llama-bin-win-cuda-13.3-x64.zip';
const VULKAN = 'llama-b10356-bin-win-vulkan-x64.zip';
const CPU = 'llama-b10356-bin-win-cpu-x64.zip';

const host = await startDownloadHost();
const tools = join(getAppDataDir(), 'tools');
let reports: ProvisionProgress[];

/**
 * A server binary that answers any arguments with the heading and one device line.
 */
const listing = (device: string) => `#!/bin/sh\necho "Available devices:"; echo "  ${device}"`;
const tool = (name: string, body: string) =>
  writeFileSync(join(tools, name), `#!/bin/sh\n${body}`, { mode: 0o755 });

function publish(name: string, members: Record<string, string>, more: Partial<HostedFile> = {}): void {
  host.files.set(name, { content: archiveOf(members), ...more });
}

function publishMetal(more?: Partial<HostedFile>): void {
  // Packed in a folder, so an install also has to lift the binary out of it.
  publish(METAL, { 'llama-b10356/llama-server': listing('MTL0: Apple M1 (100 MiB, 90 MiB free)') }, more);
}

/**
 * Cancels at the first report of the phase `stopAt`; the empty default matches no phase.
 */
function provision(machine: Machine, { stopAt = '' } = {}) {
  const stop = new AbortController();
  const report = (progress: ProvisionProgress) => {
    reports.push(progress);
    if (progress.phase === stopAt) stop.abort();
  };
  return provisionLlamacppRuntime(report, stop.signal, {
    machine,
    hosts: { api: host.url, downloads: host.url },
  });
}

beforeEach(() => {
  // Takes away the runtimes and tools of the previous test, so `tools` has to be created again
  // after it.
  rmSync(getAppDataDir(), { recursive: true, force: true });
  mkdirSync(tools, { recursive: true });
  // Placed in front, so a script here wins over a real program of that name.
  vi.stubEnv('PATH', `${tools}:${process.env.PATH}`);
  // With this answer the Windows builds are tried in the order CUDA, Vulkan, CPU.
  tool('nvidia-smi', 'echo "RTX 4060, 610.10, 8.9, 8188 MiB"');
  host.files.clear();
  host.requests.length = 0;
  reports = [];
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

afterAll(host.close);

it('installs for Apple Silicon also under Rosetta: flat, signed, confirmed and recorded', async () => {
  publishMetal();
  // With this answer an x64 process is given the arm64 build.
  tool('sysctl', 'echo 1');
  // The `-v` check exits with a failure, so the runtime counts as unsigned. The signing call then
  // appends a mark to its fourth argument, the executable.
  tool('codesign', '[ "$1" = --force ] && printf "\\n# signed" >> "$4"');
  // Remains of an earlier attempt, which a successful install has to sweep away.
  mkdirSync(pinnedLlamacppDir('abandoned.zip.staging'));

  const result = await provision({ platform: 'darwin', arch: 'x64' });
  expect(result).toEqual({ asset: METAL, backend: 'Metal', totalVramMiB: 100, freeVramMiB: 90 });
  expect(readRuntimeState()).toMatchObject({ installed: true, ...result });
  expect(readdirSync(pinnedLlamacppDir(METAL))).toEqual(['llama-server', 'runtime-manifest.json']);
  expect(readFileSync(join(pinnedLlamacppDir(METAL), 'llama-server'), 'utf8')).toContain('# signed');
  // Holds only if the digest was recorded after signing, since signing changes the file.
  expect(await verifyRuntimeManifest(METAL)).toBe(true);
  expect(assetsOnDisk()).toEqual([METAL]);
  // The set folds repeated progress reports of a phase into one, leaving the order of first
  // appearance.
  expect([...new Set(reports.map(({ phase }) => phase))].join()).toBe(
    'detect,download,verify,extract,confirm',
  );
});

it('puts both CUDA archives into one directory, and reads a listing that ends in failure', async () => {
  // The heading goes to stdout and the device to stderr, so both streams must be read. As the
  // heading was printed, exit code 1 does not count as breaking off.
  publish(CUDA, { 'llama-server.exe': `${listing('CUDA0: RTX (8 MiB, 7 MiB free)')} >&2; exit 1` });
  publish(CUDART, { 'cublas64.dll': '' });
  expect(await provision(WINDOWS)).toMatchObject({ asset: CUDA, backend: 'CUDA' });
  expect(readdirSync(pinnedLlamacppDir(CUDA))).toEqual([
    'cublas64.dll',
    'llama-server.exe',
    'runtime-manifest.json',
  ]);
});

it('goes down to the CPU when no GPU build finds a device, and tells the first failure when all fail', async () => {
  publish(CUDA, { 'llama-server.exe': listing('(none)') });
  publish(VULKAN, { 'llama-server.exe': listing('(none)') });
  // Vulkan and CPU fail here as well, yet the error is that of the first rung. Its second archive
  // is unpublished, which shows before the first is requested.
  await expect(provision(WINDOWS)).rejects.toThrow(`Asset absent from the pinned release: ${CUDART}`);
  expect(host.requests.filter(({ path }) => path.endsWith(CUDA))).toEqual([]);
  expect(assetsOnDisk()).toEqual([]);

  // Now the CUDA build installs and fails at its device list, so the first failure is a different
  // one.
  publish(CUDART, { 'cublas64.dll': '' });
  await expect(provision(WINDOWS)).rejects.toThrow('CUDA selected but --list-devices reports no device');

  // This file cannot be executed at all. The CPU build is accepted even so, because only GPU
  // builds must show a device.
  publish(CPU, { 'llama-server.exe': '#!/no/such/interpreter' });
  expect(await provision(WINDOWS)).toEqual({
    asset: CPU,
    backend: 'CPU',
    totalVramMiB: null,
    freeVramMiB: null,
  });
  expect(assetsOnDisk()).toEqual([CPU]);
});

it('says what is missing where no build comes as far as its list', async () => {
  // Ends with a failure code and without the heading, which on Windows is read as missing
  // libraries.
  const members = { 'llama-server.exe': '#!/bin/sh\necho x; exit 53' };
  for (const build of [CUDA, VULKAN, CPU]) publish(build, members);
  publish(CUDART, { 'cublas64.dll': '' });
  await expect(provision(WINDOWS)).rejects.toThrow('Install the newest Microsoft Visual C++ Redistributable');
  expect(assetsOnDisk()).toEqual([]);
});

// Each row spoils the second download in another way, before the new runtime is swapped in.
it.each<[Partial<HostedFile>, string, string]>([
  [{ digest: null }, 'checksum', `No digest published for ${METAL}`],
  [{ digest: '0'.repeat(64) }, 'checksum', `Digest mismatch for ${METAL}`],
  [{ fault: 'error' }, 'download', 'Download failed: HTTP 500'],
  [{ fault: 'cut' }, 'download', 'Download interrupted: '],
  [{ fault: 'stall' }, 'download', 'Download interrupted: '],
  [{ content: Buffer.from('no archive') }, 'extract', 'no working archive extractor'],
])(
  'keeps the working runtime and its router when a new download fails with %j',
  async (fault, reason, text) => {
    publishMetal();
    await provision(MAC);
    // The first install has stopped the router too, and that call must not be counted.
    vi.mocked(stopOurSpawnedLlamacpp).mockClear();
    publishMetal(fault);
    // A stalled transfer would not end by itself, so this case is cancelled; the others fail
    // unaided.
    const failing = provision(MAC, { stopAt: fault.fault === 'stall' ? 'download' : '' });
    await expect(failing).rejects.toMatchObject({ reason, message: expect.stringContaining(text) });
    expect([await verifyRuntimeManifest(METAL), assetsOnDisk()]).toEqual([true, [METAL]]);
    expect(stopOurSpawnedLlamacpp).not.toHaveBeenCalled();
  },
);

it('stops the router while its token is still there', async () => {
  publishMetal();
  await provision(MAC);
  const token = join(pinnedLlamacppDir(METAL), 'api-key');
  writeFileSync(token, 'secret');
  let hadToken = false;
  // Looks for the token at the moment of the stop. The swap replaces the whole directory, so a
  // later stop would find it gone.
  vi.mocked(stopOurSpawnedLlamacpp).mockImplementationOnce(async () => {
    hadToken = existsSync(token);
  });
  await provision(MAC);
  expect([hadToken, existsSync(token)]).toEqual([true, false]);
});

it('tries no further build after a cancel', async () => {
  publish(CUDA, { 'llama-server.exe': '' }, { fault: 'stall' });
  publish(CUDART, { 'cublas64.dll': '' });
  publish(CPU, { 'llama-server.exe': '' });
  await expect(provision(WINDOWS, { stopAt: 'download' })).rejects.toThrow('Download interrupted');
  // One request for the release and one for the CUDA archive. The CPU build, though published, is
  // not asked for.
  expect([host.requests.length, assetsOnDisk()]).toEqual([2, []]);
});

it('takes nothing from a plain-HTTP address', async () => {
  const plain = await startStandIn(() => ({ body: 'anything' }));
  publishMetal({ redirectTo: `${plain.url}/x` });
  // The plain server is closed whichever way the install ends.
  await expect(provision(MAC).finally(plain.close)).rejects.toThrow(
    `Redirect downgraded to http: ${plain.url}/x`,
  );
});

it('merges directories of two archives, but not a file with a directory', async () => {
  const archive = join(tools, 'archive');
  const target = join(tools, 'target');
  const extract = async (members: Record<string, string>) => {
    writeFileSync(archive, archiveOf(members));
    await extractArchive(archive, target);
  };
  // Two members at the top, so nothing is stripped. The next archive holds one folder, `wrapper`,
  // which is stripped, and its `lib` joins the existing one.
  await extract({ 'lib/a': '', b: '' });
  await extract({ 'wrapper/lib/c': '' });
  // A single member that is a file is no wrapper, so `lib` itself meets the directory of that
  // name.
  await expect(extract({ lib: '' })).rejects.toThrow(
    'Archive member "lib" is a file but a directory of that name is already present.',
  );
  // The full list also shows that no scratch folder stays behind, even after the refused archive.
  expect(readdirSync(target, { recursive: true }).sort()).toEqual(['b', 'lib', 'lib/a', 'lib/c']);
});

it('falls back to PowerShell on Windows, where no quote in a path ends its text', async () => {
  // A failing `tar` forces the next extractor. The `powershell` script then saves its fourth
  // argument, the command text, for inspection.
  tool('tar', 'exit 1');
  tool('powershell', `printf %s "$4" > ${tools}/command`);
  await extractArchive("/O'Neil’s.zip", join(tools, 'target'), 'win32');
  // PowerShell also takes the typographic quote for a quote, so both kinds must be doubled inside
  // the literal.
  expect(readFileSync(join(tools, 'command'), 'utf8')).toContain(
    "Expand-Archive -LiteralPath '/O''Neil’’s.zip' ",
  );
});
