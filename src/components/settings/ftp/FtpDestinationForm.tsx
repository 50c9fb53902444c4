/*
 * Edits one FTP destination, new or stored, and tests its connection. It keeps two sets of values,
 * those last saved and those being typed; their difference decides which buttons are of use.
 * Saving sends the typed values and takes over what the server returns, while a test runs against
 * the stored destination by its id. Each edit withdraws the last test result and error, since they
 * no longer match what is on screen.
 */
import { CircleCheck, CircleX, Plug } from 'lucide-react';
import { type ReactElement, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type DestinationView, HOST_KEY_CHANGED } from '../../../../common/agencies/deliveries/destinations';
import {
  areFormValuesChanged,
  emptyFtpFormValues,
  type FtpFormValues,
  findDuplicateDestination,
  formValuesFromDestination,
  formValuesToPayload,
  validateFtpFormValues,
} from '../../../lib/agencies/deliveries/destination-form';
import { testDestination, useDestinationChanges } from '../../../lib/agencies/deliveries/destinations';
import type { ServerError } from '../../../lib/client/api';
import type { Translate } from '../../../lib/text/i18n';
import { Button } from '../../ui/button';
import { oneClick } from '../../ui/dialog';
import { FtpDestinationFields } from './FtpDestinationFields';

interface FtpDestinationFormProps {
  /** None for a new one. */
  destination?: DestinationView;
  /**
   * Searched for another destination with the same name, both for the hint at the name field and
   * for validation.
   */
  list: readonly DestinationView[];
  onSaved: (destination: DestinationView) => void;
  onClose: () => void;
  onDelete: (destination: DestinationView) => void;
}

export function FtpDestinationForm({
  destination,
  list,
  onSaved,
  onClose,
  onDelete,
}: FtpDestinationFormProps): ReactElement {
  const { t } = useTranslation('settings');
  const { saveDestination } = useDestinationChanges();
  const id = destination?.id;
  // The baseline for detecting changes. It is read from the destination only on the first render,
  // so a later change of that prop does not overwrite what has been typed.
  const [saved, setSaved] = useState(() =>
    destination ? formValuesFromDestination(destination) : emptyFtpFormValues,
  );
  const [values, setValues] = useState(saved);
  const [saving, setSaving] = useState(false);
  const [saveError, setSaveError] = useState<string | null>(null);
  const test = useFtpTestConnection();
  // A new destination always counts as changed: it can be saved but not tested, as there is no id
  // to test. A stored one can be tested only while nothing differs from the baseline. Save also
  // appears without changes when the test message contains HOST_KEY_CHANGED.
  const changed = !destination || areFormValuesChanged(values, saved);
  const title = destination ? t('ftp.form.editTitle', { name: saved.name }) : t('ftp.form.newTitle');

  const change = (next: FtpFormValues) => {
    setValues(next);
    setSaveError(null);
    test.reset();
  };

  // The form stays open with the typed values if the server refuses, so nothing has to be entered
  // again.
  const save = async () => {
    setSaving(true);
    setSaveError(null);
    // For a new destination the id is undefined.
    const outcome = await saveDestination(id, formValuesToPayload(values));
    setSaving(false);
    if (!outcome.ok)
      return setSaveError(wordRefusal(t, outcome.error, destination?.name ?? values.name.trim()));
    // Taken from the answer, not from the fields, so that whatever the server stored differently
    // becomes both the shown value and the baseline.
    const stored = formValuesFromDestination(outcome.body.destination);
    setSaved(stored);
    setValues(stored);
    test.reset();
    onSaved(outcome.body.destination);
  };

  return (
    <fieldset aria-label={title} className="flex min-w-0 flex-col gap-3 bg-background/50 p-3">
      <div className="flex items-center justify-between gap-2">
        <span className="truncate font-medium">{title}</span>
        <Button variant="ghost" size="sm" onClick={onClose}>
          {t(destination ? 'ftp.form.close' : 'ftp.form.cancel')}
        </Button>
      </div>
      <FtpDestinationFields
        values={values}
        id={id}
        onChange={change}
        duplicateName={findDuplicateDestination(values.name, list, id)?.name}
      />
      <div className="flex flex-wrap gap-2">
        {(changed || test.message?.includes(HOST_KEY_CHANGED)) && (
          <Button
            variant="primary"
            busy={saving}
            disabled={validateFtpFormValues(values, list, id).length > 0}
            onClick={oneClick(save)}
          >
            {t('ftp.form.save')}
          </Button>
        )}
        <Button
          disabled={changed}
          busy={test.state === 'testing'}
          data-test={test.state}
          onClick={() => id && void test.run(id)}
        >
          {TEST_ICONS[test.state]}
          {t('ftp.form.test')}
        </Button>
        {destination && (
          <Button className="ms-auto text-destructive" onClick={() => onDelete(destination)}>
            {t('ftp.form.delete')}
          </Button>
        )}
      </div>
      {[test.message, saveError].filter(Boolean).map((line) => (
        <div key={line} role="alert" className="text-sm wrap-anywhere text-destructive">
          {line}
        </div>
      ))}
    </fieldset>
  );
}

/**
 * There is no icon during a test, when the button is shown as busy instead.
 */
const TEST_ICONS = {
  idle: <Plug aria-hidden />,
  testing: null,
  ok: <CircleCheck className="text-success" aria-hidden />,
  failed: <CircleX className="text-destructive" aria-hidden />,
};

/**
 * Holds the state of the connection test and drops answers that come too late.
 */
function useFtpTestConnection() {
  const { t } = useTranslation();
  const [shown, show] = useState<{ state: keyof typeof TEST_ICONS; message?: string }>({ state: 'idle' });
  // An answer speaks of the login that was tested, not of what has been typed since.
  const turn = useRef(0);
  return {
    ...shown,
    async run(id: string) {
      // For example, run takes turn 1 and an edit then raises the counter to 2; when the answer
      // arrives, 2 is not 1 and it is ignored.
      const ownTurn = ++turn.current;
      show({ state: 'testing' });
      const message = await testDestination(id, t);
      // A null message means success. The state is replaced as a whole, so an old message cannot
      // linger beside a new result.
      if (turn.current === ownTurn) show(message === null ? { state: 'ok' } : { state: 'failed', message });
    },
    reset() {
      // Without this step, a test still under way could show its result after the reset.
      turn.current++;
      show({ state: 'idle' });
    },
  };
}

/**
 * Picks the words for a refused save, from the most specific reason to the least. If the server
 * names an invalid field, its form label is used, so host is looked up as ftp.form.host; a field
 * without a label appears under its raw name.
 */
function wordRefusal(t: Translate, { status, code, message, details }: ServerError, name: string): string {
  if (code === 'busy') return t('ftp.form.busy', { name });
  if (status === 404) return t('ftp.form.gone', { name });
  const { field } = details;
  if (code !== 'invalid' || !field) return t('ftp.form.saveFailed', { message });
  return t('ftp.form.invalid', { field: t(`ftp.form.${field}`, { defaultValue: field }) });
}
