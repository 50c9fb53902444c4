import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { Verdict } from '../../../../common/agencies/approvals';
import { twoDigits } from '../../../../common/local-time';
import {
  cooldownSecondsLeft,
  useThrottleCooldownStart,
} from '../../../processing/approvals/approval-throttle';
import {
  type ApprovalRange,
  type ApprovalRangeValues,
  clampRangeEnd,
  defaultRangeEnd,
  lastApprovalRangeValues,
  nextRangeValues,
  RANGE_SPAN_DEFAULT,
  RANGE_SPAN_WIDE,
  rangesFromValues,
  VERDICTS,
} from '../../../processing/approvals/ranges';
import { Button } from '../../ui/button';
import { Checkbox } from '../../ui/choices';
import { Dialog, DialogBody } from '../../ui/dialog';
import { Input, type InputProps } from '../../ui/field';
import { ApprovalDialogFooter } from './ApprovalDialogFooter';

interface ApprovalRangeDialogProps {
  agency: TrackedAgency;
  onFetch: (ranges: ApprovalRange[]) => unknown;
  onClose: () => void;
}

/** Which pages of Adobe's or Shutterstock's two lists to read. */
export function ApprovalRangeDialog({ agency, onFetch, onClose }: ApprovalRangeDialogProps): ReactElement {
  const { t } = useTranslation('operate');
  const [values, setValues] = useState(() => lastApprovalRangeValues(agency));
  const span = useMaxRangeSpan();
  const isEmpty = rangesFromValues(values).length === 0;
  const start = (chosen: ApprovalRangeValues) => {
    onClose();
    onFetch(rangesFromValues(chosen));
  };
  return (
    <Dialog open width={480} title={t('approval.checkApprovalTitle')} onClose={onClose}>
      <DialogBody className="flex flex-col gap-2">
        {VERDICTS.map((status) => (
          <ApprovalRangeRow
            key={status}
            label={t(`approval.${status}`)}
            range={values[status]}
            span={span}
            onChange={(range) => setValues({ ...values, [status]: range })}
          />
        ))}
        {agency === 'adobe' && <ThrottleCountdown />}
      </DialogBody>
      <ApprovalDialogFooter>
        <Button disabled={isEmpty} onClick={() => start(nextRangeValues(values))}>
          {t('approval.fetchNext')}
        </Button>
        <Button variant="primary" disabled={isEmpty} onClick={() => start(values)}>
          {t('approval.fetchSelected')}
        </Button>
      </ApprovalDialogFooter>
    </Dialog>
  );
}

interface RangeRowProps {
  label: string;
  range: ApprovalRangeValues[Verdict];
  span: number;
  onChange: (range: ApprovalRangeValues[Verdict]) => void;
}

function ApprovalRangeRow({ label, range, span, onChange }: RangeRowProps): ReactElement {
  const { t } = useTranslation('operate');
  const { isTicked, startPage, endPage } = range;
  const setStart = (typed: number) => {
    const page = Math.max(1, typed || 1);
    onChange({ isTicked, startPage: page, endPage: defaultRangeEnd(page) });
  };
  return (
    <div className="flex min-h-7 flex-wrap items-center gap-2">
      <Checkbox
        className="w-24 max-sm:w-full"
        checked={isTicked}
        onCheckedChange={(on) => onChange({ ...range, isTicked: on })}
      >
        {label}
      </Checkbox>
      {isTicked && (
        <>
          {t('approval.pages')}
          <PageBox
            aria-label={`${label}: ${t('approval.pages')}`}
            min={1}
            value={startPage}
            onPage={setStart}
          />
          {t('approval.to')}
          <PageBox
            aria-label={`${label}: ${t('approval.to')}`}
            min={startPage}
            max={startPage + span - 1}
            value={endPage}
            onPage={(typed) =>
              onChange({ ...range, endPage: clampRangeEnd(startPage, typed || startPage, span) })
            }
          />
          <span className="text-sm text-muted-foreground">{t('approval.maxPages', { count: span })}</span>
        </>
      )}
    </div>
  );
}

/** Shows what is typed until it is left: on the way to 205, neither 2 nor 20 lies in the range. */
function PageBox({ onPage, value, ...rest }: InputProps & { onPage: (page: number) => void }): ReactElement {
  const [typed, setTyped] = useState<string>();
  return (
    <Input
      {...rest}
      type="number"
      className="w-18"
      value={typed ?? value}
      onBlur={() => setTyped(undefined)}
      onChange={({ target }) => {
        setTyped(target.value);
        onPage(Number.parseInt(target.value, 10));
      }}
    />
  );
}

/** Wider while Ctrl or Cmd is held. */
function useMaxRangeSpan(): number {
  const [isHeld, setHeld] = useState(false);
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    const follow = ({ ctrlKey, metaKey }: KeyboardEvent) => setHeld(ctrlKey || metaKey);
    // On their way down: a dialog keeps its keys to itself.
    window.addEventListener('keydown', follow, { signal, capture: true });
    window.addEventListener('keyup', follow, { signal, capture: true });
    window.addEventListener('blur', () => setHeld(false), { signal });
    return () => listening.abort();
  }, []);
  return isHeld ? RANGE_SPAN_WIDE : RANGE_SPAN_DEFAULT;
}

function ThrottleCountdown(): ReactElement | null {
  const { t } = useTranslation('operate');
  const [now, setNow] = useState(Date.now);
  const seconds = cooldownSecondsLeft(useThrottleCooldownStart(), now);
  const isCooling = seconds > 0;
  useEffect(() => {
    if (!isCooling) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isCooling]);
  if (!isCooling) return null;
  return (
    <div role="status" className="text-sm text-warning">
      {t('approval.throttleCountdown', { time: `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}` })}
    </div>
  );
}
