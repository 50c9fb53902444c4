/*
 * Puts the question that a pending submission waits on into a modal dialog, and hands the answer
 * back through the question's `settle`. The gate of the question picks the dialog; that one
 * prepares its file lists and answers, and GateDialog adds Cancel, the frame and, where a single
 * agency is concerned, a skip button. `settle` takes the paths to leave out, so an empty list
 * sends everything, while `null` cancels and 'skip' passes over that agency. Muting is the one
 * answer that works for a while before it settles, so it must look whether the question still
 * stands.
 */
import { type ReactElement, type ReactNode, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { resolveVideoDurationLimits } from '../../../common/agencies/video-duration';
import type { FileError } from '../../../common/library/operation-results';
import { AGENCY_LABEL_KEYS } from '../../lib/agencies/agency-names';
import { useFileOperations } from '../../lib/files/file-operations';
import { fileNameOf, hasNormalizedPath, toNormalizedPathSet } from '../../lib/files/paths';
import { useSettings } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import { formatErrorSummary } from '../../lib/text/format';
import {
  type Finding,
  flaggedPaths,
  isPending,
  type PendingGate,
  usePendingGate,
} from '../../processing/submit/gates';
import { agencyDisplayName } from '../../processing/tasks/agency/run-messages';
import { keyInLayout } from '../common/layout-text';
import { Button, type ButtonVariant } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { Notice } from '../ui/display';

/**
 * Rows for each section, not for the whole dialog: the duration dialog can show three sections of
 * this length.
 */
const PREFLIGHT_LIST_LIMIT = 5;

/** Where each gate's texts lie. */
const TEXTS: Record<Finding['gate'], string> = {
  copies: 'copiesWarning',
  duration: 'videoDurationWarning',
  audio: 'audioWarning',
  category: 'missingCategoryWarning',
  'shoot-date': 'missingShootDateWarning',
};

/** The question that a submission waits for. It stays modal: that is what keeps a second press out after a minute. */
export function GateDialogs(): ReactElement | null {
  // The hook must run before the early return, so that React meets the same hooks whether or not a
  // question is open.
  const question = usePendingGate();
  if (!question) return null;
  // The id as key mounts a new dialog for each question. Without it, a second audio question could
  // take over the muting progress of the first.
  if (question.gate === 'duration') return <VideoDurationDialog key={question.id} question={question} />;
  const Question = DIALOGS[question.gate];
  return <Question key={question.id} question={question} />;
}

/**
 * Extract picks the findings that hold one `paths` list. The duration finding sorts its files into
 * several lists and so needs props of its own.
 */
type ListProps = { question: PendingGate<Extract<Finding, { paths: string[] }>> };

/**
 * Duration has no entry because GateDialogs returns before the lookup. Two gates share
 * LeaveOutDialog, which tells them apart by `gate`.
 */
const DIALOGS = {
  copies: LeaveOutDialog,
  audio: AudioWarningDialog,
  category: MissingCategoryDialog,
  'shoot-date': LeaveOutDialog,
};

function VideoDurationDialog({
  question,
}: {
  question: PendingGate<Extract<Finding, { gate: 'duration' }>>;
}): ReactElement {
  const { t } = useTranslation('submission', { keyPrefix: TEXTS.duration });
  const { settings } = useSettings();
  // The headings name the Adobe limits as resolved from the settings, not the raw settings
  // themselves.
  const { minSec, maxSec } = resolveVideoDurationLimits(
    settings.videoMinSeconds,
    settings.videoMaxSeconds,
  ).adobe;
  // "Submit the rest" leaves out the first two lists only: files of unknown length are shown, yet
  // they still go.
  const { tooShort, tooLong, unknown, seconds, settle } = question;
  // Rounds to whole seconds, so 12.4 reads "12s". The unknown section passes no `token`, so no
  // "0s" stands there for a length that nobody measured.
  const length = (path: string) => `${Math.round(seconds[path] ?? 0)}s`;
  return (
    <GateDialog
      question={question}
      answers={[{ key: 'submitRest', variant: 'primary', onClick: () => settle([...tooShort, ...tooLong]) }]}
    >
      <PreflightFileSection
        gate="duration"
        heading={t('sectionTooShort', { min: minSec })}
        paths={tooShort}
        token={length}
      />
      <PreflightFileSection
        gate="duration"
        heading={t('sectionTooLong', { max: maxSec })}
        paths={tooLong}
        token={length}
      />
      <PreflightFileSection
        gate="duration"
        heading={t('sectionUnknown')}
        note={t('unknownNote')}
        paths={unknown}
      />
    </GateDialog>
  );
}

function AudioWarningDialog({ question }: ListProps): ReactElement {
  const { t } = useTranslation('submission', { keyPrefix: TEXTS.audio });
  const { muteVideos } = useFileOperations();
  /** How many clips are through, once the button has been pressed. */
  const [done, setDone] = useState<number>();
  // Compared with undefined, since `done` is 0 while the first clip is worked on and a plain truth
  // test would take that for idle.
  const isMuting = done !== undefined;
  const { paths, files, settle } = question;

  const muteAndSubmit = async () => {
    // The question lists paths, but muteVideos is handed file records, so these are looked up in
    // `files`. Comparing normalized paths lets two spellings of one path still match.
    const noisy = toNormalizedPathSet(paths);
    const clips = files.filter(({ path }) => hasNormalizedPath(noisy, path));
    const failures: FileError[] = [];
    // One by one: a Cancel leaves the others their sound, and a clip that is gone holds none of them back.
    for (const [at, clip] of clips.entries()) {
      // Set before the work, so it counts finished clips: with three clips the values run 0, 1, 2.
      setDone(at);
      // A throw becomes an empty result list. The clip then counts as failed below, and the loop
      // goes on with the next one.
      const results = await muteVideos([clip], true).catch(() => []);
      // Cancel stays enabled during the muting and settles the question. After that the loop must
      // neither touch another clip nor settle again; the call already under way is not called
      // back.
      if (!isPending(question)) return;
      // Results are matched by bare file name. That is unambiguous because each call carries one
      // clip; in a batch, two folders could hold the same name.
      const result = results.find(({ file }) => file === fileNameOf(clip.path));
      // A clip without a result is a failure too, under the stand-by code 'mute_threw'.
      if (!result?.ok) failures.push({ file: clip.path, error: result?.error ?? 'mute_threw' });
    }
    if (failures.length > 0) {
      const description = formatErrorSummary(null, failures);
      // The work takes long, and nobody may be there at its end.
      notify.error(t('muteFailed'), { description, duration: Number.POSITIVE_INFINITY });
    }
    // Only the clips that kept their sound stay out. If the second of three fails, its path alone
    // is passed and the other two go on, muted.
    settle(failures.map(({ file }) => file));
  };

  // The first answer leaves the noisy clips out, the second sends them with their sound. Both are
  // disabled while the third is busy.
  const answers: GateAnswer[] = [
    { key: 'submitRest', onClick: () => settle(paths) },
    { key: 'submitAll', onClick: () => settle([]) },
    {
      key: isMuting ? 'busy' : 'muteAndSubmit',
      values: { done, total: paths.length },
      variant: 'destructive',
      busy: isMuting,
      onClick: muteAndSubmit,
    },
  ];
  return (
    <GateDialog question={question} answers={answers}>
      <PreflightFileSection gate="audio" paths={paths} />
      <Notice tone="warning">{t('muteWarning')}</Notice>
    </GateDialog>
  );
}

/** Leaves no file out: the run does that, and keeps the reason in its history. */
function MissingCategoryDialog({ question }: ListProps): ReactElement {
  // Its one answer settles with an empty list, so the choice here is between going on with
  // everything and cancelling.
  const { t } = useTranslation('submission');
  return (
    <GateDialog
      question={question}
      answers={[{ key: 'continue', variant: 'primary', onClick: () => question.settle([]) }]}
    >
      <PreflightFileSection gate="category" paths={question.paths} />
      <p>{t(keyInLayout('missingCategoryWarning.howToAdd'))}</p>
    </GateDialog>
  );
}

/**
 * The focus starts on leaving the flagged files out, so a plain Enter picks that and not "submit
 * all".
 */
function LeaveOutDialog({ question }: ListProps): ReactElement {
  const { t } = useTranslation('submission');
  const { gate, paths, settle } = question;
  // Only the copies gate reads a map from path to agencies. For a missing shoot date `names`
  // yields undefined, and nothing stands behind the file's name.
  const agenciesOf = gate === 'copies' ? question.agenciesOf : undefined;
  const names = (path: string) => agenciesOf?.get(path)?.map(agencyDisplayName);
  const answers: GateAnswer[] = [
    { key: 'submitAll', onClick: () => settle([]) },
    { key: 'skipAndSubmit', variant: 'primary', onClick: () => settle(paths) },
  ];
  return (
    <GateDialog question={question} answers={answers} focused="skipAndSubmit">
      <PreflightFileSection gate={gate} paths={paths} token={(path) => names(path)?.join(', ')} />
      <p>{t(keyInLayout(`${TEXTS[gate]}.advice`))}</p>
    </GateDialog>
  );
}

/**
 * What is not `key` or `values` is spread onto the Button, so a field added here reaches it as a
 * prop.
 */
interface GateAnswer {
  /** Of its text. */
  key: string;
  /** They stand in its text. */
  values?: object;
  variant?: ButtonVariant;
  /**
   * One busy answer disables the other buttons except Cancel and keeps the dialog from being
   * dismissed.
   */
  busy?: boolean;
  onClick: () => void;
}

interface GateDialogProps {
  question: PendingGate;
  /** Those besides Cancel. */
  answers: GateAnswer[];
  /**
   * The `key` of the answer that gets the first focus. It must match one of the buttons, or the
   * ref stays empty.
   */
  focused?: string;
  children: ReactNode;
}

function GateDialog({ question, answers, focused = 'cancel', children }: GateDialogProps): ReactElement {
  const { t } = useTranslation('submission');
  // An answer's key is also the name of its text under the gate's prefix, so a new answer needs a
  // text of that name for its gate.
  const say = (key: string, values?: object) => t(`${TEXTS[question.gate]}.${key}`, { ...values });
  const focus = useRef<HTMLButtonElement>(null);
  const isBusy = answers.some(({ busy }) => busy);
  // Holds an agency id or something falsy. If set, it brings both the notice that names the agency
  // and the skip button.
  const onlyFor = 'onlyFor' in question && question.onlyFor;
  const agency = onlyFor && t(AGENCY_LABEL_KEYS[onlyFor]);
  // The dialog's onClose uses this same handler, so closing it counts as Cancel and the submission
  // is not left waiting.
  const cancel: GateAnswer = { key: 'cancel', onClick: () => question.settle(null) };
  const skip: GateAnswer = { key: 'skip', onClick: () => question.settle('skip') };
  return (
    <Dialog
      open
      alert
      width={520}
      closeButton={false}
      dismissible={!isBusy}
      initialFocus={focus}
      title={say('title', { count: flaggedPaths(question).length })}
      description={say('body')}
      onClose={cancel.onClick}
    >
      <DialogBody className="flex flex-col gap-3">
        {children}
        {agency && <Notice tone="warning">{t('gate.concernsOnly', { agency })}</Notice>}
      </DialogBody>
      <DialogFooter>
        {[cancel, ...(agency ? [skip] : []), ...answers].map(({ key, values, ...button }) => (
          <Button
            key={key}
            ref={key === focused ? focus : undefined}
            disabled={isBusy && key !== cancel.key}
            {...button}
          >
            {key === skip.key ? t('gate.skip', { agency }) : say(key, values)}
          </Button>
        ))}
      </DialogFooter>
    </Dialog>
  );
}

interface PreflightFileSectionProps {
  gate: Finding['gate'];
  paths: readonly string[];
  heading?: string;
  note?: string;
  /** What stands behind a file's name. */
  token?: (path: string) => string | undefined;
}

function PreflightFileSection({
  gate,
  paths,
  heading,
  note,
  token,
}: PreflightFileSectionProps): ReactElement | null {
  // The "and more" line is read under the gate's own prefix, so the texts of each gate that uses
  // this section must hold it.
  const { t } = useTranslation('submission', { keyPrefix: TEXTS[gate] });
  // An empty list drops heading and note as well, which lets the duration dialog pass all its
  // lists unchecked.
  if (paths.length === 0) return null;
  // Seven paths give five rows and "2 more"; five or fewer give zero or less, and no such line.
  const more = paths.length - PREFLIGHT_LIST_LIMIT;
  return (
    <section className="flex flex-col gap-1">
      {heading && <h3 className="font-medium">{heading}</h3>}
      {note && <p className="text-sm text-muted-foreground">{note}</p>}
      <ul className="rounded-md border px-2.5 py-1.5 text-sm leading-5 select-text">
        {paths.slice(0, PREFLIGHT_LIST_LIMIT).map((path) => (
          <li key={path} title={path} className="flex flex-wrap justify-between gap-x-3">
            <span className="truncate">{fileNameOf(path)}</span>
            {token && <span className="text-muted-foreground">{token(path)}</span>}
          </li>
        ))}
        {more > 0 && <li className="text-muted-foreground">{t('andNMore', { n: more })}</li>}
      </ul>
    </section>
  );
}
