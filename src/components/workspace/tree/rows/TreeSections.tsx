/*
 * Lays out the tree in one of two ways: as a single scrolling list of all rows, or split into
 * sections that scroll for themselves inside an outer scroll area. In the split form a section has
 * its header, a list of its other rows and a grip for its height. Heights come in by group and
 * changes go back to the caller; only the start of a drag is remembered here.
 */
import { type PointerEvent, type ReactElement, type ReactNode, type Ref, useState } from 'react';
import type { ContentTypeGroup } from '../../../../../common/library/records';
import { ScrollArea } from '../../../ui/display';
import { GRIP_HEIGHT } from '../expansion';
import type { TreeModel } from '../tree-model';
import { RowScroller, type RowScrollerProps } from './RowScroller';
import { heightOf } from './tree-rows';

/**
 * In px, for groups without an entry in groupHeights.
 */
const DEFAULT_HEIGHT = 300;
const MIN_HEIGHT = 80;

interface TreeSectionsProps extends Omit<RowScrollerProps, 'rows' | 'name' | 'className' | 'style'> {
  model: TreeModel;
  /** Each group scrolls for itself, up to a height of its own. */
  split: boolean;
  groupHeights: Readonly<Partial<Record<ContentTypeGroup, number>>>;
  onGroupHeightChange: (group: ContentTypeGroup, height: number) => void;
  /** The element that scrolls the whole tree. */
  ref: Ref<HTMLDivElement>;
}

export function TreeSections({
  model,
  split,
  groupHeights,
  onGroupHeightChange,
  ref,
  ...rowProps
}: TreeSectionsProps): ReactElement {
  // The ref lands on the one scroller here, but on the outer area in the split form, where the
  // inner scrollers get none.
  if (!split) return <RowScroller {...rowProps} ref={ref} name="all" rows={model.rows} className="h-full" />;
  return (
    <ScrollArea ref={ref} role="group" tabIndex={-1} className="h-full">
      {model.sections.map(({ group, rows }) => {
        // The header is taken off so that it stays put while its section scrolls. Without headers
        // the first row is no group row and everything counts as members; a closed group has only
        // its header, so it gets neither scroller nor grip.
        const [header, members] = rows[0]?.kind === 'group' ? [rows[0], rows.slice(1)] : [null, rows];
        // An upper bound, not the height itself: five workspace rows of 26 px take 130 px, while
        // twenty would need 520 and are cut to 300.
        const limit = groupHeights[group.id] ?? DEFAULT_HEIGHT;
        return (
          <div key={group.id} role="none">
            {header && (
              <div role="none" style={{ height: heightOf([header]) }}>
                {rowProps.renderRow(header, false)}
              </div>
            )}
            {members.length > 0 && (
              <>
                <RowScroller
                  {...rowProps}
                  name={group.id}
                  rows={members}
                  style={{ height: Math.min(heightOf(members), limit) }}
                />
                <HeightGrip height={limit} onChange={(height) => onGroupHeightChange(group.id, height)} />
              </>
            )}
          </div>
        );
      })}
    </ScrollArea>
  );
}

function HeightGrip({ height, onChange }: { height: number; onChange: (height: number) => void }): ReactNode {
  const [start, setStart] = useState<{ pointer: number; height: number } | null>(null);
  const end = () => setStart(null);
  return (
    <div
      aria-hidden
      data-separator={start ? 'active' : undefined}
      style={{ height: GRIP_HEIGHT }}
      className="cursor-row-resize hover:bg-hover data-[separator=active]:bg-primary"
      onPointerDown={(event: PointerEvent<HTMLDivElement>) => {
        event.preventDefault();
        // With the pointer captured, moves and the release still arrive here after it has left the
        // narrow strip.
        event.currentTarget.setPointerCapture(event.pointerId);
        setStart({ pointer: event.clientY, height });
      }}
      onPointerMove={({ clientY }) => {
        // Reckoned from where the drag began, not from the last move. Pressed at 500 with a height
        // of 300, a move to 460 gives 260; a move to 200 gives 0, which is raised to 80.
        if (start) onChange(Math.max(MIN_HEIGHT, start.height + clientY - start.pointer));
      }}
      onPointerUp={end}
      onPointerCancel={end}
    />
  );
}
