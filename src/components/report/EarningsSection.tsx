import { type ReactElement, useState } from 'react';
import type { EarningsPayload } from '../../../common/reports/earnings';
import type { ReportAgency } from '../../../common/reports/report';
import { type EnabledSet, filterReportByAgency, type ReportAgencyFilter } from '../../lib/reports/counts';
import {
  allTimeByAgency,
  type EarningsCard,
  earningsCards,
  earningsOfEnabled,
  earningsYears,
  last12MonthsEarnings,
  latestClosedEarningsRow,
  PENDING,
  sumAmounts,
  thisYearByAgency,
  yearEarnings,
} from '../../lib/reports/earnings-figures';
import {
  formatFetchedTime,
  formatMoney,
  formatMoneyCompact,
  REPORT_AGENCIES,
} from '../../lib/reports/formats';
import { Button } from '../ui/button';
import { Select } from '../ui/select';
import { ChartCard, ReportCard, SectionHeading, Tile } from './cards';
import { EarningsChart } from './charts';

interface EarningsSectionProps {
  stored: EarningsPayload;
  filter: ReportAgencyFilter;
  enabled: EnabledSet;
  isBackfilling: boolean;
  onBackfill(): void;
}

const LAST_12 = 'last12';

export function EarningsSection({
  stored,
  filter,
  enabled,
  isBackfilling,
  onBackfill,
}: EarningsSectionProps): ReactElement {
  const earnings = earningsOfEnabled(stored, enabled);
  const snapshots = Object.values(earnings.live);
  const fetchedAt = filterReportByAgency(snapshots, filter)
    .map((snapshot) => snapshot.fetchedAt)
    .sort()
    .at(-1);

  return (
    <div className="flex flex-col gap-2">
      <SectionHeading title={titled(filter, 'Earnings')}>
        {fetchedAt && (
          <span className="text-xs text-muted-foreground">Updated: {formatFetchedTime(fetchedAt)}</span>
        )}
      </SectionHeading>
      {earnings.history.length + snapshots.length === 0 ? (
        <div className="flex flex-col items-center gap-2 rounded-lg border bg-card p-4 text-muted-foreground">
          No earnings data yet.
          <Button busy={isBackfilling} onClick={onBackfill}>
            {isBackfilling ? 'Backfilling...' : 'Backfill History'}
          </Button>
        </div>
      ) : (
        <>
          {filter === 'all' ? (
            earningsCards(earnings, enabled).map((card) => (
              <EarningsBreakdownCard key={card.label} {...card} />
            ))
          ) : (
            <AgencyEarnings earnings={earnings} agency={filter} />
          )}
          <EarningsHistory key={filter} earnings={earnings} filter={filter} />
        </>
      )}
    </div>
  );
}

function EarningsBreakdownCard({ label, total, cells }: EarningsCard): ReactElement {
  const shares = cells.map(({ agency, amount }) => ({ value: amount, color: REPORT_AGENCIES[agency].color }));
  return (
    <ReportCard label={label} headline={formatMoneyCompact(total)} tone="text-success" shares={shares}>
      {cells.map(({ agency, amount, label: month }) => {
        const { name, color } = REPORT_AGENCIES[agency];
        return (
          <Tile
            key={agency}
            stripe={color}
            value={month === PENDING ? '—' : formatMoneyCompact(amount)}
            tone={amount > 0 ? 'text-success' : 'text-muted-foreground'}
            caption={month && month !== PENDING ? `${name} (${month})` : name}
          />
        );
      })}
    </ReportCard>
  );
}

function AgencyEarnings({
  earnings,
  agency,
}: {
  earnings: EarningsPayload;
  agency: ReportAgency;
}): ReactElement {
  const snapshot = earnings.live[agency];
  const closed = latestClosedEarningsRow(earnings.history, agency);
  const overview = (label: string, caption: string, amount: number) => (
    <ReportCard label={label} headline={formatMoney(amount)} tone="text-warning">
      <Tile value={formatMoney(amount)} caption={caption} tone="text-warning" />
      <Tile value={formatMoneyCompact(thisYearByAgency(earnings, agency).amount)} caption="This Year" />
      <Tile value={formatMoneyCompact(allTimeByAgency(earnings, agency).amount)} caption="Lifetime" />
    </ReportCard>
  );

  if (agency === 'getty') {
    return (
      <>
        {overview('Getty Last Month', 'Last Statement', closed?.amount ?? 0)}
        <p className="text-xs text-muted-foreground">
          Getty provides monthly statements only. ~2 month delay.
        </p>
      </>
    );
  }
  return (
    <>
      {snapshot && overview(titled(agency, 'Current'), 'Unpaid', snapshot.availableEarnings ?? 0)}
      {closed && (
        <ReportCard label="Latest Month" headline={formatMoney(closed.amount)} tone="text-success">
          <Tile value={closed.paymentDate?.split(',')[0] || closed.period} caption="Date" />
          <Tile value={formatMoney(closed.amount)} caption="Amount" />
        </ReportCard>
      )}
    </>
  );
}

function EarningsHistory({
  earnings,
  filter,
}: {
  earnings: EarningsPayload;
  filter: ReportAgencyFilter;
}): ReactElement {
  const [chosen, choose] = useState(LAST_12);
  const years = earningsYears(earnings.history);
  const range = years.includes(chosen) ? chosen : LAST_12;
  const months =
    range === LAST_12 ? last12MonthsEarnings(earnings, filter) : yearEarnings(earnings, filter, range);
  const options = [
    { value: LAST_12, label: 'Last 12 months' },
    ...years.map((year) => ({ value: year, label: year })),
  ];
  return (
    <ChartCard
      title={
        <>
          {titled(filter, 'Earning History')}{' '}
          <span className="font-semibold text-success">{formatMoney(sumAmounts(months))}</span>
        </>
      }
      control={
        <Select
          size="sm"
          className="w-auto"
          label="Range of the earning history"
          value={range}
          onValueChange={choose}
          options={options}
        />
      }
    >
      <EarningsChart months={months} />
    </ChartCard>
  );
}

function titled(filter: ReportAgencyFilter, title: string): string {
  return filter === 'all' ? title : `${REPORT_AGENCIES[filter].name} ${title}`;
}
