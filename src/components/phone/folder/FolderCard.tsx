import { ArrowUp, Folder, Sparkles } from 'lucide-react';
import { type ReactElement, useEffect, useRef } from 'react';
import { folderProcessingMarkers } from '../../../lib/folders/processing-marks';
import { useLatest } from '../../../lib/view/use-latest';
import { useProcessingPaths } from '../../../processing/tasks/use-tasks';
import { cn } from '../../ui/cn';
import { oneClick } from '../../ui/dialog';
import { attachLongPress } from './long-press';

export const CARD =
  'holdable relative flex min-h-16 min-w-0 flex-col items-center justify-center gap-1 rounded-lg border bg-card px-1 py-2 text-xs active:bg-accent';

interface FolderCardProps {
  path: string;
  name: string;
  color: string;
  large?: boolean;
  onOpen: (path: string) => void;
  onHold: () => void;
}

export function FolderCard({ path, name, color, large, onOpen, onHold }: FolderCardProps): ReactElement {
  const { ai, submission } = folderProcessingMarkers(path, useProcessingPaths());
  const card = useRef<HTMLButtonElement>(null);
  const hold = useLatest(onHold);
  useEffect(() => {
    const attached = new AbortController();
    if (card.current) attachLongPress(card.current, attached.signal, () => hold.current());
    return () => attached.abort();
  }, []);
  return (
    <button
      ref={card}
      type="button"
      className={cn(CARD, large && 'text-sm', (ai || submission) && 'border-primary')}
      onClick={oneClick(() => onOpen(path))}
    >
      <Folder
        aria-hidden
        size={large ? 40 : 24}
        color={color}
        fill={color}
        fillOpacity={0.25}
        strokeWidth={1.5}
      />
      <span className="line-clamp-2 max-w-full wrap-anywhere">{name}</span>
      <span className="absolute end-1 top-1 flex">
        {ai && <Sparkles aria-hidden size={12} className="work-turning text-purple-500" />}
        {submission && <ArrowUp aria-hidden size={12} className="work-rising text-[#f7a900]" />}
      </span>
    </button>
  );
}
