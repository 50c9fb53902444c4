import {
  type KeyboardEvent,
  type ReactElement,
  useCallback,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { isTooShort, type QuickSearchResult } from '../../../common/library/search';
import { quickSearch } from '../../lib/search/lookups';
import { Badge } from '../ui/display';
import { SearchInput } from '../ui/field';

export interface GlobalSearchBoxProps {
  onNavigate: (folderPath: string, filename: string) => void;
  /** Takes what was typed when Enter is pressed; without it Enter opens the highlighted hit. */
  onRedirectToAdvancedSearch?: (query: string) => void;
}

const TYPING_PAUSE_MS = 300;

/** Finds files of all workspaces by name or agency id while one types. */
export function GlobalSearchBox({
  onNavigate,
  onRedirectToAdvancedSearch,
}: GlobalSearchBoxProps): ReactElement {
  const { t } = useTranslation('search');
  const { hits, searching, search, reset } = useQuickSearch(() => {
    setHighlighted(-1);
    // The answer may come after the user has left the field; a list must not drop open over other work.
    setOpen(document.activeElement === field.current);
  });
  const [text, setText] = useState('');
  const [open, setOpen] = useState(false);
  const [highlighted, setHighlighted] = useState(-1);
  const box = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const listId = useId();

  useEffect(() => {
    const closeFromOutside = ({ target }: MouseEvent) => {
      if (!box.current?.contains(target as Node)) setOpen(false);
    };
    document.addEventListener('mousedown', closeFromOutside);
    return () => document.removeEventListener('mousedown', closeFromOutside);
  }, []);

  const type = (value: string) => {
    setText(value);
    if (isTooShort(value)) {
      reset();
      setOpen(false);
    } else {
      search(value);
    }
  };

  const leaveEmpty = () => {
    type('');
    field.current?.blur();
  };

  const choose = (hit: QuickSearchResult) => {
    onNavigate(hit.folderPath, hit.filename);
    leaveEmpty();
  };

  const highlight = (index: number) => {
    setHighlighted(index);
    document.getElementById(`${listId}-${index}`)?.scrollIntoView({ block: 'nearest' });
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // Enter and the arrows belong to the input method while it composes a Chinese word.
    if (event.nativeEvent.isComposing) return;
    const last = hits.length - 1;
    const hit = hits[highlighted];
    if (event.key === 'Escape') {
      // The page would take it for its own and empty the search in the open folder.
      event.preventDefault();
      setOpen(false);
      field.current?.blur();
    } else if (event.key === 'Enter') {
      event.preventDefault();
      const query = text.trim();
      if (onRedirectToAdvancedSearch && query) {
        onRedirectToAdvancedSearch(query);
        leaveEmpty();
      } else if (hit) {
        choose(hit);
      }
    } else if (open && hits.length > 0 && event.key === 'ArrowDown') {
      event.preventDefault();
      highlight(highlighted >= last ? 0 : highlighted + 1);
    } else if (open && hits.length > 0 && event.key === 'ArrowUp') {
      event.preventDefault();
      highlight(highlighted <= 0 ? last : highlighted - 1);
    }
  };

  return (
    <div ref={box} className="app-no-drag relative w-full min-w-30 max-w-96">
      <SearchInput
        ref={field}
        size="sm"
        label={t('global.placeholder')}
        value={text}
        onValueChange={type}
        onKeyDown={onKeyDown}
        onFocus={() => setOpen(hits.length > 0)}
        role="combobox"
        aria-expanded={open}
        aria-controls={listId}
        aria-activedescendant={highlighted < 0 ? undefined : `${listId}-${highlighted}`}
      />
      {open && (
        <div
          id={listId}
          {...(hits.length > 0
            ? { role: 'listbox', 'aria-label': t('global.placeholder') }
            : { role: 'status' })}
          className="floating absolute inset-x-0 top-full mt-1 max-h-80 overflow-y-auto p-1"
        >
          {hits.length === 0 && (
            <div className="p-2 text-muted-foreground">
              {t(searching ? 'global.searching' : 'global.noResults')}
            </div>
          )}
          {hits.map((hit, index) => (
            <Hit
              key={hit.filePath}
              id={`${listId}-${index}`}
              hit={hit}
              highlighted={index === highlighted}
              onHover={() => setHighlighted(index)}
              onChoose={() => choose(hit)}
            />
          ))}
          {onRedirectToAdvancedSearch && (
            <div className="mt-1 border-t px-2 pt-1.5 pb-0.5 text-xs text-muted-foreground">
              {t('global.enterHint')}
            </div>
          )}
        </div>
      )}
    </div>
  );
}

interface HitProps {
  id: string;
  hit: QuickSearchResult;
  highlighted: boolean;
  onHover: () => void;
  onChoose: () => void;
}

function Hit({ id, hit, highlighted, onHover, onChoose }: HitProps): ReactElement {
  const { t } = useTranslation('search');
  const { adobeId, shutterstockId, matchType } = hit;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the field above keeps the focus and handles the keys
    <div
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={highlighted}
      className={`rounded-sm px-2 py-1 ${highlighted ? 'bg-accent text-accent-foreground' : ''}`}
      onMouseMove={onHover}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onChoose}
    >
      <div className="flex items-center gap-2">
        <span className="truncate font-medium">{hit.filename}</span>
        {matchType === 'adobe_id' && adobeId && (
          <Badge tone="danger">{t('global.adobeId', { id: adobeId })}</Badge>
        )}
        {matchType === 'shutterstock_id' && shutterstockId && (
          <Badge tone="success">{t('global.shutterId', { id: shutterstockId })}</Badge>
        )}
      </div>
      <div className="truncate text-xs text-muted-foreground">{hit.folderPath}</div>
    </div>
  );
}

interface QuickSearch {
  hits: readonly QuickSearchResult[];
  searching: boolean;
  /** Asks the server once the typing pauses. */
  search: (query: string) => void;
  reset: () => void;
}

const NO_HITS: readonly QuickSearchResult[] = [];

/** Only the answer to the newest question counts; a late one would show the hits of an older text. */
function useQuickSearch(onAnswer: () => void): QuickSearch {
  const [hits, setHits] = useState(NO_HITS);
  const [searching, setSearching] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const request = useRef<AbortController>(undefined);

  const stop = useCallback(() => {
    clearTimeout(timer.current);
    request.current?.abort();
    setSearching(false);
  }, []);

  useEffect(() => stop, [stop]);

  const ask = async (query: string) => {
    request.current?.abort();
    request.current = new AbortController();
    const { signal } = request.current;
    setSearching(true);
    try {
      const { results } = await quickSearch(query, signal);
      if (signal.aborted) return;
      setHits(results ?? NO_HITS);
      onAnswer();
    } catch {
      if (!signal.aborted) setHits(NO_HITS);
    } finally {
      if (!signal.aborted) setSearching(false);
    }
  };

  return {
    hits,
    searching,
    search(query) {
      clearTimeout(timer.current);
      timer.current = setTimeout(() => void ask(query), TYPING_PAUSE_MS);
    },
    reset() {
      stop();
      setHits(NO_HITS);
    },
  };
}
