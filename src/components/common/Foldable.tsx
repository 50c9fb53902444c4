import { ChevronRight } from 'lucide-react';
import { type ReactElement, type ReactNode, useState } from 'react';
import { cn } from '../ui/cn';
import { Badge } from '../ui/display';

interface FoldableProps {
  title: string;
  /** Where it is known. */
  count?: number;
  /** It shows also while the rest is folded. */
  notice?: string;
  startsOpen?: boolean;
  /** For a host that keeps the state. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  children: ReactNode;
}

/** A heading with a count, and below it what it opens and closes. */
export function Foldable({
  title,
  count,
  notice,
  startsOpen = false,
  open,
  onOpenChange,
  children,
}: FoldableProps): ReactElement {
  const [ownOpen, setOwnOpen] = useState(startsOpen);
  const isOpen = open ?? ownOpen;
  return (
    <div className="flex flex-col gap-1">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex min-h-6 items-center gap-1 text-xs font-medium text-muted-foreground hover:text-foreground"
        onClick={(event) => {
          // A card that is itself a button must not hear it.
          event.stopPropagation();
          setOwnOpen(!isOpen);
          onOpenChange?.(!isOpen);
        }}
      >
        <ChevronRight size={12} aria-hidden className={cn(isOpen && 'rotate-90')} />
        {title} {count !== undefined && <Badge>{count}</Badge>}
      </button>
      {notice && (
        <div role="status" className="text-xs text-warning">
          {notice}
        </div>
      )}
      {isOpen && children}
    </div>
  );
}
