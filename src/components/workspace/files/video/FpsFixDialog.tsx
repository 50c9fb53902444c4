import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { INTEGER_TARGETS, isAcceptedFrameRate } from '../../../../../common/library/frame-rates';
import type { FpsFixPreviewRow, FpsFixResult } from '../../../../../common/library/operation-results';
import type { FpsFixItem } from '../../../../lib/files/file-operations';
import { Button } from '../../../ui/button';
import { Segmented } from '../../../ui/choices';
import { cn } from '../../../ui/cn';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { ScrollArea } from '../../../ui/display';
import { Spinner } from '../../../ui/spinner';
import {
  type FpsFixPlan,
  formatFpsDuration,
  formatPlaySpeed,
  fpsExclusionReasonText,
  fpsFixItems,
  newRateOf,
  planFpsFix,
  projectedSeconds,
  videoToolErrorText,
} from './fps-fix-plan';
import { type OutputMode, OutputModeChoice } from './OutputModeChoice';

export interface FpsFixDialogProps {
  open: boolean;
  rows: FpsFixPreviewRow[];
  /** Exactly one video was chosen. */
  singleSelect: boolean;
  /** The rows are still on their way. */
  loading: boolean;
  busy: boolean;
  /** Null until a run has ended. */
  results: FpsFixResult[] | null;
  onConfirm: (items: FpsFixItem[], replaceOriginal: boolean) => void;
  onClose: () => void;
}

export function FpsFixDialog(props: FpsFixDialogProps): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <Dialog
      open={props.open}
      onClose={props.onClose}
      title={t('fpsFix.title')}
      description={t('fpsFix.description')}
      width={680}
    >
      {/* Starts anew when the rows arrive: only they tell which rate to propose. */}
      <FpsFixForm key={String(props.loading)} {...props} />
    </Dialog>
  );
}

function FpsFixForm(props: FpsFixDialogProps): ReactElement {
  const { rows, singleSelect, loading, busy, results, onConfirm, onClose } = props;
  const { t } = useTranslation(['workspace', 'common']);
  const plan = planFpsFix(rows, singleSelect);
  const [target, setTarget] = useState(plan.defaultTarget);
  const [mode, setMode] = useState<OutputMode>('copy');
  const items = fpsFixItems(rows, plan, target);

  return (
    <>
      <DialogBody className="flex flex-col gap-3">
        <ScrollArea tabIndex={0} className="max-h-72 min-h-24 rounded-md border bg-background">
          <table className="w-full table-fixed border-collapse max-sm:table-auto max-sm:[&_:is(td,th)]:px-1! text-sm tabular-nums [&_td]:px-2 [&_td]:py-1 [&_th]:px-2 [&_th]:py-0.5 [&_th]:text-start [&_th]:font-medium">
            <TableHead />
            <tbody>
              {rows.map((row) => (
                <VideoRow
                  key={row.path}
                  row={row}
                  newRate={newRateOf(row, plan, target)}
                  isSkipped={row.action === 'skip' && !singleSelect && !plan.canChoose}
                  result={results?.find(({ path }) => path === row.path)}
                />
              ))}
            </tbody>
          </table>
          {loading && (
            <div className="flex justify-center p-4">
              <Spinner label={t('common:status.loading')} />
            </div>
          )}
        </ScrollArea>
        {!results && !loading && (
          <>
            {plan.canChoose && (
              <TargetChoice rows={rows} plan={plan} target={target} onChange={setTarget} disabled={busy} />
            )}
            <OutputModeChoice
              mode={mode}
              onChange={setMode}
              disabled={busy}
              copyLabel={t('fpsFix.createCopy')}
              overrideLabel={t('fpsFix.overrideOriginal')}
            />
          </>
        )}
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose}>
          {results || busy ? t('common:button.close') : t('common:button.cancel')}
        </Button>
        {!results && (
          <Button
            variant="primary"
            busy={busy}
            disabled={items.length === 0 || busy}
            onClick={() => onConfirm(items, mode === 'override')}
          >
            {t('fpsFix.confirm')}
          </Button>
        )}
      </DialogFooter>
    </>
  );
}

function TableHead(): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <thead className="sticky top-0 bg-muted">
      <tr>
        <th rowSpan={2} scope="col" className="sm:w-2/5">
          {t('fpsFix.colFilename')}
        </th>
        <th colSpan={2} scope="colgroup" className="border-s">
          {t('fpsFix.colGroupCurrent')}
        </th>
        <th colSpan={2} scope="colgroup" className="border-s">
          {t('fpsFix.colGroupNew')}
        </th>
      </tr>
      <tr className="text-muted-foreground">
        <th scope="col" className="border-s">
          {t('fpsFix.colFps')}
        </th>
        <th scope="col">{t('fpsFix.colDuration')}</th>
        <th scope="col" className="w-1/5 border-s">
          {t('fpsFix.colFps')}
        </th>
        <th scope="col">{t('fpsFix.colDuration')}</th>
      </tr>
    </thead>
  );
}

interface VideoRowProps {
  row: FpsFixPreviewRow;
  newRate: number | undefined;
  /** Its rate is fine, and it is not in the same boat with the others. */
  isSkipped: boolean;
  result: FpsFixResult | undefined;
}

function VideoRow({ row, newRate, isSkipped, result }: VideoRowProps): ReactElement {
  const { currentFps, durationSecs, fileName, action } = row;
  const seconds = projectedSeconds(row, newRate);
  const rateColor = currentFps && isAcceptedFrameRate(currentFps) ? 'text-success' : 'text-destructive';
  return (
    <tr className={cn('border-t align-top', action === 'excluded' && 'text-muted-foreground')}>
      <td className="truncate max-sm:max-w-20" title={fileName}>
        {fileName}
      </td>
      <td className={currentFps === undefined ? undefined : rateColor}>{currentFps ?? '—'}</td>
      <td>{durationSecs === undefined ? '—' : formatFpsDuration(durationSecs, false)}</td>
      <td className="break-words">
        <NewRate row={row} newRate={newRate} isSkipped={isSkipped} result={result} />
      </td>
      <td>{seconds === undefined ? '—' : formatFpsDuration(seconds, true)}</td>
    </tr>
  );
}

function NewRate({ row, newRate, isSkipped, result }: VideoRowProps): ReactElement {
  const { t } = useTranslation('workspace');
  if (result && !result.ok) {
    return <span className="select-text text-destructive">{videoToolErrorText(result.error, t)}</span>;
  }
  if (result) return <span className="text-success">{t('fpsFix.done')}</span>;
  if (row.action === 'excluded') return <>{fpsExclusionReasonText(row.reason, t)}</>;
  if (isSkipped) return <>{t('fpsFix.alreadyCompliant')}</>;
  return (
    <>
      <strong>{newRate}</strong>
      {row.willRemoveAudio && <div className="text-xs text-destructive">{t('fpsFix.willRemoveAudio')}</div>}
    </>
  );
}

interface TargetChoiceProps {
  rows: readonly FpsFixPreviewRow[];
  plan: FpsFixPlan;
  target: number;
  onChange: (target: number) => void;
  disabled: boolean;
}

/** Each rate says what it does to the length and the speed of the video. */
function TargetChoice({ rows, plan, target, onChange, disabled }: TargetChoiceProps): ReactElement {
  const { t } = useTranslation('workspace');
  const single = rows.length === 1 ? rows[0] : undefined;
  const currentRate = plan.sharedRate ?? single?.currentFps;

  const consequences = (rate: number): string => {
    if (!currentRate) return '';
    const seconds = single && projectedSeconds(single, rate);
    const speed = `${t('fpsFix.playSpeed')} ${formatPlaySpeed(rate / currentRate)}`;
    return seconds === undefined ? speed : `${formatFpsDuration(seconds, true)} · ${speed}`;
  };
  const options = INTEGER_TARGETS.map((rate) => ({
    value: String(rate),
    label: (
      <span className="flex flex-col items-center gap-0.5 whitespace-normal">
        <span className="font-medium">{rate}</span>
        <span className="text-xs">{consequences(rate)}</span>
      </span>
    ),
  }));

  return (
    <div className="flex flex-col gap-1">
      <span className="text-sm text-muted-foreground">{t('fpsFix.targetRate')}</span>
      <Segmented
        value={String(target)}
        onValueChange={(rate) => onChange(Number(rate))}
        options={options}
        label={t('fpsFix.targetRate')}
        disabled={disabled}
        className="*:h-auto *:flex-1 *:basis-0 *:items-start *:px-1 *:py-1"
      />
    </div>
  );
}
