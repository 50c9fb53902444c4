import { type ReactElement, useState } from 'react';
import { useSettings } from '../../../lib/settings/settings';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { LabelledTextField } from '../LabelledTextField';
import { type CreatorIdentity, creatorIn, storeCreator } from '../state/creator';
import { useReleaseManager } from '../state/manager';
import { DialogNotice } from './DialogNotice';
import { SignaturePad } from './SignaturePad';

/** Lives only while it is open, and so always starts from the stored settings. */
export function CreatorIdentityDialog(): ReactElement {
  const { store } = useReleaseManager();
  const { settings, updateSetting } = useSettings();
  const [creator, setCreator] = useState(() => creatorIn(settings));
  const [isSaving, setSaving] = useState(false);
  // Over the other dialog it has come up by itself, and the notice says why.
  const [wasAskedFor] = useState(store.get().generateOpen);

  const bind = (name: keyof CreatorIdentity) => ({
    value: creator[name],
    onChange: (value: string) => setCreator((before) => ({ ...before, [name]: value })),
  });
  const close = () => store.set({ creatorOpen: false });
  const saveCreator = async () => {
    setSaving(true);
    await storeCreator(creator, updateSetting);
    store.set({ creatorOpen: false, notice: null });
  };

  return (
    <Dialog
      open
      width={560}
      title="Creator identity"
      description="Printed on every release you generate."
      onClose={close}
    >
      <DialogBody className="flex flex-col gap-3">
        <div className="grid grid-cols-2 gap-3">
          <LabelledTextField label="Full legal name" required {...bind('name')} />
          <LabelledTextField label="Contact email" required {...bind('email')} />
          <LabelledTextField
            label="Default shoot country"
            placeholder="Pre-fills the generate dialog"
            {...bind('defaultShootCountry')}
          />
          <LabelledTextField label="Release version" {...bind('versionMarker')} />
        </div>
        <div className="flex flex-col gap-1">
          <span className="text-sm text-muted-foreground">Signature</span>
          <SignaturePad label="Signature" {...bind('signaturePath')} />
        </div>
        <p className="text-sm text-muted-foreground">
          The release states that the Creator is a data controller whose contact information was provided to
          the model — so this email appears in the document footer. Your signature is drawn once and applied
          to every release you generate; draw a new one to replace it. The version marker identifies the
          release type and carries no agency name.
        </p>
      </DialogBody>
      <DialogNotice alsoEarlier={wasAskedFor} />
      <DialogFooter>
        <Button onClick={close}>Cancel</Button>
        <Button
          variant="primary"
          busy={isSaving}
          disabled={!creator.name.trim() || !creator.email.trim()}
          onClick={() => void saveCreator()}
        >
          Save
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
