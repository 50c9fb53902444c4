import { Plus, Tags, TextCursorInput, X } from 'lucide-react';
import { type ClipboardEvent, memo, type ReactElement, useId } from 'react';
import { useTranslation } from 'react-i18next';
import { changeKeywords, keywordChange } from '../../../../common/library/keyword-changes';
import { parseKeywordList } from '../../../../common/library/metadata-text';
import { usePersistedChoice } from '../../../lib/shell/page-storage';
import { addKeywords } from '../../../processing/edits/keywords';
import { IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { oneClick } from '../../ui/dialog';
import { Input } from '../../ui/field';
import { AutoGrowTextArea } from './AutoGrowTextArea';

export interface KeywordFieldsProps {
  keywords: string[];
  /** On every edit, and on every letter of the keywords as text: nothing that was typed stays in here alone. */
  onKeywordsChange: (keywords: string[]) => void;
  /** What stands in the entry for a new keyword. */
  typedKeyword: string;
  onTypedKeywordChange: (text: string) => void;
  /** What an empty list says when nothing is missing: the files differ. */
  keywordsPlaceholder?: string;
  /** What the user should know before saving. */
  keywordsNote?: string;
  /** After a keyword was added or removed, and when a text field is left. */
  onSave?: () => void;
  disabled?: boolean;
}

/** Keywords as labels or as one text with commas, whichever the user chose last. */
export const KeywordFields = memo(function KeywordFields(props: KeywordFieldsProps): ReactElement {
  const { t } = useTranslation('workspace');
  const [view, setView] = usePersistedChoice('microstock:keywordView', ['labels', 'text'], 'labels');
  const id = useId();
  const isText = view === 'text';
  const { keywords, onKeywordsChange, typedKeyword, onTypedKeywordChange, onSave } = props;

  const addTyped = () => {
    const added = addKeywords(keywords, typedKeyword);
    if (typedKeyword) onTypedKeywordChange('');
    if (added === keywords) return;
    onKeywordsChange(added);
    onSave?.();
  };

  return (
    // The field comes first on the page, so that Tab leads from text to text.
    <div className="flex flex-col gap-1.5">
      {isText ? <KeywordText id={id} {...props} /> : <KeywordLabels id={id} onAdd={addTyped} {...props} />}
      <div className="order-first flex items-center justify-between">
        <label htmlFor={id} className="text-sm text-muted-foreground">
          {t('metadata.keywordsCount', { count: keywords.length })}
        </label>
        <IconButton
          size="sm"
          label={t(isText ? 'metadata.switchToLabel' : 'metadata.switchToText')}
          onClick={() => {
            // The text view has no entry in which a half-typed keyword could wait.
            addTyped();
            setView(isText ? 'labels' : 'text');
          }}
        >
          {isText ? <Tags /> : <TextCursorInput />}
        </IconButton>
      </div>
      {props.keywordsNote && (
        <p role="status" className="text-sm text-warning">
          {props.keywordsNote}
        </p>
      )}
    </div>
  );
});

interface ViewProps extends KeywordFieldsProps {
  /** Of the field that the label names. */
  id: string;
}

function KeywordText({
  id,
  keywords,
  onKeywordsChange,
  keywordsPlaceholder,
  onSave,
  disabled,
}: ViewProps): ReactElement {
  const { t } = useTranslation('workspace');
  const change = (text: string, before: string) => {
    // While somebody types, the field does not show what others have added since.
    const typed = keywordChange([readKeywords(before, keywords)], readKeywords(text, keywords));
    onKeywordsChange(changeKeywords(keywords, typed));
  };
  return (
    <AutoGrowTextArea
      id={id}
      isRequired={keywordsPlaceholder === undefined}
      placeholder={keywordsPlaceholder ?? t('metadata.keywordsPlaceholder')}
      value={keywords.join(', ')}
      onValueChange={change}
      onLeave={onSave}
      disabled={disabled}
    />
  );
}

/** Another program's keyword may hold commas. It stays whole as long as the text has its parts side by side. */
function readKeywords(text: string, known: readonly string[]): string[] {
  const list = parseKeywordList(text);
  for (const keyword of known) {
    const parts = parseKeywordList(keyword);
    const start = list.findIndex((_, at) => parts.every((part, offset) => part === list[at + offset]));
    if (start >= 0) list.splice(start, parts.length, keyword);
  }
  return list;
}

function KeywordLabels({
  id,
  keywords,
  onKeywordsChange,
  typedKeyword,
  onTypedKeywordChange,
  keywordsPlaceholder,
  onSave,
  disabled,
  onAdd,
}: ViewProps & { onAdd: () => void }): ReactElement {
  const { t } = useTranslation('workspace');
  const removeAt = (position: number) => {
    onKeywordsChange(keywords.toSpliced(position, 1));
    onSave?.();
  };

  const isMissing = keywords.length === 0 && !keywordsPlaceholder && typedKeyword.trim() === '';

  return (
    <div className="flex flex-col-reverse gap-1.5">
      <div className="flex gap-1">
        <Input
          id={id}
          placeholder={t('metadata.addKeyword')}
          className={cn(isMissing && 'field-missing')}
          value={typedKeyword}
          onChange={(event) => onTypedKeywordChange(event.target.value)}
          onPaste={pasteColumn}
          onKeyDown={(event) => {
            // This Enter only picks a Chinese word from the list of the keyboard.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
            event.preventDefault();
            onAdd();
          }}
          disabled={disabled}
        />
        <IconButton
          variant="secondary"
          label={t('metadata.addKeywordButton')}
          onClick={onAdd}
          disabled={disabled}
        >
          <Plus />
        </IconButton>
      </div>
      {keywordsPlaceholder && keywords.length === 0 && (
        <span className="text-muted-foreground italic">{keywordsPlaceholder}</span>
      )}
      {keywords.length > 0 && (
        <ul className="flex flex-wrap gap-1">
          {keywords.map((keyword, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a keyword may be there twice
            <li key={position} className="keyword-chip">
              {keyword}
              <button
                type="button"
                aria-label={t('metadata.removeKeyword', { keyword })}
                disabled={disabled}
                onClick={oneClick(() => removeAt(position))}
              >
                <X size={12} aria-hidden />
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/** What Word and AI chats put before each line of a list. */
const LIST_MARK = /^(?:\d+[.)]|[-*•·])\s+/;

/** An entry of one line would make blanks of the line ends, and one keyword of a whole column. */
function pasteColumn(event: ClipboardEvent<HTMLInputElement>): void {
  const text = event.clipboardData.getData('text').trim();
  if (!/[\r\n]/.test(text)) return;
  event.preventDefault();
  const entry = event.currentTarget;
  const lines = text.split(/\s*[\r\n]\s*/);
  const isList = lines.every((line) => LIST_MARK.test(line));
  const list = lines.map((line) => (isList ? line.replace(LIST_MARK, '') : line)).join(', ');
  entry.setRangeText(list, entry.selectionStart ?? 0, entry.selectionEnd ?? 0, 'end');
  // React learns only from this event what stands there, and would miss that it is deleted again.
  entry.dispatchEvent(new Event('input', { bubbles: true }));
}
