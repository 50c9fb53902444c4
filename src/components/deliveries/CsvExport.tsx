import { ChevronDown, FileSpreadsheet, Settings } from 'lucide-react';
import { type ReactElement, useId, useState } from 'react';
import { Trans, useTranslation } from 'react-i18next';
import { CSV_AGENCIES, type CsvAgency } from '../../../common/agencies/csv-export';
import { sleep } from '../../../common/within';
import { AGENCY_COLORS } from '../../lib/agencies/agency-colors';
import {
  type AgencyCsvExport,
  CSV_AGENCY_LABELS,
  useAgencyCsvExport,
} from '../../lib/agencies/deliveries/csv-export';
import { flushPendingSettingWrites } from '../../lib/client/pending-writes';
import { SwitchMenuItem } from '../common/SwitchMenuItem';
import { Button, IconButton } from '../ui/button';
import { Separator } from '../ui/display';
import { DropdownMenu, MenuLabel } from '../ui/menu';
import { guarded } from '../workspace/state/questions';
import { getSelectedFiles } from '../workspace/state/selection';

const CSV_EXPORT_MIN_BUSY_MS = 2000;

/** The export at the end of the Operate tab. */
export function CsvExportBar({
  folder,
  selectedFiles,
}: {
  folder: string;
  selectedFiles: readonly unknown[];
}): ReactElement {
  const { t } = useTranslation('operate');
  const hintId = useId();
  const { busy, exportSelection, ...choice } = useSelectionExport(folder);
  const count = selectedFiles.length;
  const agencies = choice.agencies
    .map((agency) => CSV_AGENCY_LABELS[agency])
    .join(t('exportCsv.agencySeparator'));
  const obstacle = agencies === '' ? 'exportCsv.noAgency' : count === 0 && 'exportCsv.noSelection';
  return (
    <>
      <Separator />
      <div className="flex flex-col gap-1">
        <div className="flex">
          <Button
            className="min-w-0 flex-1 rounded-e-none"
            aria-describedby={hintId}
            disabled={busy || Boolean(obstacle)}
            onClick={exportSelection}
          >
            <FileSpreadsheet aria-hidden />
            {t('exportCsv.button', { count })}
          </Button>
          <DropdownMenu
            side="top"
            align="end"
            trigger={
              <IconButton
                label={t('exportCsv.chooseAgencies')}
                variant="secondary"
                className="-ms-px rounded-s-none"
              >
                <ChevronDown />
              </IconButton>
            }
          >
            <CsvExportAgencyItems {...choice} />
          </DropdownMenu>
        </div>
        <div id={hintId} className="text-center text-xs text-muted-foreground">
          {obstacle ? (
            t(obstacle)
          ) : (
            <Trans t={t} i18nKey="exportCsv.for" values={{ agencies }} components={{ b: <b /> }} />
          )}
        </div>
      </div>
    </>
  );
}

/** The same export in the bar above the files. */
export function CsvExportButtons({ folder }: { folder: string }): ReactElement {
  const { t } = useTranslation('workspace');
  const { busy, exportSelection, ...choice } = useSelectionExport(folder);
  const hasNoAgency = choice.agencies.length === 0;
  const label = t(hasNoAgency ? 'grid.exportCsvNoAgency' : 'grid.exportCsv');
  return (
    <>
      {/* A disabled button shows no tooltip of its own, and this one says how to enable it. */}
      <span className="flex" title={hasNoAgency ? label : undefined}>
        <IconButton label={label} disabled={busy || hasNoAgency} onClick={exportSelection}>
          <FileSpreadsheet />
        </IconButton>
      </span>
      <DropdownMenu
        trigger={
          <IconButton label={t('operate:exportCsv.menuHeader')}>
            <Settings />
          </IconButton>
        }
      >
        <CsvExportAgencyItems {...choice} />
      </DropdownMenu>
      <Separator vertical className="mx-1" />
    </>
  );
}

function useSelectionExport(folder: string) {
  const { exportCsv, ...choice } = useAgencyCsvExport(folder);
  const [busy, setBusy] = useState(false);
  const exportSelection = guarded(async () => {
    const paths = getSelectedFiles().map(({ path }) => path);
    if (paths.length === 0) return exportCsv(paths);
    setBusy(true);
    const pause = sleep(CSV_EXPORT_MIN_BUSY_MS);
    // The title that was typed a moment ago belongs in the file.
    await Promise.allSettled([flushPendingSettingWrites().then(() => exportCsv(paths)), pause]);
    setBusy(false);
  });
  return { ...choice, busy, exportSelection };
}

function CsvExportAgencyItems({ agencies, toggleAgency }: Omit<AgencyCsvExport, 'exportCsv'>): ReactElement {
  const { t } = useTranslation('operate');
  return (
    <>
      <MenuLabel>{t('exportCsv.menuHeader')}</MenuLabel>
      {CSV_AGENCIES.map((agency) => (
        <SwitchMenuItem
          key={agency}
          on={agencies.includes(agency)}
          label={CSV_AGENCY_LABELS[agency]}
          labelClass="uppercase"
          dot={colorsOf(agency).dot}
          onSelect={() => toggleAgency(agency)}
        />
      ))}
    </>
  );
}

function colorsOf(agency: CsvAgency) {
  if (agency === 'shutter') return AGENCY_COLORS.shutterstock;
  return AGENCY_COLORS[agency === 'deposit' ? 'depositphotos' : agency];
}
