import { Settings } from 'lucide-react';
import { type ReactElement, type Ref, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { GridSearchScope } from '../../../lib/view/grid-view-state';
import { Button, IconButton } from '../../ui/button';
import { Checkbox } from '../../ui/choices';
import { Separator } from '../../ui/display';
import { Input, SearchInput, withoutCopiedBlank } from '../../ui/field';
import { Popover } from '../../ui/popover';
import { toggleInSet } from '../lists/filter';
import { hasSearchText, SEARCHED_FIELDS } from '../lists/in-folder-search';

export type ReplaceField = 'title' | 'description' | 'keywords';

export interface SearchBoxProps {
  searchText: string;
  onSearchTextChange: (text: string) => void;
  /** For the shortcuts that lead into the box. */
  searchInputRef?: Ref<HTMLInputElement>;
  searchScope: GridSearchScope;
  onSearchScopeChange: (scope: GridSearchScope) => void;
  /** Replaces the search text in the metadata of the folder's files. */
  onReplace?: (find: string, replacement: string, fields: ReplaceField[], caseSensitive: boolean) => void;
}

export function SearchBox(props: SearchBoxProps): ReactElement {
  const { searchText, onSearchTextChange, searchInputRef, searchScope, onSearchScopeChange, onReplace } =
    props;
  const { t } = useTranslation(['workspace', 'search']);
  // Kept here and not in the panel, which goes away whenever it closes.
  const [replacement, setReplacement] = useState(INITIAL_REPLACEMENT);

  return (
    <>
      <SearchInput
        ref={searchInputRef}
        size="sm"
        label={onReplace ? t('grid.searchReplace') : t('search:advanced.search')}
        value={searchText}
        onValueChange={onSearchTextChange}
        className="ms-1 min-w-20 flex-1 [&>input]:text-ellipsis"
      />
      <Popover
        label={t('grid.searchIn')}
        className="w-60"
        trigger={
          <IconButton label={t('grid.searchIn')}>
            <Settings />
          </IconButton>
        }
      >
        <div className="mb-1 text-sm text-muted-foreground">{t('grid.searchIn')}</div>
        <div className="flex flex-col">
          {SEARCHED_FIELDS.map(({ name, labelKey }) => (
            <Checkbox
              key={name}
              checked={searchScope[name] ?? false}
              onCheckedChange={(checked) => onSearchScopeChange({ ...searchScope, [name]: checked })}
            >
              {t(labelKey)}
            </Checkbox>
          ))}
        </div>
        {onReplace && (
          <>
            <Separator className="my-3" />
            <ReplaceForm
              replacement={replacement}
              onChange={setReplacement}
              canReplace={hasSearchText(searchText)}
              onReplace={({ text, fields, caseSensitive }) =>
                onReplace(
                  searchText,
                  text,
                  REPLACE_FIELDS.filter((field) => fields.has(field)),
                  caseSensitive,
                )
              }
            />
          </>
        )}
      </Popover>
    </>
  );
}

const REPLACE_FIELDS: readonly ReplaceField[] = ['title', 'description', 'keywords'];

interface Replacement {
  text: string;
  fields: ReadonlySet<ReplaceField>;
  caseSensitive: boolean;
}

const INITIAL_REPLACEMENT: Replacement = { text: '', fields: new Set(REPLACE_FIELDS), caseSensitive: false };

interface ReplaceFormProps {
  replacement: Replacement;
  onChange: (replacement: Replacement) => void;
  /** There is something to look for. */
  canReplace: boolean;
  onReplace: (replacement: Replacement) => void;
}

function ReplaceForm({ replacement, onChange, canReplace, onReplace }: ReplaceFormProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { text, fields, caseSensitive } = replacement;
  return (
    <form
      className="flex flex-col"
      onSubmit={(event) => {
        event.preventDefault();
        onReplace(replacement);
      }}
    >
      <div className="mb-1 text-sm text-muted-foreground">{t('grid.searchReplace')}</div>
      <Input
        aria-label={t('grid.replaceWith')}
        placeholder={t('grid.replaceWith')}
        value={text}
        onChange={(event) => onChange({ ...replacement, text: event.target.value })}
        onPaste={withoutCopiedBlank}
        className="mb-1"
      />
      {REPLACE_FIELDS.map((field) => (
        <Checkbox
          key={field}
          checked={fields.has(field)}
          onCheckedChange={() => onChange({ ...replacement, fields: toggleInSet(fields, field) })}
        >
          {t(`grid.field.${field}`)}
        </Checkbox>
      ))}
      <Checkbox
        checked={caseSensitive}
        onCheckedChange={(checked) => onChange({ ...replacement, caseSensitive: checked })}
      >
        {t('grid.caseSensitive')}
      </Checkbox>
      <Button type="submit" className="mt-2" disabled={!canReplace || text === '' || fields.size === 0}>
        {t('grid.replaceAll')}
      </Button>
    </form>
  );
}
