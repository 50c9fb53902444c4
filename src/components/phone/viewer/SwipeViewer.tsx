import { X } from 'lucide-react';
import { type KeyboardEvent, type ReactElement, useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { openedPictureAddress, thumbnailAddress } from '../../../lib/files/media';
import { useLatest } from '../../../lib/view/use-latest';
import { usePreloaded } from '../../common/preloaded-picture';
import { cn } from '../../ui/cn';
import { Dialog } from '../../ui/dialog';
import type { GridFile } from '../../workspace/lists/grid-file';
import { listenTo } from '../folder/long-press';
import { TILE_PICTURE_SIZE } from '../folder/MobileFileTile';
import { useShownFiles } from '../in-scope';
import { phone } from '../phone-state';
import { TouchIconButton } from '../sheets/Sheet';

const SWIPE_PX = 50;
const LARGE_SIZE = 2048;
const KEY_STEPS: Record<string, number> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 };

const close = () => phone.set({ viewerIndex: null });

/** The shown files one by one on the whole screen; a flick up or down brings the neighbour. */
export function SwipeViewer({ initialIndex }: { initialIndex: number }): ReactElement | null {
  const { t } = useTranslation('common');
  const files = useShownFiles();
  // The path too: the order may change while the AI works, and the picture must stay.
  const [place, setPlace] = useState({ index: initialIndex, path: files[initialIndex]?.path });
  const found = files.findIndex(({ path }) => path === place.path);
  const index = found >= 0 ? found : Math.min(place.index, files.length - 1);
  const current = files[index];
  const step = useLatest((by: number) => {
    const path = files[index + by]?.path;
    if (path) setPlace({ index: index + by, path });
  });
  const stage = useRef<HTMLDivElement>(null);
  const attachStage = useCallback((element: HTMLDivElement) => {
    stage.current = element;
    return attachSwipe(element, (by) => step.current(by));
  }, []);
  useEffect(() => {
    if (!current) close();
  }, [current]);
  if (!current) return null;

  const onKeyDown = (event: KeyboardEvent) => {
    const by = KEY_STEPS[event.key];
    if (!by) return;
    event.preventDefault();
    step.current(by);
  };
  return (
    <Dialog
      open
      hideHeader
      closeButton={false}
      title={current.name}
      className="full-screen bg-black text-white"
      initialFocus={stage}
      onClose={close}
      onKeyDown={onKeyDown}
    >
      <div
        ref={attachStage}
        tabIndex={-1}
        className="relative flex-1 touch-none overflow-hidden outline-none"
      >
        {([-1, 0, 1] as const).map((offset) => {
          const file = files[index + offset];
          return file && <SwipeViewerCard key={file.path} file={file} offset={offset} />;
        })}
        <div className="absolute inset-x-0 top-0 z-20 flex items-center justify-between bg-linear-to-b from-black/70 py-2 ps-4 pe-2">
          <span className="tabular-nums">{`${index + 1} / ${files.length}`}</span>
          <TouchIconButton icon={X} label={t('button.close')} className="text-white" onClick={close} />
        </div>
        <div className="absolute inset-x-0 bottom-0 z-20 truncate bg-linear-to-t from-black/70 p-5 text-center">
          {current.name}
        </div>
      </div>
    </Dialog>
  );
}

function attachSwipe(stage: HTMLElement, step: (by: number) => void): () => void {
  const attached = new AbortController();
  const on = listenTo(stage, attached.signal);
  let swipe: { startY: number; travel: number } | null = null;
  on('touchstart', ({ touches }) => {
    swipe = touches.length === 1 && touches[0] ? { startY: touches[0].clientY, travel: 0 } : null;
  });
  on('touchmove', (event) => {
    if (event.touches.length > 1) swipe = null;
    if (!swipe || !event.touches[0]) return;
    swipe.travel = event.touches[0].clientY - swipe.startY;
    if (event.cancelable) event.preventDefault();
  });
  on('touchend', () => {
    if (swipe && Math.abs(swipe.travel) > SWIPE_PX) step(swipe.travel < 0 ? 1 : -1);
    swipe = null;
  });
  return () => attached.abort();
}

/** `offset` is its place beside the current one. */
function SwipeViewerCard({ file, offset }: { file: GridFile; offset: -1 | 0 | 1 }): ReactElement {
  const large = openedPictureAddress(file, LARGE_SIZE);
  const loaded = usePreloaded(large);
  const transform = `translateY(${offset * 105}%) translateY(-50%) perspective(800px) rotateX(${offset * -30}deg) scale(${offset ? 0.65 : 1})`;
  return (
    <div
      className={cn(
        'absolute inset-x-0 top-1/2 flex justify-center duration-300 ease-out motion-safe:transition',
        offset ? 'z-1 opacity-40' : 'z-10',
      )}
      style={{ transform }}
    >
      <img
        src={loaded ? large : thumbnailAddress(file, TILE_PICTURE_SIZE)}
        alt={file.name}
        draggable={false}
        className={cn('max-h-[60dvh] max-w-[92vw] rounded-lg object-contain', !loaded && 'w-[92vw]')}
      />
    </div>
  );
}
