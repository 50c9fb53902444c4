import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Segmented } from '../../../ui/choices';
import { Field, Input, type InputProps } from '../../../ui/field';
import type { RenameRule } from './rename-pattern';

export type RenamePatternType = Exclude<RenameRule['type'], 'direct'>;

const RENAME_PATTERN_TYPES: readonly { type: RenamePatternType; labelKey: string }[] = [
  { type: 'sequential', labelKey: 'rename.sequential' },
  { type: 'find-replace', labelKey: 'rename.findReplace' },
  { type: 'prefix', labelKey: 'rename.addPrefix' },
  { type: 'suffix', labelKey: 'rename.addSuffix' },
  { type: 'random', labelKey: 'rename.randomString' },
];

/** Numbers stay the text that is being typed, so that a field can be emptied on the way to a new one. */
export interface RenameFields {
  template: string;
  start: string;
  padding: string;
  find: string;
  replace: string;
  prefix: string;
  suffix: string;
  randomPrefix: string;
  randomLength: string;
}

export const EMPTY_RENAME_FIELDS: RenameFields = {
  template: 'file',
  start: '1',
  padding: '3',
  find: '',
  replace: '',
  prefix: '',
  suffix: '',
  randomPrefix: '',
  randomLength: '8',
};

export function ruleOf(type: RenamePatternType, fields: RenameFields): RenameRule {
  switch (type) {
    case 'find-replace':
      return { type, find: fields.find, replace: fields.replace };
    case 'prefix':
      return { type, prefix: fields.prefix };
    case 'suffix':
      return { type, suffix: fields.suffix };
    case 'random':
      return { type, prefix: fields.randomPrefix, length: wholeNumber(fields.randomLength, 8, 4, 32) };
    case 'sequential': {
      const start = wholeNumber(fields.start, 0, 0, 999_999_999);
      return { type, template: fields.template, start, padding: wholeNumber(fields.padding, 1, 1, 10) };
    }
  }
}

function wholeNumber(text: string, fallback: number, min: number, max: number): number {
  const number = Number.parseInt(text, 10) || fallback;
  return Math.min(max, Math.max(min, number));
}

interface RenamePatternFormProps {
  type: RenamePatternType;
  fields: RenameFields;
  onTypeChange: (type: RenamePatternType) => void;
  onFieldsChange: (fields: RenameFields) => void;
}

export function RenamePatternForm({
  type,
  fields,
  onTypeChange,
  onFieldsChange,
}: RenamePatternFormProps): ReactElement {
  const { t } = useTranslation(['workspace', 'common']);
  const field = (name: keyof RenameFields, label: string, props: InputProps = {}) => (
    <Field label={label} className="min-w-0 flex-1">
      <Input
        value={fields[name]}
        onChange={(event) => onFieldsChange({ ...fields, [name]: event.target.value })}
        {...props}
      />
    </Field>
  );
  const number = (min: number, max?: number): InputProps => ({ type: 'number', min, max });

  return (
    <div className="flex flex-col gap-3">
      <Segmented
        value={type}
        onValueChange={onTypeChange}
        options={RENAME_PATTERN_TYPES.map(({ type, labelKey }) => ({ value: type, label: t(labelKey) }))}
        label={t('rename.descMulti')}
        className="*:flex-auto"
      />
      {/* A new element for each rule, so that its first field takes the focus. */}
      <div key={type} ref={focusFirstField} className="flex gap-2">
        {type === 'sequential' && (
          <>
            {field('template', t('common:label.name'), { placeholder: t('rename.namePlaceholder') })}
            {field('start', t('rename.start'), number(0))}
            {field('padding', t('rename.padding'), number(1, 10))}
          </>
        )}
        {type === 'find-replace' && (
          <>
            {field('find', t('rename.find'), { placeholder: t('rename.textToFind') })}
            {field('replace', t('rename.replacement'), { placeholder: t('rename.replacement') })}
          </>
        )}
        {type === 'prefix' &&
          field('prefix', t('rename.prefix'), { placeholder: t('rename.prefixPlaceholder') })}
        {type === 'suffix' &&
          field('suffix', t('rename.suffix'), { placeholder: t('rename.suffixPlaceholder') })}
        {type === 'random' && (
          <>
            {field('randomPrefix', t('rename.prefixOptional'), {
              placeholder: t('rename.prefixOptionalPlaceholder'),
            })}
            {field('randomLength', t('rename.randomLength'), number(4, 32))}
          </>
        )}
      </div>
    </div>
  );
}

/** A little later: the dialog, or the button that was clicked, takes the focus first. */
function focusFirstField(form: HTMLDivElement | null): (() => void) | undefined {
  const timer = setTimeout(() => {
    const field = form?.querySelector('input');
    // Who is typing already would lose the first letters.
    if (field !== document.activeElement) field?.select();
  }, 50);
  return () => clearTimeout(timer);
}
