import { type RefObject, useRef, useState } from 'react';
import type { MediaType } from '../../../../../common/library/records';
import type { FileOperations } from '../../../../lib/files/file-operations';
import { type ChosenFile, numbersOf } from '../../../../lib/files/numbers';
import { notify } from '../../../../lib/shell/toast';
import type { Translate } from '../../../../lib/text/i18n';
import type { FpsFixDialogProps } from './FpsFixDialog';
import type { MuteAudioDialogProps } from './MuteAudioDialog';

/* The tools that prepare videos for the agencies: each opens its dialog for the videos among the files. */

interface ToolFile extends ChosenFile {
  mediaType: MediaType;
}

interface VideoToolFlow<DialogProps> {
  start: (files: readonly ToolFile[]) => void;
  dialogProps: DialogProps;
}

interface FpsFixState extends Omit<FpsFixDialogProps, 'onConfirm' | 'onClose'> {
  videos: readonly ToolFile[];
}

const NO_FPS_FIX: FpsFixState = {
  open: false,
  videos: [],
  rows: [],
  singleSelect: false,
  loading: false,
  busy: false,
  results: null,
};

export function useFpsFixFlow(
  { previewFpsFix, fixVideoFps }: FileOperations,
  t: Translate,
): VideoToolFlow<FpsFixDialogProps> {
  const [{ videos, ...state }, setState] = useState(NO_FPS_FIX);
  const dialog = useRef(0);

  const start = async (files: readonly ToolFile[]) => {
    const videos = videosIn(files);
    if (videos.length === 0) return;
    const isCurrent = openAnew(dialog);
    setState({ ...NO_FPS_FIX, open: true, videos, singleSelect: videos.length === 1, loading: true });
    const rows = await previewFpsFix(videos.map(({ path }) => path));
    if (isCurrent()) setState((state) => ({ ...state, rows, loading: false }));
  };

  const onConfirm: FpsFixDialogProps['onConfirm'] = async (items, replaceOriginal) => {
    const isCurrent = stillOpen(dialog);
    setState((state) => ({ ...state, busy: true }));
    const results = await fixVideoFps(items, replaceOriginal, numbersOf(videos));
    const ok = results.filter((result) => result.ok).length;
    notify.info(t('workspace:fpsFix.resultToast', { ok, failed: results.length - ok }));
    if (isCurrent()) setState((state) => ({ ...state, busy: false, results }));
  };

  const onClose = () => {
    dialog.current += 1;
    setState(NO_FPS_FIX);
  };

  return { start, dialogProps: { ...state, onConfirm, onClose } };
}

interface MuteState extends Pick<MuteAudioDialogProps, 'open' | 'busy' | 'results'> {
  videos: readonly ToolFile[];
}

const NO_MUTE: MuteState = { open: false, videos: [], busy: false, results: null };

export function useMuteAudioFlow(
  { muteVideos }: FileOperations,
  t: Translate,
): VideoToolFlow<MuteAudioDialogProps> {
  const [{ videos, ...state }, setState] = useState(NO_MUTE);
  const dialog = useRef(0);

  const start = (files: readonly ToolFile[]) => {
    const videos = videosIn(files);
    if (videos.length === 0) return;
    openAnew(dialog);
    setState({ ...NO_MUTE, open: true, videos });
  };

  const onConfirm = async (replaceOriginal: boolean) => {
    const isCurrent = stillOpen(dialog);
    setState((state) => ({ ...state, busy: true }));
    const results = await muteVideos(videos, replaceOriginal);
    const failed = results.filter(({ ok }) => !ok).length;
    const skipped = results.filter(({ ok, skipped }) => ok && skipped).length;
    const muted = results.length - skipped - failed;
    notify.info(t('workspace:muteDialog.resultToast', { muted, skipped, failed }));
    if (isCurrent()) setState((state) => (failed === 0 ? NO_MUTE : { ...state, busy: false, results }));
  };

  const onClose = () => {
    dialog.current += 1;
    setState(NO_MUTE);
  };

  return { start, dialogProps: { ...state, fileCount: videos.length, onConfirm, onClose } };
}

function videosIn(files: readonly ToolFile[]): ToolFile[] {
  return files.filter(({ mediaType }) => mediaType === 'video');
}

/*
 * A run goes on when its dialog is closed. Its answer must not end up in the dialog of the next one, so each
 * has a number.
 */

function openAnew(dialog: RefObject<number>): () => boolean {
  dialog.current += 1;
  return stillOpen(dialog);
}

function stillOpen(dialog: RefObject<number>): () => boolean {
  const opened = dialog.current;
  return () => dialog.current === opened;
}
