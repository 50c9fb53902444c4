import { ExternalLink } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, type UntrackedAgency } from '../../../../common/agencies/agencies';
import { AGENCY_COLORS } from '../../../lib/agencies/agency-colors';
import { UNTRACKED_AGENCY_PAGES } from '../../../lib/agencies/upload-targets';
import { usePersistedChoice } from '../../../lib/shell/page-storage';
import {
  type UploadApplyRun,
  type UploadApplyRunConfig,
  useUploadApplyRun,
} from '../../../processing/runs/untracked/upload-apply';
import { type CardAction, UploadActionButton } from '../cards/UploadActionButton';
import { type CardInputs, UploadCard } from '../cards/UploadCard';
import { UploadStatusLine } from '../cards/UploadStatusLine';
import { UntrackedUploadConfirmDialog } from './UntrackedUploadConfirmDialog';

/** The card of an agency that has the two usual actions and no other. */
export function UploadApplyCard({
  config,
  inputs,
}: {
  config: UploadApplyRunConfig;
  inputs: CardInputs;
}): ReactElement {
  const { t } = useTranslation('operate');
  const { agency } = config;
  const run = useUploadApplyRun(inputs, config);
  const worded = (id: string) => ({
    id,
    label: t(`${agency}.${id}`),
    hint: t(`${agency}.hint.${id}`),
    needsSelection: true,
  });
  const actions: AgencyActions = [
    { ...worded('uploadAndApply'), count: run.countLabel, enabled: run.canUpload, run: run.uploadAndApply },
    { ...worded('applyCsv'), enabled: run.canRun, run: run.applyCsv },
  ];
  return <UntrackedAgencyCard agency={agency} run={run} actions={actions} inputs={inputs} />;
}

export interface AgencyAction extends CardAction {
  needsSelection: boolean;
}

/** The upload comes first; it is the action until the user chooses another. */
export type AgencyActions = readonly [upload: AgencyAction, ...others: AgencyAction[]];

interface UntrackedAgencyCardProps {
  agency: UntrackedAgency;
  run: UploadApplyRun;
  actions: AgencyActions;
  inputs: CardInputs;
}

export function UntrackedAgencyCard({
  agency,
  run,
  actions,
  inputs,
}: UntrackedAgencyCardProps): ReactElement {
  const { t } = useTranslation('operate');
  const { name } = AGENCIES[agency];
  const [upload] = actions;
  const [actionId, setActionId] = usePersistedChoice(
    `${agency}.lastAction`,
    actions.map(({ id }) => id),
    upload.id,
  );
  const action = actions.find(({ id }) => id === actionId) ?? upload;

  const { onSelectNotUploaded } = inputs;
  const spansFolders = action.needsSelection && run.spansFolders;
  const nothingSelected = action.needsSelection && !run.canRun && !spansFolders;
  const primaryDisabled = action === upload && !run.canUpload;
  const notUploaded = {
    count: run.targets.length,
    selectedCount: run.selectedCount,
    onSelect: onSelectNotUploaded && (() => onSelectNotUploaded(agency)),
    primaryDisabled,
    nothingToUpload: primaryDisabled && nothingSelected && onSelectNotUploaded !== undefined,
    spansFolders,
  };

  return (
    <>
      <UploadCard
        name={name}
        colors={AGENCY_COLORS[agency]}
        running={run.running}
        summary={run.summary}
        title={<AgencySiteTitle agency={agency} />}
        button={
          <UploadActionButton
            action={action}
            choices={actions}
            onActionChange={setActionId}
            chooseActionLabel={t(`${agency}.chooseAction`)}
            running={run.running}
            stopping={run.stopping}
            stop={run.stop}
            stopLabel={t(run.stopping ? 'ftpDestinations.card.stopping' : `${agency}.stop`)}
            stopHint={t(`${agency}.hint.stop`)}
          />
        }
        status={
          <UploadStatusLine
            running={run.running}
            progress={run.progress}
            nothingSelected={nothingSelected}
            notUploaded={notUploaded}
          />
        }
      />
      {run.confirm && (
        <UntrackedUploadConfirmDialog
          agency={agency}
          files={run.confirm.files}
          onConfirm={run.confirmUpload}
          onCancel={run.closeConfirm}
        />
      )}
    </>
  );
}

function AgencySiteTitle({ agency }: { agency: UntrackedAgency }): ReactElement {
  const { t } = useTranslation('operate');
  const { name } = AGENCIES[agency];
  return (
    <a
      href={UNTRACKED_AGENCY_PAGES[agency]}
      target="_blank"
      rel="noopener noreferrer"
      title={t('untracked.openSite', { agency: name })}
      className="flex min-w-0 items-center gap-1 text-inherit uppercase hover:underline"
    >
      <span className="truncate">{name}</span>
      <ExternalLink className="size-3 flex-none" aria-hidden />
    </a>
  );
}
