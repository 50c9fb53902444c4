import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '../../../../common/local-time';
import type {
  FilenameAnswer,
  GenerationRequest,
  ReleaseFormat,
} from '../../../../common/releases/generation';
import type { ReleaseModel, ReleaseModelSummary } from '../../../../common/releases/models';
import { fetchReleaseFilename } from '../../../lib/releases/library';
import { needsGuardian } from '../../../lib/releases/model-rules';
import { useSettings } from '../../../lib/settings/settings';
import { Button } from '../../ui/button';
import { Segmented } from '../../ui/choices';
import { cn } from '../../ui/cn';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { LabelledTextField } from '../LabelledTextField';
import { creatorIn } from '../state/creator';
import { useManaged, useReleaseManager } from '../state/manager';
import { DialogNotice } from './DialogNotice';
import { SignaturePad } from './SignaturePad';

const DEFAULT_RELEASE_PURPOSE = 'Portrait';
const FORMATS = [
  { value: 'jpg', label: 'JPG' },
  { value: 'pdf', label: 'PDF' },
] as const;

/** What stays the same from one model of a shoot to the next. */
interface Kept {
  /** Until one is typed, the creator's default. */
  shootCountry?: string;
  format: ReleaseFormat;
}

export function GenerateReleaseDialog(): ReactElement | null {
  const [kept, setKept] = useState<Kept>({ format: 'jpg' });
  const isOpen = useManaged('generateOpen');
  const selectedId = useManaged('selectedId');
  const model = useManaged('models')?.find(({ id }) => id === selectedId);
  return isOpen && model ? <OpenDialog model={model} kept={kept} onKeep={setKept} /> : null;
}

interface OpenDialogProps {
  model: ReleaseModelSummary;
  kept: Kept;
  onKeep: (kept: Kept) => void;
}

function OpenDialog({ model, kept, onKeep }: OpenDialogProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { store, save, preview, generate } = useReleaseManager();
  const generating = useManaged('generating');
  const detail = useManaged('detail')?.model;
  const stored = detail?.id === model.id ? detail : undefined;
  const { defaultShootCountry } = creatorIn(useSettings().settings);
  const [purpose, setPurpose] = useState(DEFAULT_RELEASE_PURPOSE);
  const [shootDate, setShootDate] = useState(() => localDay(new Date()));
  const [shootStateProvince, setShootStateProvince] = useState('');
  const { format, shootCountry = defaultShootCountry } = kept;
  const request: GenerationRequest = {
    modelIds: [model.id],
    purpose,
    shootDate,
    shootCountry,
    shootStateProvince,
    format,
  };
  const { fileName, taken } = useReleaseFilenamePreview(model, request);
  const isReady =
    !model.missingField && model.hasSignature && purpose.trim() !== '' && shootDate !== '' && !taken;
  const close = () => store.set({ generateOpen: false });

  return (
    <Dialog open width={560} title="Generate release" onClose={close}>
      <DialogBody className="flex flex-col gap-3">
        <fieldset className="grid grid-cols-2 gap-3">
          <legend className="mb-2 font-medium">Shoot</legend>
          <LabelledTextField label="Purpose / description" required value={purpose} onChange={setPurpose} />
          <LabelledTextField
            label="Shoot date"
            required
            type="date"
            value={shootDate}
            onChange={setShootDate}
          />
          <LabelledTextField
            label="Shoot country"
            value={shootCountry}
            onChange={(next) => onKeep({ format, shootCountry: next })}
          />
          <LabelledTextField
            label="Shoot state/province"
            value={shootStateProvince}
            onChange={setShootStateProvince}
          />
        </fieldset>
        <div className="flex flex-col gap-1 border-t pt-3 text-sm">
          <p className="text-muted-foreground">
            Model: <span className="text-base font-medium text-foreground">{model.fullLegalName}</span>
          </p>
          <p className="text-muted-foreground">Signature:</p>
          <SignaturePad
            label="Signature"
            value={stored?.signaturePath}
            onChange={(signaturePath) => void save(model.id, { signaturePath })}
          />
          {/* As high before as after: the pad must not move under the pen between two strokes. */}
          <p className={cn('min-h-[2lh]', model.hasSignature ? 'text-muted-foreground' : 'text-warning')}>
            {model.hasSignature
              ? 'Signed — generating this release clears it, so the next shoot starts from an empty surface.'
              : 'Not signed yet — Generate stays unavailable until the model signs.'}
          </p>
          <SignerHint model={stored} />
          {model.missingField && (
            <p className="text-warning">
              This model has no {model.missingField} recorded.{' '}
              {model.missingField === 'date of birth' && t('release.birthDateNeeded')}
            </p>
          )}
        </div>
        <div className="flex min-h-12 items-center gap-3 border-t pt-3 text-sm">
          <span className="text-muted-foreground">Format</span>
          <Segmented
            label="Format"
            options={FORMATS}
            value={format}
            onValueChange={(next) => onKeep({ ...kept, format: next })}
          />
          {fileName && (
            <div className="min-w-0 flex-1 wrap-anywhere">
              <span className="text-muted-foreground">Will save as</span> {fileName}
              {taken && <p className="text-warning">This file already exists</p>}
            </div>
          )}
        </div>
      </DialogBody>
      <DialogNotice />
      <DialogFooter>
        <Button onClick={close}>Cancel</Button>
        <Button disabled={!isReady || generating} onClick={() => void preview(request)}>
          Preview
        </Button>
        <Button
          variant="primary"
          disabled={!isReady}
          busy={generating}
          onClick={() => void generate(request)}
        >
          Generate
        </Button>
      </DialogFooter>
    </Dialog>
  );
}

/** The day of the signature counts, not that of the shoot: who has come of age signs for earlier pictures, too. */
function SignerHint({ model }: { model?: ReleaseModel }): ReactElement {
  if (!model || !needsGuardian(model.dateOfBirth, localDay(new Date()))) {
    return (
      <p className="text-muted-foreground">
        Hand the device to the model so they sign for themselves — a signature drawn by the photographer is
        not the model's.
      </p>
    );
  }
  return (
    <p className="text-warning">
      The model is under 18: hand the device to a parent or guardian, who signs for them.
      {!model.guardianName.trim() &&
        ' First enter their name under Guardian, and their address under Contact.'}
    </p>
  );
}

const UNNAMED: FilenameAnswer = { fileName: '', taken: false };
const ASK_AFTER_MS = 200;

/** Without an answer the clash is left to the server, which tests it again anyway. */
function useReleaseFilenamePreview(
  { id }: ReleaseModelSummary,
  { purpose, shootDate, format }: GenerationRequest,
): FilenameAnswer {
  const [name, setName] = useState(UNNAMED);
  useEffect(() => {
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const answer = await fetchReleaseFilename({ modelId: String(id), purpose, shootDate, format });
      if (isCurrent) setName(answer.ok ? answer.body : UNNAMED);
    }, ASK_AFTER_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [id, purpose, shootDate, format]);
  return name;
}
