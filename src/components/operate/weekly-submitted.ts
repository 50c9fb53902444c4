import { useQuery } from '@tanstack/react-query';
import { agencyKey, type TrackedAgency } from '../../../common/agencies/agencies';
import type { TaskType } from '../../../common/jobs/jobs';
import type { ReportDailyRow, ReportMediaType } from '../../../common/reports/report';
import { msReportQuery } from '../../lib/agencies/ms-report';
import { shutterQuotaQuery } from '../../lib/agencies/shutter-quota';
import { summarizeReportPeriods } from '../../lib/reports/counts';

interface WeeklySubmitted {
  images: number;
  videos: number;
}

/** Nothing while it is not known, which is not the same as 0. Shutterstock's week is that of its quota. */
export function useWeeklySubmitted(type: TaskType): WeeklySubmitted | undefined {
  const enabled = type === 'shutterstock';
  const isFromReport = type === 'adobe' || type === 'getty';
  const photo = useQuery({ ...shutterQuotaQuery('photo'), enabled });
  const video = useQuery({ ...shutterQuotaQuery('video'), enabled });
  const report = useQuery({ ...msReportQuery, enabled: isFromReport });
  if (isFromReport)
    return report.isSuccess && report.data.daily ? lastSevenDays(report.data.daily, type) : undefined;
  if (!enabled || !photo.isSuccess || !video.isSuccess) return undefined;
  const [images, videos] = [photo.data.used, video.data.used];
  return Number.isFinite(images) && Number.isFinite(videos) ? { images, videos } : undefined;
}

function lastSevenDays(daily: readonly ReportDailyRow[], agency: TrackedAgency): WeeklySubmitted {
  const sum = (type: ReportMediaType) => {
    const [, week] = summarizeReportPeriods(daily, agencyKey(agency), undefined, type);
    return week.data.submitted;
  };
  return { images: sum('photo'), videos: sum('video') };
}
