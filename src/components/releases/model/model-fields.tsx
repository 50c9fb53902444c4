import { X } from 'lucide-react';
import { type ReactElement, useRef, useState } from 'react';
import { GENDER_OTHERS, type ModelFields } from '../../../../common/releases/models';
import { ETHNICITY_OPTIONS, suggestEthnicities } from '../../../lib/releases/ethnicities';
import { Button } from '../../ui/button';
import { Field, Input } from '../../ui/field';
import { Select } from '../../ui/select';
import { FieldLabel } from '../LabelledTextField';

const GENDERS = [
  { value: '', label: '—' },
  { value: 'Male', label: 'Male' },
  { value: 'Female', label: 'Female' },
  { value: GENDER_OTHERS, label: 'Others — type your own…' },
];

type Gender = Pick<ModelFields, 'gender' | 'genderOther'>;

export function GenderSelect({
  gender,
  genderOther,
  onChange,
}: Gender & { onChange: (gender: Gender) => void }): ReactElement {
  return (
    <div className="flex flex-col gap-1.5">
      <Field label="Sex / gender identity">
        <Select
          value={gender}
          options={GENDERS}
          onValueChange={(next) =>
            onChange({ gender: next, genderOther: next === GENDER_OTHERS ? genderOther : '' })
          }
        />
      </Field>
      {gender === GENDER_OTHERS && (
        <Input
          aria-label="Gender, own wording"
          placeholder="Type the wording to print"
          value={genderOther}
          onChange={(event) => onChange({ gender, genderOther: event.target.value })}
        />
      )}
    </div>
  );
}

interface EthnicityPickerProps {
  value: readonly string[];
  onChange: (value: string[]) => void;
}

/** Getty takes only its own words, so nothing else can be entered. */
export function EthnicityPicker({ value, onChange }: EthnicityPickerProps): ReactElement {
  const [query, setQuery] = useState('');
  const input = useRef<HTMLInputElement>(null);
  const add = (option: string) => {
    onChange([...value, option]);
    setQuery('');
    input.current?.focus();
  };
  return (
    <div className="flex flex-col gap-1">
      <span className="text-sm text-muted-foreground">
        <FieldLabel label="Race / ethnicity" addition="Getty's list, search to filter" />
      </span>
      <div className="flex flex-wrap gap-1 empty:hidden">
        {value.map((chosen) => (
          <span key={chosen} className="flex h-5.5 items-center rounded-md bg-secondary ps-2 text-sm">
            {chosen}
            <button
              type="button"
              aria-label={`Remove ${chosen}`}
              className="self-stretch px-1.5 opacity-70 hover:opacity-100"
              onClick={() => onChange(value.filter((other) => other !== chosen))}
            >
              <X size={12} aria-hidden />
            </button>
          </span>
        ))}
      </div>
      <Input
        ref={input}
        aria-label="Race / ethnicity"
        placeholder={`Type to search ${ETHNICITY_OPTIONS.length} values…`}
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      <div className="flex flex-col rounded-md border p-1 empty:hidden">
        {suggestEthnicities(query, value).map((option) => (
          <Button
            key={option}
            size="sm"
            variant="ghost"
            className="justify-start"
            onClick={() => add(option)}
          >
            {option}
          </Button>
        ))}
      </div>
    </div>
  );
}
