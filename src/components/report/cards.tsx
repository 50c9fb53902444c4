import type { ReactElement, ReactNode } from 'react';
import { cn } from '../ui/cn';

interface ReportCardProps {
  label: string;
  /** At the right of the label. */
  headline: string;
  /** The class name of the headline's colour. */
  tone?: string;
  /** Drawn as one thin bar under the tiles. */
  shares?: readonly { value: number; color: string }[];
  children: ReactNode;
}

export function ReportCard({ label, headline, tone, shares = [], children }: ReportCardProps): ReactElement {
  const drawn = shares.filter(({ value }) => value > 0);
  const sum = drawn.reduce((total, { value }) => total + value, 0);
  return (
    <section className="flex flex-col gap-2 rounded-lg border bg-card px-3 py-2.5">
      <div className="flex items-baseline justify-between gap-2">
        <h4 className="font-medium">{label}</h4>
        <span className={cn('text-lg font-semibold', tone)}>{headline}</span>
      </div>
      <div className="grid auto-cols-fr grid-flow-col gap-2">{children}</div>
      {sum > 0 && (
        <div className="flex h-1 overflow-hidden rounded-full" aria-hidden>
          {drawn.map(({ value, color }) => (
            <div key={color} style={{ width: `${(value / sum) * 100}%`, background: color }} />
          ))}
        </div>
      )}
    </section>
  );
}

interface TileProps {
  value: string;
  caption: string;
  tone?: string;
  /** The colour of an agency. */
  stripe?: string;
}

export function Tile({ value, caption, tone, stripe }: TileProps): ReactElement {
  return (
    <div className={cn('min-w-0', stripe && 'border-s-2 ps-2')} style={{ borderColor: stripe }}>
      <div className={cn('font-semibold wrap-anywhere', tone)}>{value}</div>
      <div className="text-xs text-muted-foreground">{caption}</div>
    </div>
  );
}

export function ChartCard({
  title,
  control,
  children,
}: {
  title: ReactNode;
  control?: ReactNode;
  children: ReactNode;
}): ReactElement {
  return (
    <section className="flex flex-col gap-2 rounded-lg border bg-card px-3 py-2.5">
      <div className="flex flex-wrap items-center justify-between gap-x-2 gap-y-1">
        <h4 className="font-medium">{title}</h4>
        {control}
      </div>
      {children}
    </section>
  );
}

export function SectionHeading({ title, children }: { title: string; children?: ReactNode }): ReactElement {
  return (
    <div className="flex min-h-6 flex-wrap items-center justify-between gap-x-2 gap-y-1">
      <h3 className="font-semibold">{title}</h3>
      {children}
    </div>
  );
}
