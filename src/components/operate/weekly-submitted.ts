import { useQuery } from '@tanstack/react-query';
import type { TaskType } from '../../../common/jobs/jobs';
import { shutterQuotaQuery } from '../../lib/agencies/shutter-quota';

export interface WeeklySubmitted {
  images: number;
  videos: number;
}

/** Nothing while it is not known, which is not the same as 0. So far only Shutterstock's quota tells it. */
export function useWeeklySubmitted(type: TaskType): WeeklySubmitted | undefined {
  const enabled = type === 'shutterstock';
  const photo = useQuery({ ...shutterQuotaQuery('photo'), enabled });
  const video = useQuery({ ...shutterQuotaQuery('video'), enabled });
  if (!enabled || !photo.isSuccess || !video.isSuccess) return undefined;
  const [images, videos] = [photo.data.used, video.data.used];
  return Number.isFinite(images) && Number.isFinite(videos) ? { images, videos } : undefined;
}
