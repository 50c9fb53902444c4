import { useQueryClient } from '@tanstack/react-query';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { describeServerError } from '../../../lib/client/api';
import { announceSaved, saveShotSpeed } from '../../../lib/files/stored-metadata';
import { notify } from '../../../lib/shell/toast';
import { Select } from '../../ui/select';

const SPEEDS = [
  { value: 'Real Time', label: 'metadata.shotSpeed.realTime' },
  { value: 'Slow Motion', label: 'metadata.shotSpeed.slowMotion' },
  { value: 'Time Lapse', label: 'metadata.shotSpeed.timeLapse' },
];

/** Two quick choices must reach the server in their order. */
let lastSave: Promise<unknown> = Promise.resolve();

interface ShotSpeedSelectProps {
  paths: readonly string[];
  /** Absent while nobody chose one. Showing "Real Time" then stores nothing. */
  stored?: string;
  disabled?: boolean;
}

export function ShotSpeedSelect({ paths, stored, disabled }: ShotSpeedSelectProps): ReactElement {
  const { t } = useTranslation('workspace');
  const queryClient = useQueryClient();
  const files = paths.join('\n');
  const [picked, setPicked] = useState<{ speed: string; files: string; over?: string }>();
  // A choice belongs to its files, and gives way as soon as their records tell something new.
  const isCurrent = picked?.files === files && picked.over === stored;

  const pick = (speed: string) => {
    const choice = { speed, files, over: stored };
    setPicked(choice);
    lastSave = lastSave
      .then(() => saveShotSpeed(paths, speed))
      .then(() => announceSaved(queryClient, paths))
      .catch((error: unknown) => {
        setPicked((current) => (current === choice ? undefined : current));
        notify.error(describeServerError(error, t));
      });
  };

  return (
    <div className="flex flex-col gap-1">
      <span className="text-sm text-muted-foreground">{t('metadata.shotSpeed')}</span>
      <Select
        label={t('metadata.shotSpeed')}
        value={isCurrent ? picked.speed : stored || 'Real Time'}
        onValueChange={pick}
        options={SPEEDS.map(({ value, label }) => ({ value, label: t(label) }))}
        disabled={disabled}
      />
    </div>
  );
}
