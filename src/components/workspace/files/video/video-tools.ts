import { type RefObject, useRef, useState } from 'react';
import type { MediaType } from '../../../../../common/library/records';
import type { FileOperations } from '../../../../lib/files/file-operations';
import { notify } from '../../../../lib/shell/toast';
import type { Translate } from '../../../../lib/text/i18n';
import type { FpsFixDialogProps } from './FpsFixDialog';
import type { MuteAudioDialogProps } from './MuteAudioDialog';

/** The tools that prepare videos for the agencies: each opens its dialog for the videos among the files. */

interface ToolFile {
  path: string;
  mediaType: MediaType;
}

interface VideoToolFlow<DialogProps> {
  start: (files: readonly ToolFile[]) => void;
  dialogProps: DialogProps;
}

type FpsFixState = Omit<FpsFixDialogProps, 'onConfirm' | 'onClose'>;

const NO_FPS_FIX: FpsFixState = {
  open: false,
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
  const [state, setState] = useState(NO_FPS_FIX);
  const dialog = useRef(0);

  const start = async (files: readonly ToolFile[]) => {
    const paths = videoPathsIn(files);
    if (paths.length === 0) return;
    const isCurrent = openAnew(dialog);
    setState({ ...NO_FPS_FIX, open: true, singleSelect: paths.length === 1, loading: true });
    const rows = await previewFpsFix(paths);
    if (isCurrent()) setState((state) => ({ ...state, rows, loading: false }));
  };

  const onConfirm: FpsFixDialogProps['onConfirm'] = async (items, replaceOriginal) => {
    const isCurrent = stillOpen(dialog);
    setState((state) => ({ ...state, busy: true }));
    const results = await fixVideoFps(items, replaceOriginal);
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
  paths: string[];
}

const NO_MUTE: MuteState = { open: false, paths: [], busy: false, results: null };

export function useMuteAudioFlow(
  { muteVideos }: FileOperations,
  t: Translate,
): VideoToolFlow<MuteAudioDialogProps> {
  const [{ paths, ...state }, setState] = useState(NO_MUTE);
  const dialog = useRef(0);

  const start = (files: readonly ToolFile[]) => {
    const paths = videoPathsIn(files);
    if (paths.length === 0) return;
    openAnew(dialog);
    setState({ ...NO_MUTE, open: true, paths });
  };

  const onConfirm = async (replaceOriginal: boolean) => {
    const isCurrent = stillOpen(dialog);
    setState((state) => ({ ...state, busy: true }));
    const results = await muteVideos(paths, replaceOriginal);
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

  return { start, dialogProps: { ...state, fileCount: paths.length, onConfirm, onClose } };
}

function videoPathsIn(files: readonly ToolFile[]): string[] {
  return files.filter(({ mediaType }) => mediaType === 'video').map(({ path }) => path);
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
