/*
 * Draws the input fields of an FTP destination without holding any state. The values come in from
 * the parent, and each edit goes back through onChange as a complete new set of values. Problems
 * with the name, host and port are marked right at the field, but nothing is blocked here: what
 * may be saved is for the parent to decide.
 */
import type { ChangeEvent, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import {
  FTP_PROTOCOLS,
  PARALLEL_UPLOADS_MAX,
  PARALLEL_UPLOADS_MIN,
  PROTOCOL_WORD,
} from '../../../../common/agencies/deliveries/destinations';
import { FTP_DEST_PASSWORD_PREFIX } from '../../../../common/settings-defaults';
import {
  type FtpFormValues,
  hasBadHostChars,
  isValidPortText,
  NAME_MAX_LENGTH,
  switchFormProtocol,
} from '../../../lib/agencies/deliveries/destination-form';
import { SecretInput } from '../../common/SecretInput';
import { Segmented, Slider, type SliderProps } from '../../ui/choices';
import { Field, Input } from '../../ui/field';

interface FtpDestinationFieldsProps {
  /**
   * Without it the form is for a new destination: the name field takes the focus, and there is no
   * stored password to reveal.
   */
  values: FtpFormValues;
  /** Of a destination that is stored. */
  id?: string;
  /** Of another destination that is called the same. */
  duplicateName?: string;
  /**
   * Receives the full values, not just the changed field, so the parent can replace its state with
   * them.
   */
  onChange: (values: FtpFormValues) => void;
}

/**
 * A change of protocol goes through switchFormProtocol with all values instead of setting the one
 * field, so that function can adjust others along with it.
 */
export function FtpDestinationFields({
  values,
  id,
  duplicateName,
  onChange,
}: FtpDestinationFieldsProps): ReactElement {
  const { t } = useTranslation('settings');
  // Builds the props shared by the plain text inputs. The port is among them because it is kept as
  // text: it can be empty or half typed without being forced into a number.
  const typed = (field: 'name' | 'host' | 'port' | 'username') => ({
    name: field,
    value: values[field],
    // The computed key replaces one field and the spread keeps the rest; typing in host leaves the
    // name and password as they are.
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => onChange({ ...values, [field]: target.value }),
  });
  // Worked out once, because both the message and the red frame depend on it.
  const isHostBad = hasBadHostChars(values.host);
  return (
    <div className="grid gap-3 sm:grid-cols-2">
      <Field
        label={t('ftp.form.name')}
        error={duplicateName && t('ftp.form.duplicateName', { name: duplicateName })}
      >
        <Input
          {...typed('name')}
          autoFocus={!id}
          maxLength={NAME_MAX_LENGTH}
          placeholder={t('ftp.form.name')}
          invalid={duplicateName !== undefined}
        />
      </Field>
      <div className="flex flex-col items-start gap-1">
        <span className="text-sm text-muted-foreground">{t('ftp.form.protocol')}</span>
        <Segmented
          label={t('ftp.form.protocol')}
          value={values.protocol}
          onValueChange={(protocol) => onChange(switchFormProtocol(values, protocol))}
          options={FTP_PROTOCOLS.map((value) => ({ value, label: PROTOCOL_WORD[value] }))}
        />
      </div>
      <Field label={t('ftp.form.host')} error={isHostBad && t('ftp.form.hostRule')}>
        <Input {...typed('host')} invalid={isHostBad} />
      </Field>
      <Field label={t('ftp.form.port')} className="w-24">
        <Input {...typed('port')} inputMode="numeric" invalid={!isValidPortText(values.port)} />
      </Field>
      <Field label={t('ftp.form.username')}>
        <Input {...typed('username')} />
      </Field>
      <Field label={t('ftp.form.password')}>
        <SecretInput
          name="password"
          value={values.password}
          onValueChange={(password) => onChange({ ...values, password })}
          revealKey={id && FTP_DEST_PASSWORD_PREFIX + id}
          toggleLabel={t('ftp.form.togglePassword')}
        />
      </Field>
      <div className="flex flex-col gap-1 sm:col-span-2">
        <span className="text-sm text-muted-foreground">{t('ftp.form.parallelUploads')}</span>
        <NumberSlider
          label={t('ftp.form.parallelUploads')}
          min={PARALLEL_UPLOADS_MIN}
          max={PARALLEL_UPLOADS_MAX}
          value={values.parallelUploads}
          onValueChange={(parallelUploads) => onChange({ ...values, parallelUploads })}
        />
        <span className="text-xs text-muted-foreground">{t('ftp.form.parallelUploads.help')}</span>
      </div>
    </div>
  );
}

/**
 * Puts the current number beside a slider. The fixed width and the equally wide digits keep the
 * row from shifting when the value goes from 9 to 10.
 */
export function NumberSlider(props: SliderProps): ReactElement {
  return (
    <div className="flex items-center gap-2">
      <Slider {...props} className="w-40" />
      <span className="w-5 text-end tabular-nums">{props.value}</span>
    </div>
  );
}
