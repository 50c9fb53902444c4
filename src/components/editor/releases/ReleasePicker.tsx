import { ChevronDown, Info, RefreshCw, X } from 'lucide-react';
import { type KeyboardEvent, type ReactElement, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ReleaseListErrorKind } from '../../../lib/releases/release-lists';
import { cn } from '../../ui/cn';
import { keepToItself } from '../../ui/keys';
import { Spinner } from '../../ui/spinner';
import { Tooltip } from '../../ui/tooltip';
import { type ReleaseOption, ReleaseOptionsPopup } from './ReleaseOptionsPopup';

const MIXED_LABEL = 'MIXED';
const EMPTY_LABEL = 'None';

interface ReleasePickerProps {
  label: string;
  link?: string;
  onActivateLabel?: () => void;
  hint: string;
  value: readonly string[];
  mixed?: boolean;
  options: readonly ReleaseOption[];
  allowFreeText?: boolean;
  isLoading: boolean;
  errorKind?: ReleaseListErrorKind;
  refreshTitle: string;
  errorMessage?: string;
  emptyMessage?: string;
  listFooter?: string;
  /** Only a list that was read can lack an entry. */
  optionsKnown: boolean;
  /** Entries with one key are the same release. */
  valueKey?: (entry: string) => string;
  entryLabel?: (entry: string) => string;
  /** Why the entry cannot be added, if so. */
  validateAddition?: (candidate: string, current: readonly string[]) => string | undefined;
  onRefresh: () => void;
  onChange: (value: string[]) => void;
  disabled?: boolean;
}

const itself = (entry: string) => entry;

/** The releases of a file at one agency. */
export function ReleasePicker(props: ReleasePickerProps): ReactElement {
  const { label, value, mixed, allowFreeText, valueKey = itself, onChange, disabled } = props;
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState('');
  const [objection, setObjection] = useState<string>();
  const picker = useRef<HTMLDivElement>(null);

  const isChosen = (entry: string) => value.some((other) => valueKey(other) === valueKey(entry));
  const add = (entry: string): boolean => {
    if (isChosen(entry)) return true;
    const message = props.validateAddition?.(entry, value);
    setObjection(message);
    if (!message) onChange([...value, entry]);
    return !message;
  };
  const remove = (entry: string) => {
    setObjection(undefined);
    onChange(value.filter((other) => valueKey(other) !== valueKey(entry)));
  };
  const addTyped = () => {
    if (typed.trim() && add(typed.trim())) setTyped('');
  };
  const tick = (entry: string) => {
    const isBeginning = entry.toLowerCase().includes(typed.trim().toLowerCase());
    // Anything else that was typed is the title of a second person.
    if (add(entry) && isBeginning) setTyped('');
  };
  const leave = useEffectEvent(({ target }: MouseEvent) => {
    if (picker.current?.contains(target as Node)) return;
    setOpen(false);
    // Pressed on "Save", it would replace the different titles of all files before anybody saw the warning.
    if (!mixed) addTyped();
  });
  const isInUse = isOpen || typed !== '';
  useEffect(() => {
    if (!isInUse) return;
    const onPress = (event: MouseEvent) => leave(event);
    document.addEventListener('mousedown', onPress, true);
    return () => document.removeEventListener('mousedown', onPress, true);
  }, [isInUse]);
  const closeByEscape = (event: KeyboardEvent) => {
    if (!isOpen) return;
    keepToItself(event);
    if (event.key === 'Escape' && !event.nativeEvent.isComposing) setOpen(false);
  };
  const standIn = mixed ? MIXED_LABEL : value.length === 0 ? EMPTY_LABEL : '';

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears the keys of the controls in it
    <div ref={picker} onKeyDown={closeByEscape}>
      <div className="relative flex flex-wrap items-start gap-x-2">
        <ReleaseRowLabel {...props} />
        <div className={cn('field flex h-auto min-h-7 flex-[1_1_9rem] pe-0 ps-1', disabled && 'opacity-50')}>
          <div className="flex min-w-0 flex-1 flex-wrap items-center gap-1 py-0.5">
            {!mixed && <ReleaseChips {...props} onRemove={remove} />}
            {allowFreeText && mixed && <span className="ps-1 text-muted-foreground">{MIXED_LABEL}</span>}
            {!allowFreeText && standIn && (
              <span className="pointer-events-none absolute ps-1 text-muted-foreground">{standIn}</span>
            )}
            {allowFreeText && (
              <input
                aria-label={label}
                // As wide as its text: else the chip that a press elsewhere makes of it would move what is pressed.
                size={1}
                className={cn(
                  'max-w-[calc(100%-1.625rem)] min-w-0 flex-auto bg-transparent ps-1 outline-none field-sizing-content placeholder:text-muted-foreground',
                  // Room for the cross of the chip.
                  typed && 'pe-6',
                )}
                placeholder={mixed ? undefined : standIn}
                value={typed}
                disabled={disabled}
                onChange={(event) => setTyped(event.target.value)}
                onFocus={() => setOpen(true)}
                onKeyDown={({ key, nativeEvent }) => {
                  if ((key === 'Enter' || key === 'Tab') && !nativeEvent.isComposing) addTyped();
                }}
              />
            )}
            <button
              type="button"
              aria-label={`Show ${label} options`}
              aria-expanded={isOpen}
              className={cn(
                'flex h-5.5 items-center justify-between gap-1 px-1 text-muted-foreground',
                !allowFreeText && 'flex-1',
              )}
              disabled={disabled}
              onMouseDown={(event) => allowFreeText && event.preventDefault()}
              onClick={() => setOpen(!isOpen)}
            >
              <ChevronDown size={14} className="ms-auto" aria-hidden />
            </button>
          </div>
        </div>
        {isOpen && (
          <ReleaseOptionsPopup
            {...props}
            isChosen={isChosen}
            onToggle={(entry, wanted) => (wanted ? tick(entry) : remove(entry))}
            objection={objection}
          />
        )}
      </div>
      {objection && (
        <p role="alert" className="mt-1 text-sm text-destructive">
          {objection}
        </p>
      )}
    </div>
  );
}

const REFRESH_COLOURS = { auth: 'text-warning', read: 'text-destructive' };

function ReleaseRowLabel(props: ReleasePickerProps): ReactElement {
  const { label, link, onActivateLabel, hint, isLoading, errorKind, disabled } = props;
  return (
    <div className="flex h-7 w-46 flex-none items-center gap-1 text-sm whitespace-nowrap">
      <button
        type="button"
        aria-label={`Refresh ${label} list`}
        title={props.refreshTitle}
        className={cn(
          'rounded-sm p-1 hover:bg-hover',
          errorKind ? REFRESH_COLOURS[errorKind] : 'text-muted-foreground',
        )}
        disabled={disabled || isLoading}
        onClick={props.onRefresh}
      >
        {isLoading ? <Spinner size={12} /> : <RefreshCw size={12} aria-hidden />}
      </button>
      {onActivateLabel ? (
        <button type="button" className="text-link hover:underline" onClick={onActivateLabel}>
          {label}
        </button>
      ) : link ? (
        <a
          href={link}
          target="_blank"
          rel="noreferrer"
          title="Open the releases page"
          className="text-link hover:underline"
        >
          {label}
        </a>
      ) : (
        label
      )}
      <Tooltip content={hint}>
        <span role="img" aria-label={hint} className="text-muted-foreground">
          <Info size={12} aria-hidden />
        </span>
      </Tooltip>
    </div>
  );
}

function ReleaseChips({
  value,
  options,
  optionsKnown,
  valueKey = itself,
  entryLabel = itself,
  disabled,
  onRemove,
}: ReleasePickerProps & { onRemove: (entry: string) => void }): ReactElement[] {
  return [...new Set(value)].map((entry) => {
    const option = options.find((candidate) => valueKey(candidate.value) === valueKey(entry));
    const isMissing = !option && optionsKnown;
    const text = option?.label ?? `${isMissing ? 'Missing: ' : ''}${entryLabel(entry)}`;
    return (
      <span
        key={entry}
        title={entryLabel(entry)}
        className={cn(
          'flex h-5.5 max-w-[calc(100%-2.75rem)] items-center rounded-md ps-1.5 text-sm',
          isMissing ? 'bg-destructive/15 text-destructive' : 'bg-secondary text-secondary-foreground',
        )}
      >
        <span className="truncate">{text}</span>
        <button
          type="button"
          aria-label={`Remove ${text}`}
          className="flex-none self-stretch px-1 opacity-70 hover:opacity-100"
          disabled={disabled}
          onClick={() => onRemove(entry)}
        >
          <X size={12} aria-hidden />
        </button>
      </span>
    );
  });
}
