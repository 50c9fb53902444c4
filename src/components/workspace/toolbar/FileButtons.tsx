import {
  ClipboardPaste,
  Copy,
  Ellipsis,
  type LucideIcon,
  Pencil,
  RefreshCw,
  SquareCheckBig,
  SquareX,
  Trash2,
} from 'lucide-react';
import { Fragment, type ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Separator } from '../../ui/display';
import { DropdownMenu, MenuItem, MenuSeparator } from '../../ui/menu';

export interface FileButtonsProps {
  selectedCount?: number;
  hasClipboard?: boolean;
  refreshing?: boolean;
  onSelectAll?: () => void;
  onDeselect?: () => void;
  onCopy?: () => void;
  onPaste?: () => void;
  onRename?: () => void;
  onDelete?: () => void;
  onRefresh?: () => void;
  /** Shows one button with a menu. */
  isFolded: boolean;
}

interface FileAction {
  label: string;
  Icon: LucideIcon;
  run: (() => void) | undefined;
  disabled?: boolean;
  busy?: boolean;
}

export function FileButtons({ isFolded, ...props }: FileButtonsProps): ReactElement {
  const { t } = useTranslation('workspace');
  const groups = useFileActions(props);

  if (isFolded) {
    const trigger = (
      <IconButton label={t('mobile.more')}>
        <Ellipsis />
      </IconButton>
    );
    return (
      <DropdownMenu trigger={trigger}>
        {groups.map((actions, at) => (
          <Fragment key={actions[0]?.label}>
            {at > 0 && <MenuSeparator />}
            {actions.map(({ label, Icon, run, disabled }) => (
              <MenuItem key={label} icon={<Icon />} disabled={disabled} onSelect={() => run?.()}>
                {label}
              </MenuItem>
            ))}
          </Fragment>
        ))}
      </DropdownMenu>
    );
  }
  return (
    <>
      {groups.map((actions) => (
        <Fragment key={actions[0]?.label}>
          {actions.map(({ label, Icon, run, disabled, busy }) => (
            <IconButton key={label} label={label} disabled={disabled} onClick={run}>
              <Icon className={cn(busy && 'spinner')} />
            </IconButton>
          ))}
          <Separator vertical className="mx-1" />
        </Fragment>
      ))}
    </>
  );
}

function useFileActions(props: Omit<FileButtonsProps, 'isFolded'>): FileAction[][] {
  const { t } = useTranslation(['workspace', 'common']);
  const { selectedCount = 0, hasClipboard = false, refreshing = false } = props;
  const disabled = selectedCount === 0;
  const groups: FileAction[][] = [
    [
      { label: t('grid.selectAll'), Icon: SquareCheckBig, run: props.onSelectAll },
      { label: t('grid.deselect'), Icon: SquareX, run: props.onDeselect, disabled },
    ],
    [
      { label: t('grid.copyFiles'), Icon: Copy, run: props.onCopy, disabled },
      { label: t('grid.pasteFiles'), Icon: ClipboardPaste, run: props.onPaste, disabled: !hasClipboard },
      { label: t('common:button.rename'), Icon: Pencil, run: props.onRename, disabled },
      { label: t('common:button.delete'), Icon: Trash2, run: props.onDelete, disabled },
    ],
    [
      {
        label: t('common:button.refresh'),
        Icon: RefreshCw,
        run: props.onRefresh,
        disabled: refreshing,
        busy: refreshing,
      },
    ],
  ];
  return groups.map((actions) => actions.filter(({ run }) => run)).filter((actions) => actions.length > 0);
}
