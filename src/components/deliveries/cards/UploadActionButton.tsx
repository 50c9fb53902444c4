import { ChevronDown } from 'lucide-react';
import type { ReactElement } from 'react';
import { SMALL_SIGN } from '../../common/GuardedButton';
import { Button, IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { DropdownMenu, MenuItem, MenuRadioGroup, MenuRadioItem, MenuSeparator } from '../../ui/menu';
import { Tooltip } from '../../ui/tooltip';

const HINT_DELAY_MS = 2000;

export interface CardAction {
  id: string;
  label: string;
  hint: string;
  /** Follows the label on the button. */
  count?: string;
  enabled: boolean;
  run: () => void;
}

interface UploadActionButtonProps {
  action: CardAction;
  /** What the menu offers in its place. */
  choices?: readonly CardAction[];
  onActionChange?: (id: string) => void;
  chooseActionLabel: string;
  running: boolean;
  stopping: boolean;
  stop: () => void;
  stopLabel: string;
  stopHint: string;
}

/** A card's action, and beside it the menu with the other actions and Stop. */
export function UploadActionButton(props: UploadActionButtonProps): ReactElement {
  const { action, choices = [], running } = props;
  return (
    <div className="ms-auto flex max-w-full flex-none">
      <Tooltip content={action.hint} side="top" delay={HINT_DELAY_MS}>
        <Button
          className="min-w-0 shrink rounded-e-none px-1.5 text-xs font-semibold"
          disabled={running || !action.enabled}
          onClick={action.run}
        >
          <span className="truncate">{action.count ? `${action.label} ${action.count}` : action.label}</span>
        </Button>
      </Tooltip>
      <DropdownMenu
        align="end"
        trigger={
          <IconButton
            label={props.chooseActionLabel}
            variant="secondary"
            className={cn(SMALL_SIGN, '-ms-px rounded-s-none')}
          >
            <ChevronDown />
          </IconButton>
        }
      >
        {choices.length > 0 && (
          <>
            <MenuRadioGroup value={action.id} onValueChange={(id) => props.onActionChange?.(id)}>
              {choices.map(({ id, label, hint }) => (
                <MenuRadioItem key={id} value={id} title={hint}>
                  {label}
                </MenuRadioItem>
              ))}
            </MenuRadioGroup>
            <MenuSeparator />
          </>
        )}
        <MenuItem danger title={props.stopHint} disabled={!running || props.stopping} onSelect={props.stop}>
          {props.stopLabel}
        </MenuItem>
      </DropdownMenu>
    </div>
  );
}
