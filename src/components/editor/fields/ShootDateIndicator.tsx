import { useQuery } from '@tanstack/react-query';
import { TriangleAlert } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { ShootDateReport } from '../../../../common/library/shoot-date';
import { fetchShootDate } from '../../../lib/files/stored-metadata';
import { cn } from '../../ui/cn';

/** The day that the agencies will be told, and where it comes from. Nothing while that is not known. */
export function ShootDateIndicator({ filePath }: { filePath: string }): ReactElement | null {
  const { t } = useTranslation('workspace');
  const { data: report } = useQuery({
    queryKey: ['shoot-date', filePath],
    queryFn: ({ signal }) => fetchShootDate(filePath, signal),
    staleTime: 30_000,
    retry: false,
  });
  if (!report) return null;

  const key = shootDateTextKey(report);
  const values = { date: report.date, fileDate: report.fileDate ?? '' };
  const explanation = t(`${key}Long`, values);
  // Nobody chose such a date, and an import makes a wrong one of it.
  const isDoubtful = report.origin === null || report.origin === 'mtime';
  return (
    <span
      role="note"
      title={explanation}
      aria-label={explanation}
      className={cn(
        'flex min-w-0 items-center gap-1 text-xs',
        isDoubtful ? 'text-warning' : 'text-muted-foreground',
      )}
    >
      {isDoubtful && <TriangleAlert size={12} className="flex-none" aria-hidden />}
      <span>{t(key, values)}</span>
    </span>
  );
}

/** The key of the short text; with "Long" after it, that of the explanation. */
function shootDateTextKey({ origin, fileSource, fileDate }: ShootDateReport): string {
  switch (origin) {
    case 'custom':
      return fileDate ? 'metadata.shootDateCustomConflict' : 'metadata.shootDateCustom';
    case 'file':
      return fileSource === 'mediaCreated' ? 'metadata.shootDateFileVideo' : 'metadata.shootDateFile';
    case 'mtime':
      return 'metadata.shootDateMtime';
    default:
      return 'metadata.shootDateUnknown';
  }
}
