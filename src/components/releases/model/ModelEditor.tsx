import { FolderOpen } from 'lucide-react';
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelDetailAnswer, ModelFields } from '../../../../common/releases/models';
import { isBirthDate } from '../../../../common/releases/release-date';
import { modelPhotoUrl } from '../../../lib/releases/library';
import { needsGuardian } from '../../../lib/releases/model-rules';
import { useDeveloperMode } from '../../shell/developer-mode';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { ScrollArea } from '../../ui/display';
import { LabelledTextField } from '../LabelledTextField';
import { useManaged, useReleaseManager } from '../state/manager';
import { EthnicityPicker, GenderSelect } from './model-fields';
import { PortraitField } from './PortraitField';
import { SignedReleaseRow } from './SignedReleaseRow';

type TextField = {
  [Name in keyof ModelFields]: ModelFields[Name] extends string ? Name : never;
}[keyof ModelFields];

const FIELD_GRID = 'grid grid-cols-[repeat(auto-fit,minmax(max(10rem,40%),1fr))] gap-3';

/** One instance for each model. Every change is saved by itself, and no answer undoes what was typed since. */
export function ModelEditor({ model, releases, folder }: ModelDetailAnswer): ReactElement {
  const { t } = useTranslation('workspace');
  const manager = useReleaseManager();
  const photoVersion = useManaged('photoVersion');
  const refreshing = useManaged('refreshing');
  const isDeveloper = useDeveloperMode().enabled;
  const [edited, setEdited] = useState(() => manager.unsavedOf(model.id));
  const copy = { ...model, ...edited };
  const nameField = useRef<HTMLInputElement>(null);

  useEffect(() => {
    if (manager.store.get().addedId !== model.id) return;
    manager.store.set({ addedId: null });
    nameField.current?.select();
  }, [manager, model.id]);

  const edit = (patch: Partial<ModelFields>) => {
    setEdited((before) => ({ ...before, ...patch }));
    manager.edit(model.id, patch);
  };
  const bind = (name: TextField) => ({
    value: copy[name],
    onChange: (value: string) => edit({ [name]: value }),
  });
  const finishName = () => {
    void manager.flush();
    // The library keeps no model without a name, so the stored one is shown again.
    if (!copy.fullLegalName.trim()) setEdited(({ fullLegalName: _, ...others }) => others);
  };
  const hasGuardian = copy.guardianEnabled || needsGuardian(copy.dateOfBirth, releases[0]?.shootDate ?? '');

  return (
    <>
      {/* In a narrow panel the buttons go below the name, which would be cut off. */}
      <div className="flex flex-none flex-wrap items-center justify-end gap-x-2 gap-y-1 border-b px-4 py-1.5">
        <h2 className="min-w-0 flex-auto truncate">
          <span className="text-muted-foreground">Model releases / </span>
          <span className="font-medium">{copy.fullLegalName}</span>
        </h2>
        <div className="flex flex-wrap justify-end gap-x-2 gap-y-1">
          <Button size="sm" onClick={() => manager.store.set({ importOpen: true })}>
            Import existing release
          </Button>
          {isDeveloper && (
            <Button size="sm" variant="primary" onClick={() => manager.store.set({ generateOpen: true })}>
              Generate release
            </Button>
          )}
          <Button
            size="sm"
            variant="ghost"
            className="text-destructive"
            onClick={() => manager.store.set({ pendingDelete: model })}
          >
            Delete
          </Button>
        </div>
      </div>
      <ScrollArea className="flex-1">
        <div className="mx-auto flex max-w-4xl flex-col gap-4 p-4">
          <div className="flex flex-wrap gap-4">
            <div className="flex min-w-0 flex-[1_1_14rem] flex-col gap-4">
              <Section title="Model">
                <div className={FIELD_GRID}>
                  <LabelledTextField
                    ref={nameField}
                    label="Full legal name"
                    required
                    {...bind('fullLegalName')}
                    onBlur={finishName}
                    onKeyDown={({ key, nativeEvent }) =>
                      key === 'Enter' && !nativeEvent.isComposing && finishName()
                    }
                  />
                  <LabelledTextField
                    label="Date of birth"
                    required
                    placeholder="YYYY-MM-DD"
                    {...bind('dateOfBirth')}
                  />
                </div>
                {copy.dateOfBirth.trim() !== '' && !isBirthDate(copy.dateOfBirth) && (
                  <p className="text-sm text-warning">{t('release.birthDateNeeded')}</p>
                )}
                <GenderSelect gender={copy.gender} genderOther={copy.genderOther} onChange={edit} />
                <EthnicityPicker value={copy.ethnicities} onChange={(ethnicities) => edit({ ethnicities })} />
                <LabelledTextField
                  label="Additional descriptive text"
                  addition="Optional, printed in the Voluntary section"
                  placeholder="Anything the model volunteers"
                  {...bind('additionalDescriptiveText')}
                />
              </Section>
              <Section title="Guardian" isAmber={hasGuardian}>
                <p className={cn('text-sm', hasGuardian ? 'text-warning' : 'text-muted-foreground')}>
                  {hasGuardian
                    ? 'The model was under age at the shoot date, so a guardian applies here. Still optional — nothing is blocked if it stays empty.'
                    : 'Leave empty for an adult model. The release prints a guardian line either way.'}
                </p>
                <div className={FIELD_GRID}>
                  <LabelledTextField label="Guardian full legal name" {...bind('guardianName')} />
                  <LabelledTextField
                    label="Relationship to model"
                    placeholder="e.g. Mother"
                    {...bind('guardianRelationship')}
                  />
                </div>
              </Section>
            </div>
            <div className="flex w-[168px] flex-none flex-col gap-2">
              <PortraitField
                src={modelPhotoUrl(model.id, model.profileImage, photoVersion)}
                onPick={(dataUri) => void manager.pickImage(model.id, dataUri)}
                onRemove={() => void manager.save(model.id, { profileImage: '' })}
              />
              <Button size="sm" onClick={() => void manager.openFolder(folder)}>
                <FolderOpen />
                Open folder
              </Button>
            </div>
          </div>
          <Section
            title="Contact"
            beside={
              hasGuardian && <span className="text-sm text-warning">— the guardian's, when one is set</span>
            }
          >
            <div className={FIELD_GRID}>
              <LabelledTextField label="Residence address" className="col-span-full" {...bind('address')} />
              <LabelledTextField label="Town / city" {...bind('town')} />
              <LabelledTextField label="Country" {...bind('country')} />
              <LabelledTextField label="Phone" {...bind('phone')} />
              <LabelledTextField label="Email" {...bind('email')} />
            </div>
          </Section>
          <Section
            title="Signed releases"
            beside={
              <Button
                size="sm"
                className="ms-auto"
                disabled={refreshing}
                onClick={() => void manager.refresh()}
              >
                {refreshing ? 'Refreshing…' : 'Refresh'}
              </Button>
            }
          >
            {releases.length === 0 && (
              <p className="text-muted-foreground">No release yet. Import a signed release for this model.</p>
            )}
            {releases.map((release) => (
              <SignedReleaseRow
                key={release.id}
                release={release}
                folder={folder}
                onToggle={(enabled) => void manager.toggle(release, enabled)}
              />
            ))}
          </Section>
        </div>
      </ScrollArea>
    </>
  );
}

interface SectionProps {
  title: string;
  beside?: ReactNode;
  isAmber?: boolean;
  children: ReactNode;
}

function Section({ title, beside, isAmber, children }: SectionProps): ReactElement {
  return (
    <section
      className={cn(
        'flex flex-col gap-3 rounded-lg border p-3',
        isAmber ? 'border-warning/50 bg-warning/10' : 'bg-card',
      )}
    >
      <div className="flex items-center gap-1.5">
        <h3 className="font-semibold">{title}</h3>
        {beside}
      </div>
      {children}
    </section>
  );
}
