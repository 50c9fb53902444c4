import { type ReactElement, useRef, useState } from 'react';
import { importSizeError, type ReleaseModel } from '../../../../common/releases/models';
import { readFileAsDataUri } from '../../../lib/releases/data-uri';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { FieldLabel, LabelledTextField } from '../LabelledTextField';
import { useManaged, useReleaseManager } from '../state/manager';
import { DialogNotice } from './DialogNotice';

const RELEASE_IMPORT_TYPES = new Map([
  ['pdf', 'application/pdf'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['png', 'image/png'],
]);
const RELEASE_IMPORT_ACCEPT = [...RELEASE_IMPORT_TYPES.keys()].map((extension) => `.${extension}`).join(',');
const RELEASE_IMPORT_LABEL = 'PDF, JPG or PNG';

const TERMS = [
  { isEnhanced: true, label: "Yes — Getty's enhanced release" },
  { isEnhanced: false, label: 'No — a standard release' },
];

/** Lives only while it is open, so that no answer is carried over to the next document. */
export function ImportReleaseDialog({ model }: { model: ReleaseModel }): ReactElement {
  const { store, importRelease } = useReleaseManager();
  const importing = useManaged('importing');
  const { dataUri, error, choose } = useChosenDocument();
  const [texts, setTexts] = useState({ purpose: '', shootDate: '', dateSigned: '', shootCountry: '' });
  const [enhanced, setEnhanced] = useState<boolean>();

  const bind = (name: keyof typeof texts) => ({
    value: texts[name],
    onChange: (value: string) => setTexts({ ...texts, [name]: value }),
  });
  const missing = [
    !dataUri && 'a file',
    !texts.purpose.trim() && 'a purpose',
    !texts.shootDate && 'a shoot date',
    enhanced === undefined && "whether this is Getty's enhanced release",
  ].filter(Boolean);
  const close = () => store.set({ importOpen: false });
  const submit = () => {
    if (!dataUri || enhanced === undefined) return;
    void importRelease(model.id, {
      dataUri,
      purpose: texts.purpose.trim(),
      shootDate: texts.shootDate,
      shootCountry: texts.shootCountry.trim(),
      dateSigned: texts.dateSigned.trim(),
      enhanced,
    });
  };

  return (
    <Dialog
      open
      width={560}
      title="Import existing release"
      description={`Bring a release that ${model.fullLegalName} has already signed into their profile. The file is copied; the original stays where it is.`}
      onClose={close}
    >
      <DialogBody className="flex flex-col gap-3">
        <Field
          label={<FieldLabel label="Release document" required addition={RELEASE_IMPORT_LABEL} />}
          error={error}
        >
          <input
            type="file"
            aria-label="Release document"
            accept={RELEASE_IMPORT_ACCEPT}
            className="rounded-md text-muted-foreground file:me-3 file:h-7 file:rounded-md file:bg-secondary file:px-3 file:text-secondary-foreground"
            onChange={({ target }) => void choose(target.files?.[0])}
          />
        </Field>
        <LabelledTextField
          label="Purpose / description"
          required
          addition="becomes part of the filename"
          {...bind('purpose')}
        />
        <div className="grid grid-cols-3 gap-3">
          <LabelledTextField label="Shoot date" required type="date" {...bind('shootDate')} />
          <LabelledTextField label="Date signed" placeholder="YYYY-MM-DD" {...bind('dateSigned')} />
          <LabelledTextField label="Shoot country" {...bind('shootCountry')} />
        </div>
        <fieldset className="flex flex-col gap-2 rounded-md border px-3 pt-1 pb-3">
          <legend className="px-1 font-medium">
            <FieldLabel label="Terms" required />
          </legend>
          <p className="text-sm text-muted-foreground [&>b]:text-foreground">
            Is this Getty Images' <b>enhanced</b> model release? It permits use of the images to{' '}
            <b>train machine-learning and AI models</b> and has the model waive rights over their{' '}
            <b>biometric data</b>. A release without those two clauses is a standard one. Getty is told this
            about every release, so the answer has to match what {model.fullLegalName} actually signed.
          </p>
          {TERMS.map(({ isEnhanced, label }) => (
            <label key={label} className="flex items-center gap-2">
              <input
                type="radio"
                name="release-terms"
                className="accent-primary"
                checked={enhanced === isEnhanced}
                onChange={() => setEnhanced(isEnhanced)}
              />
              {label}
            </label>
          ))}
        </fieldset>
      </DialogBody>
      <DialogNotice />
      <DialogFooter note={missing.length > 0 && `Still needed: ${missing.join(', ')}`}>
        <Button onClick={close}>Cancel</Button>
        <Button variant="primary" disabled={missing.length > 0} busy={importing} onClick={submit}>
          {importing ? 'Importing…' : 'Import'}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}

function useChosenDocument() {
  const [read, setRead] = useState<{ dataUri?: string; error?: string }>({});
  const chosen = useRef<File>(undefined);

  async function choose(file?: File): Promise<void> {
    chosen.current = file;
    setRead({});
    if (!file) return;
    const type = RELEASE_IMPORT_TYPES.get(file.name.split('.').at(-1)?.toLowerCase() ?? '');
    if (!type) return setRead({ error: `Only ${RELEASE_IMPORT_LABEL} can be imported` });
    const error = importSizeError(file.size);
    if (error) return setRead({ error });
    // The type that the file brings is the system's, which another program may have changed.
    const dataUri = await readFileAsDataUri(new Blob([file], { type })).catch(() => '');
    // A large file may be read later than the one that was chosen in its place.
    if (chosen.current === file) setRead(dataUri ? { dataUri } : { error: 'Could not read that file' });
  }
  return { ...read, choose };
}
