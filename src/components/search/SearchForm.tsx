import { Folder, Folders, type LucideIcon, RefreshCw, X } from 'lucide-react';
import type { KeyboardEvent, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import { SEARCH_FIELDS, type SearchField } from '../../../common/library/search';
import { agencyWord } from '../../lib/agencies/agency-names';
import { CONTENT_TYPE_GROUPS, getWorkspaceGroup } from '../../lib/folders/folder-types';
import type { Library } from '../../lib/search/list-request';
import { disambiguateLeafNames } from '../../lib/view/search-scope';
import { Button, IconButton } from '../ui/button';
import { Checkbox } from '../ui/choices';
import { cn } from '../ui/cn';
import { SearchInput } from '../ui/field';
import { Select } from '../ui/select';
import { type AdvancedSearch, canSearch, useSearchField } from './advanced-search';
import { FilterChipGroup } from './FilterChipGroup';
import { SEARCH_TYPE_COLORS } from './SearchFolderList';
import { SearchOptionsPopover } from './SearchOptionsPopover';

interface SearchFormProps extends Library {
  search: AdvancedSearch;
}

/** What to look for and where. Only the buttons and Enter search. */
export function SearchForm({ search, ...library }: SearchFormProps): ReactElement {
  const { t } = useTranslation(['search', 'common', 'workspace']);
  const filters = useSearchField(search, 'filters');
  const isLoading = useSearchField(search, 'isLoading');
  const { setFilters } = search;
  const hasScope = filters.folderScope.length > 0;

  const onKeyDown = ({ key, nativeEvent }: KeyboardEvent) => {
    // Enter belongs to the input method while it composes a Chinese word.
    if (key === 'Enter' && !nativeEvent.isComposing) search.search();
  };
  return (
    <div className="flex flex-none flex-col gap-2 border-b p-2">
      <SearchInput
        label={t('advanced.searchPlaceholder')}
        value={filters.query}
        onValueChange={(query) => setFilters({ query })}
        onKeyDown={onKeyDown}
      />
      <div className="flex items-center gap-1">
        <Button
          variant="primary"
          className="min-w-0 flex-1"
          busy={isLoading}
          disabled={!canSearch(filters)}
          onClick={search.search}
        >
          {t('advanced.search')}
        </Button>
        <IconButton label={t('advanced.refresh')} disabled={isLoading} onClick={search.refresh}>
          <RefreshCw className={cn(isLoading && 'spinner')} />
        </IconButton>
        <SearchOptionsPopover
          filters={filters}
          onFiltersChange={setFilters}
          autoRefresh={useSearchField(search, 'autoRefresh')}
          onAutoRefreshChange={search.setAutoRefresh}
        />
      </div>
      <StaleNotice search={search} />
      <Select
        label={t('advanced.folder')}
        disabled={hasScope}
        value={filters.folder}
        onValueChange={(folder) => setFilters({ folder })}
        options={useFolderChoice(library)}
      />
      <Checkbox
        checked={filters.includeSubfolders}
        onCheckedChange={(includeSubfolders) => setFilters({ includeSubfolders })}
        disabled={hasScope}
      >
        {t('advanced.includeSubfolders')}
      </Checkbox>
      {hasScope && (
        <FolderScope folders={filters.folderScope} onChange={(folderScope) => setFilters({ folderScope })} />
      )}
      <FilterChipGroup
        label={t('advanced.agency')}
        value={filters.agency}
        onChange={(agency) => setFilters({ agency })}
        options={TRACKED_AGENCIES.map((value) => ({ value, label: agencyWord(value, t) }))}
      />
      <FilterChipGroup
        label={t('advanced.msStatus')}
        value={filters.status}
        onChange={(status) => setFilters({ status })}
        options={[
          { value: 'none', label: t('filter.none') },
          { value: 'submittedNoId', label: t('filter.submittedNoId') },
          { value: 'submitted', label: t('workspace:grid.filter.submitted') },
          { value: 'approved', label: t('workspace:grid.filter.approved') },
          { value: 'rejected', label: t('workspace:grid.filter.rejected') },
        ]}
      />
      <FilterChipGroup
        label={t('advanced.schedule')}
        value={filters.scheduled}
        onChange={(scheduled) => setFilters({ scheduled })}
        options={[
          { value: 'scheduled', label: t('workspace:grid.filter.scheduled') },
          { value: 'unscheduled', label: t('workspace:grid.filter.noneScheduled') },
        ]}
      />
      <FilterChipGroup
        label={t('advanced.metaStatus')}
        value={filters.metaStatus}
        onChange={(metaStatus) => setFilters({ metaStatus })}
        options={[
          { value: 'ready', label: t('common:status.ready') },
          { value: 'incomplete', label: t('common:status.incomplete') },
        ]}
      />
      <FilterChipGroup
        label={t('advanced.type')}
        value={filters.mediaType}
        onChange={(mediaType) => setFilters({ mediaType })}
        options={[
          { value: 'photo', label: t('workspace:grid.filter.photo') },
          { value: 'video', label: t('workspace:grid.filter.video') },
        ]}
      />
      <SearchIn fields={filters.searchIn} onChange={(searchIn) => setFilters({ searchIn })} />
    </div>
  );
}

/** Before the first search there is nothing to be out of date. */
function StaleNotice({ search }: { search: AdvancedSearch }): ReactElement | null {
  const { t } = useTranslation('search');
  const isStale = useSearchField(search, 'isStale');
  const autoRefresh = useSearchField(search, 'autoRefresh');
  const isLoading = useSearchField(search, 'isLoading');
  const hasSearched = useSearchField(search, 'hasSearched');
  if (!isStale || autoRefresh || isLoading || !hasSearched) return null;
  return (
    <div role="status" className="notice tone-warning flex items-center gap-2 py-1 text-sm">
      <span className="min-w-0 flex-1">{t('advanced.resultsMayBeStale')}</span>
      <Button size="sm" onClick={search.refresh}>
        {t('advanced.refresh')}
      </Button>
    </div>
  );
}

const withIcon = (Icon: LucideIcon, text: string) => (
  <>
    <Icon aria-hidden size={14} className="me-1.5 inline align-[-2px] text-muted-foreground" />
    {text}
  </>
);

/** All of the library, all workspaces of a content type, or one workspace. */
function useFolderChoice({ workspaces, folderFlags }: Library) {
  const { t } = useTranslation('search');
  const groups = CONTENT_TYPE_GROUPS.map(({ id, label }) => ({
    group: label,
    className: SEARCH_TYPE_COLORS[id],
    options: [
      { value: `type:${id}`, label: withIcon(Folders, t('advanced.allOfType', { type: label })) },
      ...workspaces
        .filter(({ path }) => getWorkspaceGroup(folderFlags[path]) === id)
        .map(({ path }) => ({ value: path, label: withIcon(Folder, path) })),
    ],
  }));
  return [
    { value: '', label: withIcon(Folders, t('advanced.allWorkspaces')) },
    ...groups.filter(({ options }) => options.length > 1),
  ];
}

interface FolderScopeProps {
  folders: readonly string[];
  onChange: (folders: string[]) => void;
}

/** The folders that were added in the folder tree. */
function FolderScope({ folders, onChange }: FolderScopeProps): ReactElement {
  const { t } = useTranslation('search');
  const names = disambiguateLeafNames(folders);
  return (
    <fieldset className="flex flex-wrap gap-1">
      <legend className="mb-1 text-sm text-muted-foreground">{t('advanced.folderScope.heading')}</legend>
      {folders.map((folder, at) => (
        <button
          key={folder}
          type="button"
          title={folder}
          aria-label={t('advanced.folderScope.removeChip', { folder: names[at] })}
          className="inline-flex h-6 max-w-full items-center gap-1 rounded-full border bg-secondary ps-2 pe-1 text-sm hover:bg-accent"
          onClick={() => onChange(folders.filter((other) => other !== folder))}
        >
          <span className="truncate">{names[at]}</span>
          <X className="size-3 flex-none" aria-hidden />
        </button>
      ))}
      <Button size="sm" variant="ghost" onClick={() => onChange([])}>
        {t('advanced.folderScope.clearAll')}
      </Button>
    </fieldset>
  );
}

const FIELD_LABELS: Record<SearchField, string> = {
  filename: 'filter.filenameId',
  keywords: 'filter.keywords',
  title: 'filter.title',
  description: 'filter.description',
};

interface SearchInProps {
  fields: readonly SearchField[];
  onChange: (fields: SearchField[]) => void;
}

function SearchIn({ fields, onChange }: SearchInProps): ReactElement {
  const { t } = useTranslation('search');
  const toggle = (field: SearchField) => {
    const next = SEARCH_FIELDS.filter((other) => fields.includes(other) !== (other === field));
    // The text must be looked for somewhere.
    if (next.length > 0) onChange(next);
  };
  return (
    <div className="grid grid-cols-[auto_auto] justify-between gap-x-2 text-sm">
      {SEARCH_FIELDS.map((field) => (
        <Checkbox
          key={field}
          className="gap-1.5"
          checked={fields.includes(field)}
          onCheckedChange={() => toggle(field)}
        >
          {t(FIELD_LABELS[field])}
        </Checkbox>
      ))}
    </div>
  );
}
