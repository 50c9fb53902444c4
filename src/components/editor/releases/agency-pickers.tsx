import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES } from '../../../../common/agencies/agencies';
import type { ShutterRelease } from '../../../../common/library/records';
import { normalizePath } from '../../../../common/paths';
import { findCommaBearingTitle } from '../../../../common/releases/adobe-release-titles';
import type { GettyReleaseEntry } from '../../../../common/releases/documents';
import type { AdobeRelease } from '../../../../common/releases/portal-lists';
import { useReleaseManagerLink } from '../../../lib/releases/manager-link';
import { type ReleaseListTexts, releaseListTexts } from '../../../lib/releases/release-list-texts';
import {
  useAdobeReleaseList,
  useReleaseDocuments,
  useShutterstockReleaseList,
} from '../../../lib/releases/release-lists';
import { cn } from '../../ui/cn';
import type { ReleaseOption } from './ReleaseOptionsPopup';
import { ReleasePicker } from './ReleasePicker';

interface PickerProps<Entry> {
  value: readonly Entry[];
  mixed?: boolean;
  onChange: (value: Entry[]) => void;
  disabled?: boolean;
}

export function AdobeReleasePicker(props: PickerProps<string>): ReactElement {
  const { t } = useTranslation();
  const list = useAdobeReleaseList();
  const texts = releaseListTexts(t, AGENCIES.adobe.shortName, list, {
    typeable: true,
    signInInSettings: true,
  });
  return (
    <div>
      <ReleasePicker
        {...props}
        {...texts}
        label="Manage Adobe release"
        link={`${AGENCIES.adobe.website}/en/uploads/releases`}
        hint="Upload the release to Adobe first — this list shows what Adobe holds for you."
        options={list.releases.map(adobeReleaseOption)}
        allowFreeText
        validateAddition={adobeTitleConflict}
        isLoading={list.isLoading}
        errorKind={list.errorKind}
        onRefresh={list.refresh}
      />
      <ReleaseListStatusLine status={texts.statusMessage} />
    </div>
  );
}

function adobeReleaseOption({ title, creationDate, releaseState, recognised }: AdobeRelease): ReleaseOption {
  return {
    value: title,
    label: title,
    secondary: creationDate ? dateOf(creationDate).toLocaleDateString() : undefined,
    muted: !recognised,
    note: recognised ? undefined : `state ${releaseState} · unrecognised`,
  };
}

/** Adobe does not say whether it counts seconds or milliseconds. */
const dateOf = (time: number) => new Date(time < 1e11 ? time * 1000 : time);

function adobeTitleConflict(candidate: string, current: readonly string[]): string | undefined {
  const title = current.length > 0 && findCommaBearingTitle([...current, candidate]);
  if (!title) return undefined;
  return `Adobe separates several release titles with a comma, so it cannot tell the one inside "${title}" from a separator. Use "${title}" as the only release on this file, or rename it at Adobe.`;
}

export function ShutterstockReleasePicker({
  value,
  onChange,
  ...props
}: PickerProps<ShutterRelease>): ReactElement {
  const { t } = useTranslation();
  const list = useShutterstockReleaseList();
  const texts = releaseListTexts(t, AGENCIES.shutterstock.shortName, list);
  const nameIn = (releases: readonly ShutterRelease[], id: string) =>
    releases.find((release) => release.id === id)?.name ?? '';
  return (
    <div>
      <ReleasePicker
        {...props}
        {...texts}
        label="Manage Shutter release"
        link={`${AGENCIES.shutterstock.website}/releases`}
        hint="Upload the release to Shutterstock first — this list shows what Shutterstock holds for you."
        value={value.map(({ id }) => id)}
        options={list.releases.map(({ id, name, addedDate }) => ({
          value: id,
          label: name,
          secondary: addedDate,
        }))}
        entryLabel={(id) => nameIn(value, id)}
        onChange={(ids) =>
          onChange(ids.map((id) => ({ id, name: nameIn([...list.releases, ...value], id) })))
        }
        isLoading={list.isLoading}
        errorKind={list.errorKind}
        onRefresh={list.refresh}
      />
      <ReleaseListStatusLine status={texts.statusMessage} />
    </div>
  );
}

/**
 * Keeps its one line whatever comes: a list may come late, and must not move what the user aims at. Only a press
 * shows the whole of a longer text.
 */
function ReleaseListStatusLine({ status }: { status: ReleaseListTexts['statusMessage'] }): ReactElement {
  return (
    <div
      role="status"
      className={cn(
        'mt-0.5 min-h-4 ps-6 text-xs',
        status?.tone === 'error' ? 'text-destructive' : 'text-muted-foreground',
      )}
    >
      {status && (
        <details key={status.text} className="group">
          <summary title={status.text} className="block truncate group-open:whitespace-normal">
            {status.text}
          </summary>
        </details>
      )}
    </div>
  );
}

const NO_RELEASE_DOCUMENTS_TEXT = 'No release documents yet — import one in Model releases.';
const NO_OFFERABLE_RELEASES_TEXT = 'No releases to offer — turn one on or import one in Model releases.';

export function GettyReleasePicker(props: PickerProps<string>): ReactElement {
  const { documents, isLoading, isError, isPending, isEmpty, refresh } = useReleaseDocuments();
  const options = documents.map(gettyDocumentOption);
  const areAllHidden = options.length > 0 && options.every(({ hidden }) => hidden);
  return (
    <ReleasePicker
      {...props}
      label="Manage release"
      onActivateLabel={useReleaseManagerLink().show}
      hint="Getty keeps no release library — these are made in this app's Model releases."
      options={options}
      optionsKnown={!isPending}
      valueKey={normalizePath}
      isLoading={isLoading}
      errorKind={isError ? 'read' : undefined}
      errorMessage={isError ? 'Could not read the release library.' : undefined}
      refreshTitle={isError ? 'Could not read the release library' : 'Refresh the release list'}
      emptyMessage={
        isEmpty ? NO_RELEASE_DOCUMENTS_TEXT : areAllHidden ? NO_OFFERABLE_RELEASES_TEXT : undefined
      }
      onRefresh={refresh}
    />
  );
}

function gettyDocumentOption(entry: GettyReleaseEntry): ReleaseOption {
  const { relativePath, fileName, folderName, models, selectable, reason } = entry;
  return {
    value: relativePath,
    label: models.map(({ fullLegalName }) => fullLegalName).join(', ') || fileName,
    secondary: folderName ? `${folderName}/${fileName}` : fileName,
    disabled: !selectable,
    note: selectable ? undefined : reason,
    tooltip: selectable ? relativePath : reason,
    hidden: !entry.enabled || entry.unresolvedReason === 'no-model-record',
  };
}
