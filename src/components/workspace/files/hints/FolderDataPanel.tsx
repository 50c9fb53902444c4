/*
 * Shows the hints of one folder in a panel that folds, and lets the user edit them.
 * `useFolderHints` owns the values, the saving and the errors; the components only display them
 * and report changes, so a keystroke goes to `hints.type` and comes back as a new value. Until the
 * values have been read, `NoHints` takes the place of `HintFields` and shows either a spinner or
 * the error with a way to retry.
 */
import { ChevronDown, ChevronRight, CornerLeftUp, Sparkles, TriangleAlert } from 'lucide-react';
import { type ReactElement, useId } from 'react';
import { useTranslation } from 'react-i18next';
import { SHUTTERSTOCK_CATEGORIES } from '../../../../../common/library/categories';
import type { FolderData } from '../../../../../common/library/records';
import { describeServerError } from '../../../../lib/client/api';
import { usePersistedChoice } from '../../../../lib/shell/page-storage';
import { Button } from '../../../ui/button';
import { Badge, Notice, ScrollArea } from '../../../ui/display';
import { Field, Input, Textarea } from '../../../ui/field';
import { Select } from '../../../ui/select';
import { SavingSigns, Spinner } from '../../../ui/spinner';
import { GpsHints } from './GpsHints';
import { ShootDateField } from './ShootDateField';
import { type FolderHints, useFolderHints } from './use-folder-hints';

interface FolderDataPanelProps {
  /**
   * Null while no folder is open, in which case the panel renders nothing.
   */
  folderPath: string | null;
  selectedFilePath: string | null;
}

/** What a folder tells the AI about all its files. Stands below the folder tree; saves by itself. */
export function FolderDataPanel({ folderPath, selectedFilePath }: FolderDataPanelProps): ReactElement | null {
  if (!folderPath) return null;
  // The key gives each folder a panel of its own. Without it React would reuse the old one, and
  // state of the last folder could show up in the next.
  return <FolderHintsPanel key={folderPath} folder={folderPath} selectedFilePath={selectedFilePath} />;
}

/**
 * The fields counted in the badge. Dates and GPS settings are not among them. `satisfies` makes
 * the compiler check each name against `FolderData` and still keeps the exact names.
 */
const AI_HINT_FIELDS = [
  'prefix',
  'description',
  'keywords',
  'location',
  'category',
  'category2',
] as const satisfies (keyof FolderData)[];

function FolderHintsPanel({
  folder,
  selectedFilePath,
}: {
  folder: string;
  selectedFilePath: string | null;
}): ReactElement {
  const { t } = useTranslation('workspace');
  // Kept as text, "1" for folded and "0" for open, and remembered for the page, not for each
  // folder.
  const [collapsed, setCollapsed] = usePersistedChoice('aiHintsCollapsed', ['0', '1'], '0');
  // Called here and not in the part that folds away, so folding the panel does not take the hook
  // and its values with it.
  const hints = useFolderHints(folder);
  // Ties the button to the part it opens, for screen readers.
  const bodyId = useId();
  const isOpen = collapsed === '0';
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  // Counts the fields that are not empty. With prefix "Sea", category "Nature" and the rest empty
  // it is 2. Before the values are read it is 0, and the badge stays hidden.
  const count = AI_HINT_FIELDS.filter((key) => hints.values?.[key]).length;

  // The save sign stands in the header, where it can be seen while the panel is folded too.
  // Copying from the parent has to wait until the values are read, and is locked while a copy
  // runs.
  return (
    <section className="flex max-h-1/2 flex-none flex-col border-t" aria-label={t('folderData.aiHints')}>
      <div className="flex h-8 flex-none items-center gap-1 px-1">
        <Button
          variant="ghost"
          size="sm"
          className="min-w-0 flex-1 justify-start px-1 font-medium"
          aria-expanded={isOpen}
          aria-controls={bodyId}
          onClick={() => setCollapsed(isOpen ? '1' : '0')}
        >
          <Chevron aria-hidden />
          <Sparkles aria-hidden />
          <span className="truncate">{t('folderData.aiHints')}</span>
          {count > 0 && <Badge>{count}</Badge>}
        </Button>
        <SaveMark status={hints.saveStatus} />
        <Button
          variant="ghost"
          size="sm"
          className="px-1 text-xs"
          title={t('folderData.copyFromParent')}
          disabled={!hints.values || hints.isBusy('copy-from-parent')}
          onClick={hints.copyFromParent}
        >
          {hints.isBusy('copy-from-parent') ? <Spinner /> : <CornerLeftUp aria-hidden />}
          {t('folderData.parent')}
        </Button>
      </div>
      {isOpen && (
        <ScrollArea id={bodyId} className="px-2 pb-3">
          {hints.values ? (
            <HintFields hints={hints} values={hints.values} selectedFilePath={selectedFilePath} />
          ) : (
            <NoHints hints={hints} />
          )}
        </ScrollArea>
      )}
    </section>
  );
}

/**
 * Adds a warning sign to the usual saving signs when a save has failed. What was typed is still in
 * the field then.
 */
export function SaveMark({ status }: { status: FolderHints['saveStatus'] }): ReactElement {
  const { t } = useTranslation('workspace');
  // Serves as tooltip and as label, since the icon by itself says nothing to a screen reader.
  const failure = t('folderData.notSaved');
  return (
    <>
      <SavingSigns status={status} />
      {status === 'failed' && (
        <span role="img" aria-label={failure} title={failure} className="flex-none text-warning">
          <TriangleAlert size={14} />
        </span>
      )}
    </>
  );
}

/** Without the stored values there is nothing to edit: saving would wipe them out. */
export function NoHints({ hints }: { hints: FolderHints }): ReactElement {
  const { t } = useTranslation('common');
  // No values and no error means that the read is still going on.
  if (!hints.error) {
    // The animation holds its first frame for 400 ms and then runs for 200 ms, so a quick read is
    // over before the spinner has come up.
    return (
      // As high as the fields: else the tree above would grow for a moment, and scroll back to its top.
      <div className="flex h-160 justify-center p-3 [animation:appear_200ms_400ms_both]">
        <Spinner label={t('status.loading')} />
      </div>
    );
  }
  return (
    <Notice tone="warning" className="select-text break-words">
      <p>{describeServerError(hints.error, t)}</p>
      <Button size="sm" className="mt-2" onClick={hints.retry}>
        {t('button.retry')}
      </Button>
    </Notice>
  );
}

/**
 * The empty entry comes first and lets the user take a category away again. The names are widened
 * to plain text so that they share one type with it.
 */
const CATEGORY_OPTIONS = [
  { value: '', label: '—' },
  ...SHUTTERSTOCK_CATEGORIES.map((name) => ({ value: name as string, label: name })),
];

interface HintFieldsProps {
  hints: FolderHints;
  /**
   * The same as `hints.values`, but passed separately once the caller has checked that they are
   * there. The fields need not deal with missing values.
   */
  values: FolderData;
  selectedFilePath: string | null;
}

export function HintFields({ hints, values, selectedFilePath }: HintFieldsProps): ReactElement {
  const { t } = useTranslation('workspace');
  // Both category lists differ only in their key. A choice is reported through `type` like a
  // keystroke, with no `finish` after it.
  const category = (key: 'category' | 'category2') => (
    <Select
      value={values[key]}
      onValueChange={(name) => hints.type({ [key]: name })}
      options={CATEGORY_OPTIONS}
      label={t(`folderData.${key}`)}
      size="sm"
      className="flex-1 basis-0"
    />
  );
  // Builds the props that a text field needs to be tied to one key, for inputs and text areas
  // alike. Leaving the field calls `finish`.
  const text = (key: 'prefix' | 'description' | 'keywords' | 'location') => ({
    value: values[key],
    // Reports only the key that changed: typing "Sea" as prefix ends with `type({ prefix: 'Sea'
    // })`, and the other hints are not mentioned.
    onChange: (event: { target: { value: string } }) => hints.type({ [key]: event.target.value }),
    onBlur: hints.finish,
  });

  // The shoot date does not go through `type` like the texts. It has a call of its own,
  // `setShootDate`, and its field is disabled while that runs. The button for the categories shows
  // in the same way that its request is under way.
  return (
    <div className="flex flex-col gap-2.5">
      <div className="flex flex-col gap-1">
        <div className="flex items-center justify-between gap-2">
          <span className="text-sm text-muted-foreground">{t('folderData.category')}</span>
          <Button
            size="sm"
            className="px-1.5 text-xs"
            title={t('folderData.applyCatDesc')}
            busy={hints.isBusy('sync-categories')}
            onClick={hints.syncCategories}
          >
            {t('folderData.applyCat')}
          </Button>
        </div>
        <div className="flex gap-1">
          {category('category')}
          {category('category2')}
        </div>
        <p className="text-xs text-muted-foreground">{t('folderData.categoryForAll')}</p>
      </div>
      <Field label={t('folderData.prefix')}>
        <Input size="sm" placeholder={t('folderData.titleDescBoth')} {...text('prefix')} />
      </Field>
      <ShootDateField
        autoFlag={values['shoot-date-auto']}
        dateValue={values['shoot-date']}
        onChange={hints.setShootDate}
        disabled={hints.isBusy('set-shoot-date')}
      />
      <Field label={t('folderData.description')}>
        <Textarea
          className="max-h-48 min-h-11 text-sm field-sizing-content"
          placeholder={t('folderData.contextPlaceholder')}
          {...text('description')}
        />
      </Field>
      <Field label={t('folderData.keywords')}>
        <Textarea
          className="max-h-48 min-h-15 text-sm field-sizing-content"
          placeholder={t('folderData.keywordsPlaceholder')}
          {...text('keywords')}
        />
      </Field>
      <Field label={t('folderData.location')}>
        <Input size="sm" placeholder={t('folderData.locationPlaceholder')} {...text('location')} />
      </Field>
      <GpsHints hints={hints} values={values} selectedFilePath={selectedFilePath} />
    </div>
  );
}
