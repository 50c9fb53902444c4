/* Places across are in per cent and heights in pixels: the drawing follows the panel's width, its letters do not. */
import type { ReactElement, ReactNode } from 'react';
import type { ReportBucket } from '../../lib/reports/counts';
import type { MonthAmount } from '../../lib/reports/earnings-figures';
import { formatBarAmount, formatCount, formatMoney, formatRate } from '../../lib/reports/formats';

export const VOLUME_COLORS = { submitted: '#60a5fa', approved: '#34d399', rejected: '#f87171' };
export const RATE_COLOR = '#fbbf24';

const COUNTS = ['submitted', 'approved', 'rejected'] as const;
const RATE_GRIDLINES = [100, 75, 50];
const LABEL_BAND = 16;
const AMOUNT_BAND = 14;

const percent = (share: number) => `${share * 100}%`;

export function VolumeChart({ buckets }: { buckets: readonly ReportBucket[] }): ReactElement {
  const plot = 74;
  const scale = Math.max(1, ...buckets.flatMap((bucket) => COUNTS.map((count) => bucket[count])));
  return (
    <Slots name="Submit volume bar chart" bottom={plot} entries={buckets}>
      {(bucket) => (
        <>
          <title>{`${bucket.label}: ${COUNTS.map((count) => `${formatCount(bucket[count])} ${count}`).join(', ')}`}</title>
          {COUNTS.map((count, at) => {
            const height = barHeight(bucket[count] / scale, plot, 1);
            return (
              <rect
                key={count}
                x={percent((2 + at * 9) / 30)}
                width={percent(8 / 30)}
                y={plot - height}
                height={height}
                rx={1.5}
                fill={VOLUME_COLORS[count]}
                opacity={count === 'rejected' ? 0.8 : 1}
              />
            );
          })}
        </>
      )}
    </Slots>
  );
}

export function EarningsChart({ months }: { months: readonly MonthAmount[] }): ReactElement {
  const plot = 80;
  const bottom = AMOUNT_BAND + plot;
  const scale = Math.max(1, ...months.map(({ amount }) => amount));
  return (
    <Slots name="Earnings bar chart" bottom={bottom} entries={months}>
      {({ label, amount }) => {
        const height = barHeight(amount / scale, plot, 2);
        return (
          <>
            <title>{`${label}: ${formatMoney(amount)}`}</title>
            <rect
              x="8%"
              width="84%"
              y={bottom - height}
              height={height}
              rx={2}
              fill={VOLUME_COLORS.approved}
            />
            <text
              x="50%"
              y={bottom - height - 3}
              style={{ fontSize: `min(11px, ${31 / months.length}cqw)` }}
              className="fill-foreground font-medium"
            >
              {formatBarAmount(amount)}
            </text>
          </>
        );
      }}
    </Slots>
  );
}

export function ApprovalRateChart({
  buckets,
  color,
}: {
  buckets: readonly ReportBucket[];
  color: string;
}): ReactElement {
  const plot = 70;
  const yOf = (rate: number) => plot - (rate / 100) * plot;
  const points = buckets.map(({ label, approvalRate }, at) => ({
    label,
    approvalRate,
    x: buckets.length === 1 ? 0.5 : at / (buckets.length - 1),
    y: yOf(approvalRate),
  }));
  const line = points.map(({ x, y }) => `${x},${y}`).join(' ');
  return (
    <div className="@container ps-2.5 pe-9 pt-1.5">
      <svg
        role="img"
        aria-label="Approval rate trend chart"
        height={plot + LABEL_BAND}
        className="w-full overflow-visible"
      >
        {RATE_GRIDLINES.map((rate) => (
          <g key={rate}>
            <line x2="100%" y1={yOf(rate)} y2={yOf(rate)} className="stroke-border" />
            <text x="100%" dx={8} y={yOf(rate) + 3} fontSize={9} className="fill-muted-foreground">
              {rate}%
            </text>
          </g>
        ))}
        <svg
          aria-hidden
          viewBox={`0 0 1 ${plot}`}
          height={plot}
          preserveAspectRatio="none"
          overflow="visible"
        >
          <polygon
            points={`${points[0]?.x},${plot} ${line} ${points.at(-1)?.x},${plot}`}
            fill={`${color}14`}
          />
          <polyline
            points={line}
            fill="none"
            stroke={color}
            strokeWidth={2}
            strokeLinecap="round"
            strokeLinejoin="round"
            vectorEffect="non-scaling-stroke"
          />
        </svg>
        {points.map(({ label, approvalRate, x, y }) => (
          <g key={label}>
            <title>{`${label}: ${formatRate(approvalRate)}`}</title>
            <circle cx={percent(x)} cy={y} r={3} fill={color} />
            <AxisLabel x={percent(x)} bottom={plot} text={label} among={points.length} />
          </g>
        ))}
      </svg>
    </div>
  );
}

/** The smallest value beside the largest is still seen. */
function barHeight(share: number, plot: number, least: number): number {
  return share > 0 ? Math.max(least, share * plot) : 0;
}

interface SlotsProps<Entry> {
  name: string;
  /** Where the bars stand. */
  bottom: number;
  entries: readonly Entry[];
  /** Draws into a slot, in per cent of its width. */
  children: (entry: Entry) => ReactNode;
}

function Slots<Entry extends { label: string }>({
  name,
  bottom,
  entries,
  children,
}: SlotsProps<Entry>): ReactElement {
  return (
    <div className="@container">
      <svg
        role="img"
        aria-label={name}
        height={bottom + LABEL_BAND}
        textAnchor="middle"
        className="w-full overflow-visible"
      >
        <line x2="100%" y1={bottom + 0.5} y2={bottom + 0.5} className="stroke-border" />
        {entries.map((entry, at) => (
          <svg
            key={entry.label}
            aria-hidden
            x={percent(at / entries.length)}
            width={percent(1 / entries.length)}
            overflow="visible"
          >
            {children(entry)}
            <AxisLabel x="50%" bottom={bottom} text={entry.label} among={entries.length} />
          </svg>
        ))}
      </svg>
    </div>
  );
}

function AxisLabel({
  x,
  bottom,
  text,
  among,
}: {
  x: string;
  bottom: number;
  text: string;
  among: number;
}): ReactElement {
  return (
    <text
      x={x}
      y={bottom + LABEL_BAND - 2}
      textAnchor="middle"
      style={{ fontSize: `min(10px, ${45 / among}cqw)` }}
      className="fill-muted-foreground"
    >
      {text}
    </text>
  );
}
