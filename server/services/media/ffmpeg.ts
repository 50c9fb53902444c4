import { createRequire } from 'node:module';
import { availableParallelism } from 'node:os';
import { resolve as resolvePath } from 'node:path';
import { RunLostError, runApart } from '../../lib/apart/run-apart';
import { errorTrace } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import { createDriveSlots } from '../sources/drive-slots';

/* The door to FFmpeg and ffprobe, the outside programs that read and write videos. */

const PROBE_TIMEOUT_MS = 30_000;
const WHOLE_FILE_TIMEOUT_MS = 300_000;
const SHOWN_ERROR_LENGTH = 500;

const loadPackage = createRequire(import.meta.url);

export const FFMPEG_BIN = findProgram('ffmpeg');
export const FFPROBE_BIN = findProgram('ffprobe');

/** How many heavy FFmpeg runs share the machine. */
export function ffmpegSlotCount(cpuCount: number): number {
  return Math.max(2, Math.floor(cpuCount / 4));
}

export const ffmpegSlots = createDriveSlots(ffmpegSlotCount(availableParallelism()));

/** Whether both programs start. */
export async function checkFfmpegAvailable(): Promise<boolean> {
  try {
    await spawnPromise(FFMPEG_BIN, ['-version']);
    await spawnPromise(FFPROBE_BIN, ['-version']);
    return true;
  } catch {
    return false;
  }
}

/** MP4 and MOV, AVI, MKV, WMV. */
const CONTAINERS = 'mov,avi,matroska,asf';

/**
 * What cameras, phones, drones and editing programs write: pictures, sound and subtitles, for ffprobe tells nothing of
 * a clip with a track that it may not decode. Some are only known to a newer FFmpeg. MagicYUV and JPEG 2000 must stay
 * out: in the FFmpeg that ships with Corvalo, a video made for it can overrun their decoders.
 */
const DECODERS = [
  'h264 hevc vvc av1 libdav1d libaom-av1 apv prores prores_raw dnxhd cfhd mjpeg mjpegb mpeg4 mpeg2video mpeg1video',
  'vp8 vp9 wmv1 wmv2 wmv3 vc1 msmpeg4 msmpeg4v1 msmpeg4v2 h263 flv dvvideo aic svq1 svq3 cinepak theora qtrle png',
  'rawvideo bmp v210 v308 v408 v410 r210 r10k yuv4 ayuv y41p avrp ffv1 huffyuv ffvhuff utvideo lagarith hap hqx hq_hqa',
  'cllc sp5x',
  'aac aac_latm ac3 eac3 dca truehd alac flac amrnb amrwb mp1 mp1float mp2 mp2float mp3 mp3float opus libopus vorbis',
  'libvorbis wmav1 wmav2 wmapro wmalossless wmavoice adpcm_ima_qt adpcm_ima_wav adpcm_ms g726 gsm gsm_ms qdm2 qcelp',
  'mace3 mace6 wavpack dvaudio pcm_u8 pcm_s8 pcm_alaw pcm_mulaw pcm_s16le pcm_s16be pcm_s24le pcm_s24be pcm_s32le',
  'pcm_s32be pcm_f32le pcm_f32be pcm_f64le pcm_f64be pcm_bluray pcm_dvd',
  'mov_text cc_dec srt subrip ass ssa text webvtt dvdsub dvbsub pgssub',
]
  .join()
  .replaceAll(' ', ',');

/**
 * The arguments that name a video to either program. Its path must not pass for an option or an address, nor its
 * content for a playlist, which would make them read other files.
 */
export function videoInput(videoPath: string): string[] {
  return ['-format_whitelist', CONTAINERS, '-codec_whitelist', DECODERS, '-i', resolvePath(videoPath)];
}

/** Runs a program that looks at a video, and gives what it printed. */
export async function spawnPromise(program: string, args: readonly string[]): Promise<string> {
  return String(await spawnForBytes(program, args));
}

/** The same where that is no text. */
export function spawnForBytes(program: string, args: readonly string[]): Promise<Buffer> {
  return run(program, args, PROBE_TIMEOUT_MS);
}

/** As `spawnPromise`, for work that reads and writes a whole video. */
export async function spawnLong(program: string, args: readonly string[]): Promise<string> {
  return String(await run(program, args, WHOLE_FILE_TIMEOUT_MS));
}

async function run(program: string, args: readonly string[], timeout: number): Promise<Buffer> {
  // Otherwise FFmpeg and FFprobe first say their version and all that they find in the file, and last why they failed.
  const { failure, code, stdout, stderr } = await runApart({
    program,
    args: ['-v', 'error', ...args],
    timeout,
  });
  if (failure !== undefined) throw new Error(`${program} spawn error: ${failure}`);
  // On a full disk FFmpeg may leave a video without its end, and call that a success.
  if (code !== 0 || stderr.includes('Error writing trailer')) {
    const message = `${program} exited with code ${code}\nstderr: ${stderr.slice(0, SHOWN_ERROR_LENGTH)}`;
    // It was killed, as on a share that takes long to wake.
    throw code === null ? new RunLostError(message) : new Error(message);
  }
  return stdout;
}

/** The program that ships with Corvalo, or else the bare name, which the system looks up when it is run. */
function findProgram(name: 'ffmpeg' | 'ffprobe'): string {
  const log = getLogger('files');
  let path: string = name;
  try {
    path = (loadPackage(`@${name}-installer/${name}`) as { path?: string }).path || name;
  } catch (error) {
    log.error(`[ffmpeg] The shipped ${name} cannot be used`, { error: errorTrace(error) });
  }
  log.info(`[ffmpeg] ${name.toUpperCase()}_BIN = ${path}`);
  return path;
}
