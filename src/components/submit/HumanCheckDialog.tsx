/*
 * Shows the captcha that a running Adobe task waits on and sends the user's answer back. The
 * challenge comes from the task store, and the answer is kept as a draft that belongs to one
 * challenge object. Sending locks the draft; it opens again if the sending fails, or gives way to
 * an empty one when the store brings another challenge. Otherwise the dialog goes once the store
 * holds no challenge or the run has ended.
 */
import { Check } from 'lucide-react';
import { type FormEvent, type ReactElement, useState, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import type { CaptchaChallenge } from '../../../common/jobs/pipeline';
import { sendCaptchaSolution } from '../../lib/jobs/runs';
import { notify } from '../../lib/shell/toast';
import { stopTask } from '../../processing/tasks/stopping';
import { taskStore } from '../../processing/tasks/task-store';
import { Button } from '../ui/button';
import { cn } from '../ui/cn';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { Field, Textarea } from '../ui/field';

/** The portal's human check. It stays until the run has moved on or is stopped, since the run waits for it. */
export function HumanCheckDialog(): ReactElement | null {
  // The snapshot must be the stored object itself. React compares snapshots by identity, so a copy
  // made here would look like a change on each read and render without end.
  const challenge = useSyncExternalStore(taskStore.subscribe, () => {
    const { isRunning, captcha } = taskStore.get().pipelines.adobe;
    // A challenge still in the store after the run has ended is not shown.
    return isRunning ? captcha : null;
  });
  // Deliberately without a key: a following challenge reaches the same instance, which is how
  // HumanCheck can tell that it is not the first.
  return challenge && <HumanCheck challenge={challenge} />;
}

/**
 * `to` ties the answer to its challenge by identity, so even a challenge with equal content starts
 * empty.
 */
const emptyAnswer = (to: CaptchaChallenge) => ({ to, indices: [] as number[], text: '', isSent: false });

function HumanCheck({ challenge }: { challenge: CaptchaChallenge }): ReactElement {
  const { t } = useTranslation('submission');
  // useState keeps its initial value, so this stays the first challenge while the prop moves on,
  // and the description changes from "waiting" to "again".
  const [first] = useState(challenge);
  const [draft, setDraft] = useState(emptyAnswer(challenge));
  // An outdated draft is passed over in the very render that brings the new challenge. Pictures 0
  // and 4 chosen for the old one can thus not be sent for the next.
  const answer = draft.to === challenge ? draft : emptyAnswer(challenge);
  const { indices, text, isSent } = answer;
  // With [2, 5] chosen, pressing 5 leaves [2] and pressing 7 gives [2, 5, 7]: the order is that of
  // the presses.
  const toggle = (index: number) =>
    setDraft({
      ...answer,
      indices: indices.includes(index) ? indices.filter((other) => other !== index) : [...indices, index],
    });

  const send = async (event: FormEvent) => {
    event.preventDefault();
    // Set before the await, so that the fields and the send button are locked while the answer is
    // on its way.
    setDraft({ ...answer, isSent: true });
    const type = challenge.captchaType;
    const outcome = await sendCaptchaSolution(type === 'caption' ? { type, text } : { type, indices });
    // With other outcomes the draft stays locked, and the dialog waits for the store to change.
    if (outcome !== 'failed') return;
    notify.error(t('humanCheck.notSent'));
    // `answer` is still the one from the moment of the press, with `isSent` false, so the text or
    // the chosen pictures come back for another try.
    setDraft(answer);
  };

  return (
    <Dialog
      open
      onClose={() => {}}
      title={t('humanCheck.title')}
      description={t(challenge === first ? 'humanCheck.waiting' : 'humanCheck.again')}
      closeButton={false}
      dismissible={false}
      alert
    >
      <form className="contents" onSubmit={send}>
        <DialogBody className="space-y-3">
          {challenge.captchaType === 'caption' ? (
            <>
              <img
                src={challenge.thumbnailUrl}
                alt={t('humanCheck.picture', { number: 1 })}
                referrerPolicy="no-referrer"
                className="h-56 w-full rounded-md bg-muted object-contain"
              />
              <Field label={t('humanCheck.describe')}>
                <Textarea
                  rows={3}
                  value={text}
                  readOnly={isSent}
                  onChange={(event) => setDraft({ ...answer, text: event.target.value })}
                />
              </Field>
            </>
          ) : (
            <>
              <p className="font-medium">{challenge.prompt}</p>
              <Pictures images={challenge.images} chosen={indices} disabled={isSent} onToggle={toggle} />
            </>
          )}
        </DialogBody>
        <DialogFooter>
          <Button onClick={() => void stopTask('adobe')}>{t('humanCheck.stop')}</Button>
          <Button
            type="submit"
            variant="primary"
            busy={isSent}
            disabled={challenge.captchaType === 'caption' && !text.trim()}
          >
            {t('humanCheck.send')}
          </Button>
        </DialogFooter>
      </form>
    </Dialog>
  );
}

interface PicturesProps {
  images: readonly string[];
  chosen: readonly number[];
  disabled: boolean;
  onToggle(index: number): void;
}

/**
 * The position is the answer, so it also serves as key: two equal addresses remain two pictures.
 * Labels count from 1, so index 0 is read out as picture 1. The buttons are of type "button",
 * since they stand in a form and would otherwise submit it.
 */
function Pictures({ images, chosen, disabled, onToggle }: PicturesProps): ReactElement {
  const { t } = useTranslation('submission');
  return (
    <div className="grid grid-cols-3 gap-2">
      {[...images.entries()].map(([index, address]) => (
        <button
          key={index}
          type="button"
          aria-pressed={chosen.includes(index)}
          disabled={disabled}
          onClick={() => onToggle(index)}
          className={cn(
            'relative aspect-square overflow-hidden rounded-md border-3 bg-muted',
            chosen.includes(index) ? 'border-primary' : 'border-transparent',
          )}
        >
          <img
            src={address}
            alt={t('humanCheck.picture', { number: index + 1 })}
            referrerPolicy="no-referrer"
            className="size-full object-contain"
          />
          {chosen.includes(index) && (
            <Check className="absolute top-1 left-1 size-5 rounded-full bg-primary p-0.5 text-primary-foreground" />
          )}
        </button>
      ))}
    </div>
  );
}
