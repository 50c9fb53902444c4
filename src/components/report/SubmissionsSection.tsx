import { type ReactElement, type ReactNode, useState } from 'react';
import { agencyKey, TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { ReportDailyRow } from '../../../common/reports/report';
import {
  type AgencyComparison,
  agencyComparisons,
  type EnabledSet,
  type ReportAgencyFilter,
  type ReportMediaFilter,
  type ReportPeriodId,
  type ReportPeriodSummary,
  reportSeries,
  summarizeReportPeriods,
} from '../../lib/reports/counts';
import { formatCount, formatRate, REPORT_AGENCIES } from '../../lib/reports/formats';
import { CheckApprovalButton } from '../operate/approvals/CheckApprovalButton';
import { Segmented } from '../ui/choices';
import { cn } from '../ui/cn';
import { ChartCard, ReportCard, SectionHeading, Tile } from './cards';
import { ApprovalRateChart, RATE_COLOR, VOLUME_COLORS, VolumeChart } from './charts';

const MEDIA_TYPE_OPTIONS = [
  { value: 'all', label: 'Total' },
  { value: 'photo', label: 'Image' },
  { value: 'video', label: 'Video' },
] as const;

const REPORT_PERIODS = (['7d', '30d', '1y'] as const).map((value) => ({ value, label: value }));

interface SubmissionsSectionProps {
  daily: readonly ReportDailyRow[];
  filter: ReportAgencyFilter;
  enabled: EnabledSet;
  /** Shown for all agencies together; a single one has its approval check there. */
  refreshButton: ReactNode;
}

export function SubmissionsSection({
  daily,
  filter,
  enabled,
  refreshButton,
}: SubmissionsSectionProps): ReactElement {
  const [media, setMedia] = useState<ReportMediaFilter>('all');
  const [period, setPeriod] = useState<ReportPeriodId>('7d');
  const buckets = reportSeries(daily, filter, period, enabled);
  const agency = filter === 'all' ? undefined : REPORT_AGENCIES[filter];
  const agencyId = TRACKED_AGENCIES.find((id) => agencyKey(id) === filter);
  const prefix = agency ? `${agency.name} — ` : '';
  const rateColor = agency?.color ?? RATE_COLOR;

  return (
    <div className="flex flex-col gap-2">
      <SectionHeading title="Submissions & Approvals">
        {agencyId ? <CheckApprovalButton key={agencyId} agency={agencyId} /> : refreshButton}
      </SectionHeading>
      <div className="flex flex-wrap items-center justify-between gap-x-2 gap-y-1">
        <span className="text-xs text-muted-foreground">
          Only counts files in the library with an agency ID
        </span>
        <Segmented
          size="sm"
          label="Media type filter"
          value={media}
          onValueChange={setMedia}
          options={MEDIA_TYPE_OPTIONS}
        />
      </div>
      {summarizeReportPeriods(daily, filter, enabled, media).map((summary) => (
        <ReportPeriodCard key={summary.label} {...summary} />
      ))}
      <ChartCard
        title={`${prefix}Submit Volume`}
        control={
          <Segmented
            size="sm"
            label="Chart period"
            value={period}
            onValueChange={setPeriod}
            options={REPORT_PERIODS}
          />
        }
      >
        <VolumeChart buckets={buckets} />
      </ChartCard>
      <ChartCard title={`${prefix}Approval Rate Trend`}>
        <ApprovalRateChart buckets={buckets} color={rateColor} />
      </ChartCard>
      {!agency && (
        <ChartCard title={`Agency Comparison — ${period}`}>
          <div className="grid auto-cols-fr grid-flow-col gap-2">
            {agencyComparisons(daily, period, enabled).map((comparison) => (
              <AgencyComparisonCard key={comparison.agency} {...comparison} />
            ))}
          </div>
        </ChartCard>
      )}
      <Legend rateColor={rateColor} />
    </div>
  );
}

function ReportPeriodCard({ label, data }: ReportPeriodSummary): ReactElement {
  const { submitted, approved, rejected, approvalRate } = data;
  const shares = [
    { value: submitted, color: VOLUME_COLORS.submitted },
    { value: approved, color: VOLUME_COLORS.approved },
    { value: rejected, color: VOLUME_COLORS.rejected },
  ];
  return (
    <ReportCard
      label={label}
      headline={formatRate(approvalRate)}
      tone={rateTone(approvalRate)}
      shares={shares}
    >
      <Tile value={formatCount(submitted)} caption="Submitted" tone="text-info" />
      <Tile value={formatCount(approved)} caption="Approved" tone="text-success" />
      <Tile value={formatCount(rejected)} caption="Rejected" tone="text-destructive" />
    </ReportCard>
  );
}

function AgencyComparisonCard({
  agency,
  submitted,
  approved,
  rejected,
  approvalRate,
}: AgencyComparison): ReactElement {
  const { name, color } = REPORT_AGENCIES[agency];
  return (
    <div className="min-w-0 border-s-2 ps-2" style={{ borderColor: color }}>
      <div className="text-sm">{name}</div>
      <div className={cn('font-semibold', rateTone(approvalRate))}>{formatRate(approvalRate)}</div>
      <div className="text-xs text-muted-foreground">
        {submitted}&nbsp;sub&nbsp;· {approved}&nbsp;apr&nbsp;· {rejected}&nbsp;rej
      </div>
    </div>
  );
}

function Legend({ rateColor }: { rateColor: string }): ReactElement {
  const { submitted, approved, rejected } = VOLUME_COLORS;
  const colors = {
    Earnings: approved,
    Submitted: submitted,
    Approved: approved,
    Rejected: rejected,
    Rate: rateColor,
  };
  return (
    <ul className="flex flex-wrap justify-center gap-x-3 gap-y-1 text-xs text-muted-foreground">
      {Object.entries(colors).map(([name, background]) => (
        <li key={name} className="flex items-center gap-1">
          <span className="size-2 rounded-full" style={{ background }} />
          {name}
        </li>
      ))}
    </ul>
  );
}

function rateTone(rate: number): string {
  if (rate >= 80) return 'text-success';
  return rate >= 60 ? 'text-warning' : 'text-destructive';
}
