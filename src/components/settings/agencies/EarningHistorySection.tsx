import { useQuery, useQueryClient } from '@tanstack/react-query';
import { RefreshCw } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { TRACKED_AGENCIES } from '../../../../common/agencies/agencies';
import type { AgencyTaskResults, EarningsHistoryRow } from '../../../../common/reports/earnings';
import type { ReportAgency } from '../../../../common/reports/report';
import { unlockPortals } from '../../../lib/agencies/credentials';
import { describeServerError } from '../../../lib/client/api';
import { filterReportByAgency, type ReportAgencyFilter } from '../../../lib/reports/counts';
import { sumAmounts } from '../../../lib/reports/earnings-figures';
import {
  EARNING_HISTORY_AGENCIES,
  earningsQuery,
  requestBackfill,
  taskErrorText,
} from '../../../lib/reports/earnings-requests';
import { formatDollars, REPORT_AGENCIES } from '../../../lib/reports/formats';
import { useSubmittingAgencies } from '../../../lib/reports/use-report';
import { useAgencyEnabled } from '../../../lib/settings/settings';
import type { Translate } from '../../../lib/text/i18n';
import { SettingsCard, SettingsRow } from '../../common/setting-controls';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';

interface ResultLine {
  text: string;
  hasFailure: boolean;
}

/** What is stored of each agency's monthly earnings, and reading it anew from the portals. */
export function EarningHistorySection(): ReactElement {
  const { t } = useTranslation('submission');
  const history = useQuery(earningsQuery).data?.history ?? [];
  const { isEnabled, enabledList } = useAgencyEnabled();
  const submitting = useSubmittingAgencies();
  const { running, lines, backfillEarnings } = useBackfills(t);

  return (
    <div className="flex flex-col gap-3">
      <SettingsCard>
        <div className="flex items-baseline justify-between gap-4 px-3 py-2">
          <h4 className="font-semibold">History Summary</h4>
          <span className="text-sm text-muted-foreground">{`${history.length} rows · ${totalOf(history)}`}</span>
        </div>
        {EARNING_HISTORY_AGENCIES.map(({ key, label }) => {
          const isOn = isEnabled(key);
          const mustWait = submitting.includes(key);
          const purpose = isOn ? `Re-fetch ${label} history` : `${label} is disabled in Credentials`;
          return (
            <div key={key} className={cn(!isOn && 'text-muted-foreground')}>
              <SettingsRow
                title={isOn ? label : `${label} (disabled)`}
                description={summaryOf(filterReportByAgency(history, key))}
              >
                <Button
                  busy={running === key}
                  disabled={Boolean(running) || !isOn || mustWait}
                  title={mustWait ? t('actionButtonMutedTooltip') : purpose}
                  onClick={() => void backfillEarnings(key)}
                >
                  {running !== key && <RefreshCw aria-hidden />}
                  {mustWait ? t('actionButtonMutedLabel') : 'Backfill'}
                </Button>
              </SettingsRow>
            </div>
          );
        })}
        {Object.entries(lines).map(
          ([key, line]) =>
            line && (
              <p
                key={key}
                role="status"
                className={cn('px-3 py-2 text-sm select-text', line.hasFailure && 'text-destructive')}
              >
                {line.text}
              </p>
            ),
        )}
      </SettingsCard>
      <SettingsCard>
        <SettingsRow title="Backfill All Agencies" description={describeBackfillAll(enabledList)}>
          <Button
            busy={running === 'all'}
            disabled={Boolean(running) || enabledList.length === 0}
            onClick={() => void backfillEarnings()}
          >
            {running === 'all' ? 'Backfilling...' : 'Backfill All'}
          </Button>
        </SettingsRow>
      </SettingsCard>
      <p className="text-xs text-muted-foreground">
        Backfill uses stored browser sessions to authenticate with agency portals. Ensure credentials are
        configured in the Credentials section.
      </p>
    </div>
  );
}

function useBackfills(t: Translate) {
  const queryClient = useQueryClient();
  const [running, setRunning] = useState<ReportAgencyFilter>();
  const [lines, setLines] = useState<Record<string, ResultLine | undefined>>({});

  async function backfillEarnings(agency?: ReportAgency): Promise<void> {
    const key = agency ?? 'all';
    const show = (line?: ResultLine) => setLines((shown) => ({ ...shown, [key]: line }));
    setRunning(key);
    show(undefined);
    await unlockPortals(TRACKED_AGENCIES);
    try {
      show(resultLine(await requestBackfill(agency), t));
    } catch (error) {
      show({ text: `Error: ${describeServerError(error, t)}`, hasFailure: true });
    }
    await queryClient.invalidateQueries({ queryKey: earningsQuery.queryKey });
    setRunning(undefined);
  }

  return { running, lines, backfillEarnings };
}

function resultLine(results: AgencyTaskResults, t: Translate): ResultLine {
  const parts = Object.entries(results).map(([agency, { success, count, error }]) =>
    success ? `${agency}: ${count} rows` : `${agency}: failed — ${taskErrorText(error, t)}`,
  );
  return { text: parts.join(', '), hasFailure: Object.values(results).some(({ success }) => !success) };
}

const totalOf = (rows: readonly EarningsHistoryRow[]) => formatDollars(sumAmounts(rows), 3);

function summaryOf(rows: readonly EarningsHistoryRow[]): string {
  if (rows.length === 0) return 'No data';
  const periods = rows.map(({ period }) => period).sort();
  return `${rows.length} months · ${totalOf(rows)} · ${periods[0]} → ${periods.at(-1)}`;
}

function describeBackfillAll(enabled: readonly ReportAgency[]): string {
  if (enabled.length === 0) return 'No agencies enabled. Enable at least one in Credentials.';
  const names =
    enabled.length === EARNING_HISTORY_AGENCIES.length
      ? 'Adobe, Shutterstock, and Getty'
      : enabled.map((agency) => REPORT_AGENCIES[agency].name).join(' + ');
  return `Re-fetch payout history from ${names} portals.`;
}
