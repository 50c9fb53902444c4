import { FileText, Users } from 'lucide-react';
import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { comparable } from '../../../common/library/search';
import type { ReleaseModelSummary } from '../../../common/releases/models';
import { modelPhotoUrl } from '../../lib/releases/library';
import { counted, modelStatus, nameInitials } from '../../lib/releases/model-rules';
import { useSettings } from '../../lib/settings/settings';
import { useDeveloperMode } from '../shell/developer-mode';
import { Button } from '../ui/button';
import { cn } from '../ui/cn';
import { EmptyState, ScrollArea } from '../ui/display';
import { SearchInput } from '../ui/field';
import { creatorIn } from './state/creator';
import { useManaged, useReleaseManager } from './state/manager';

const HEADING = 'text-xs font-medium text-muted-foreground';

/** The people whom the user photographs. */
export function ReleaseModelList(): ReactElement {
  const { t } = useTranslation('workspace');
  const manager = useReleaseManager();
  const models = useManaged('models');
  const selectedId = useManaged('selectedId');
  const isDeveloper = useDeveloperMode().enabled;
  const [query, setQuery] = useState('');
  useEffect(() => void manager.load(), [manager]);

  const hasModels = models !== null && models.length > 0;
  const wanted = comparable(query.trim());
  const found = models?.filter(({ fullLegalName }) => comparable(fullLegalName).includes(wanted)) ?? [];
  const addModel = () => {
    setQuery('');
    void manager.addModel();
  };

  return (
    <div className="flex h-full flex-col">
      <div className="flex flex-none flex-col gap-2 p-2">
        <div className="flex items-center justify-between gap-2">
          <h3 className="truncate font-medium">{t('release.models')}</h3>
          <Button size="sm" onClick={addModel}>
            {t('release.addModel')}
          </Button>
        </div>
        {isDeveloper && <CreatorBlock />}
        {hasModels && <SearchInput label={t('release.search')} value={query} onValueChange={setQuery} />}
      </div>
      <ScrollArea className="flex-1 px-1 pb-1">
        <Group title={t('release.groupReady')} models={found.filter(({ missingField }) => !missingField)} />
        <Group
          title={t('release.groupIncomplete')}
          models={found.filter(({ missingField }) => missingField)}
        />
        {models?.length === 0 && (
          <EmptyState
            className="p-3"
            icon={<Users />}
            title={t('release.emptyTitle')}
            description={t('release.emptyHint')}
          >
            <Button variant="primary" onClick={addModel}>
              {t('release.addFirstModel')}
            </Button>
          </EmptyState>
        )}
      </ScrollArea>
      {isDeveloper && hasModels && (
        <div className="flex flex-none flex-col border-t p-2">
          <Button
            variant="primary"
            disabled={selectedId === null}
            onClick={() => manager.store.set({ generateOpen: true })}
          >
            {t('release.generate')}
          </Button>
        </div>
      )}
    </div>
  );
}

function CreatorBlock(): ReactElement {
  const { t } = useTranslation('workspace');
  const manager = useReleaseManager();
  const releaseTotal = useManaged('releaseTotal');
  const { name, versionMarker } = creatorIn(useSettings().settings);
  const edit = () => manager.store.set({ creatorOpen: true });
  return (
    <div className="flex flex-col gap-1.5 border-y py-2">
      <h4 className={HEADING}>{t('release.creatorIdentity')}</h4>
      {name.trim() ? (
        <button
          type="button"
          className="flex items-center gap-2 rounded-md border p-1.5 text-start hover:bg-hover"
          onClick={edit}
        >
          <Initials name={name} className="size-9" />
          <NameAndStatus name={name} status={counted(releaseTotal, 'release')} isReady />
        </button>
      ) : (
        <Button onClick={edit}>{t('release.creatorIdentitySet')}</Button>
      )}
      <Button size="sm" variant="ghost" className="justify-start px-1" onClick={manager.previewBlank}>
        <FileText />
        <span className="truncate py-1">
          {versionMarker.trim() ? `Release Document (${versionMarker.trim()})` : 'Release Document'}
        </span>
      </Button>
    </div>
  );
}

function Group({ title, models }: { title: string; models: ReleaseModelSummary[] }): ReactElement | null {
  const { setSelectedId } = useReleaseManager();
  const selectedId = useManaged('selectedId');
  const photoVersion = useManaged('photoVersion');
  if (models.length === 0) return null;
  return (
    <section className="mb-2">
      <h4 className={cn(HEADING, 'px-1.5 py-1')}>{`${title} · ${models.length}`}</h4>
      {models.map((model) => (
        <button
          key={model.id}
          type="button"
          aria-current={model.id === selectedId}
          className={cn(
            'flex w-full items-center gap-2 rounded-md p-1.5 text-start',
            model.id === selectedId ? 'bg-selected' : 'hover:bg-hover',
          )}
          onClick={() => setSelectedId(model.id)}
        >
          {model.profileImage ? (
            <img
              alt=""
              loading="lazy"
              src={modelPhotoUrl(model.id, model.profileImage, photoVersion)}
              className="size-14 flex-none rounded-md bg-secondary object-cover"
            />
          ) : (
            <Initials name={model.fullLegalName} className="size-14 text-lg" />
          )}
          <NameAndStatus
            name={model.fullLegalName}
            status={modelStatus(model)}
            isReady={!model.missingField}
          />
        </button>
      ))}
    </section>
  );
}

function Initials({ name, className }: { name: string; className: string }): ReactElement {
  return (
    <span
      aria-hidden
      className={cn('grid flex-none place-items-center rounded-md bg-secondary font-medium', className)}
    >
      {nameInitials(name)}
    </span>
  );
}

function NameAndStatus(props: { name: string; status: string; isReady: boolean }): ReactElement {
  return (
    <span className="min-w-0">
      <span className="block truncate font-medium" title={props.name}>
        {props.name}
      </span>
      <span className="flex items-baseline gap-1.5 text-xs text-muted-foreground">
        <span
          className={cn('size-1.5 flex-none rounded-full', props.isReady ? 'bg-success' : 'bg-warning')}
        />
        {props.status}
      </span>
    </span>
  );
}
