import { useQuery } from '@tanstack/react-query';
import { CornerLeftUp, Folder } from 'lucide-react';
import { type ReactElement, type ReactNode, type RefObject, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { describeServerError } from '../../../lib/client/api';
import { browse } from '../../../lib/folders/picking';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { ScrollArea } from '../../ui/display';

interface FolderBrowserDialogProps {
  onClose: () => void;
  onSelect: (path: string) => void;
}

/** Chooses a folder of the computer that the server runs on, where no dialog of the system can. */
export function FolderBrowserDialog(props: FolderBrowserDialogProps): ReactElement {
  const { t } = useTranslation('workspace');
  const list = useRef<HTMLDivElement>(null);
  return (
    <Dialog open onClose={props.onClose} title={t('folderBrowser.title')} initialFocus={list}>
      <Browser {...props} list={list} />
    </Dialog>
  );
}

/** Which folder's folders are listed, and which one was listed before it. An empty path is the top. */
interface Level {
  path: string;
  from: string | null;
}

interface BrowserProps extends FolderBrowserDialogProps {
  list: RefObject<HTMLDivElement | null>;
}

function Browser({ onClose, onSelect, list }: BrowserProps): ReactElement {
  const { t } = useTranslation('workspace');
  const [level, setLevel] = useState<Level>({ path: '', from: null });
  const [selected, setSelected] = useState<string | null>(null);
  const { data, error, isFetching } = useQuery({
    queryKey: ['browse', level.path],
    queryFn: () => browse(level.path),
    retry: false,
    gcTime: 0,
  });

  const current = selected ?? data?.current ?? level.path;
  // The way out of a folder that cannot be read leads back to where it was found.
  const parent = error ? level.from : (data?.parent ?? null);
  const enter = (path: string) => {
    setLevel({ path, from: level.path });
    setSelected(null);
  };

  return (
    <>
      <DialogBody className="flex flex-col gap-2">
        <div className="truncate font-mono text-sm text-muted-foreground select-text" title={current}>
          {current || t('folderBrowser.myComputer')}
        </div>
        <ScrollArea ref={list} tabIndex={-1} className="h-72 rounded border p-1">
          {parent !== null && (
            <Row icon={<CornerLeftUp />} onClick={() => enter(parent)}>
              .. <span className="text-muted-foreground">{t('folderBrowser.goUp')}</span>
            </Row>
          )}
          {isFetching && <p className="p-2 text-muted-foreground">{t('common:status.loading')}</p>}
          {error && !isFetching && (
            <p role="alert" className="p-2 text-destructive select-text">
              {describeServerError(error, t)}
            </p>
          )}
          {data?.folders.map(({ name, path }) => (
            <Row
              key={path}
              icon={<Folder />}
              selected={path === selected}
              onClick={() => setSelected(path)}
              onOpen={() => enter(path)}
            >
              {name}
            </Row>
          ))}
          {data?.folders.length === 0 && (
            <p className="p-2 text-muted-foreground">{t('folderBrowser.noSubfolders')}</p>
          )}
        </ScrollArea>
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose}>{t('common:button.cancel')}</Button>
        <Button
          variant="primary"
          disabled={!current}
          onClick={() => {
            onSelect(current);
            onClose();
          }}
        >
          {t('folderBrowser.title')}
        </Button>
      </DialogFooter>
    </>
  );
}

interface RowProps {
  icon: ReactNode;
  selected?: boolean;
  onClick: () => void;
  /** A double click, or the right arrow key. */
  onOpen?: () => void;
  children: ReactNode;
}

function Row({ icon, selected = false, onClick, onOpen, children }: RowProps): ReactElement {
  return (
    <button
      type="button"
      aria-pressed={onOpen && selected}
      className={cn(
        'flex h-7 w-full items-center gap-2 rounded px-2 text-start hover:bg-hover [&>svg]:size-4 [&>svg]:flex-none [&>svg]:text-muted-foreground',
        selected && 'bg-selected',
      )}
      onClick={onClick}
      onDoubleClick={onOpen}
      onKeyDown={({ key }) => key === 'ArrowRight' && onOpen?.()}
    >
      {icon}
      <span className="truncate">{children}</span>
    </button>
  );
}
