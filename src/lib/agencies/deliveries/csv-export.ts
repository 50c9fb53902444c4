import { useQueryClient } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import { AGENCIES } from '../../../../common/agencies/agencies';
import {
  type AgencyCsvExportResult,
  CSV_AGENCIES,
  type CsvAgency,
} from '../../../../common/agencies/csv-export';
import { folderContentsKey } from '../../client/queries';
import { fileNameOf } from '../../files/paths';
import { useListSetting } from '../../settings/list-setting';
import { notify } from '../../shell/toast';
import type { Translate } from '../../text/i18n';
import { httpStatus, type Outcome, requestJson } from './answers';

export const CSV_AGENCY_LABELS: Record<CsvAgency, string> = {
  adobe: AGENCIES.adobe.name,
  shutter: AGENCIES.shutterstock.name,
  getty: AGENCIES.getty.csvName,
  pond5: AGENCIES.pond5.name,
  dreamstime: AGENCIES.dreamstime.name,
  storyblocks: 'Storyblocks',
  deposit: AGENCIES.depositphotos.name,
  '123rf': '123RF',
  vecteezy: 'Vecteezy',
  yayimages: 'YayImages',
};

export interface AgencyCsvExport {
  agencies: CsvAgency[];
  toggleAgency: (agency: CsvAgency) => void;
  /** Writes the files into the folder, and tells what came of it. */
  exportCsv: (paths: string[]) => Promise<void>;
}

export function useAgencyCsvExport(folder: string | null): AgencyCsvExport {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const [agencies, toggleAgency] = useListSetting('csvExportAgencies', CSV_AGENCIES);

  const exportCsv = async (files: string[]) => {
    if (folder === null) return;
    if (files.length === 0) return notify.warning(t('operate:exportCsv.selectFirst'));
    const outcome = await requestJson<AgencyCsvExportResult>(
      '/api/metadata/export-agency-csvs',
      { method: 'POST', body: { folder, files, agencies } },
      ({ written }) => Array.isArray(written),
      httpStatus,
    );
    for (const [level, text] of agencyCsvExportMessages(t, outcome)) notify[level](text);
    if (outcome.ok && outcome.body.written.length > 0) {
      await queryClient.invalidateQueries({ queryKey: folderContentsKey(folder) });
    }
  };
  return { agencies, toggleAgency, exportCsv };
}

type Message = [level: 'success' | 'warning' | 'error', text: string];

export function agencyCsvExportMessages(t: Translate, outcome: Outcome<AgencyCsvExportResult>): Message[] {
  if (!outcome.ok) return [['error', t('operate:exportCsv.failed', { message: outcome.error.message })]];
  const { written, skipped: outside, warnings = [] } = outcome.body;
  const skipped = outside.length > 0 ? t('operate:exportCsv.skipped', { skipped: outside.length }) : '';
  const names = written.map(fileNameOf).join(', ');
  return [
    written.length > 0
      ? ['success', t('operate:exportCsv.done', { count: written.length, names, skipped })]
      : ['warning', t('operate:exportCsv.nothing', { skipped })],
    ...warnings.map((text): Message => ['warning', text]),
  ];
}
