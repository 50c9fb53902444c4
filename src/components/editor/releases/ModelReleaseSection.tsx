import type { ReactElement } from 'react';
import type { ReleaseChoices } from '../../../../common/library/writable-metadata';
import { useAgencyEnabled } from '../../../lib/settings/settings';
import { FlagCheckbox } from '../fields/ContentFlagBoxes';
import { AdobeReleasePicker, GettyReleasePicker, ShutterstockReleasePicker } from './agency-pickers';

interface ModelReleaseSectionProps {
  values: ReleaseChoices;
  /** Fields on which several files differ. */
  mixed?: ReadonlySet<string>;
  onEdit: (changes: Partial<ReleaseChoices>) => void;
  disabled?: boolean;
}

/**
 * Which releases cover the people in a picture. The lists are read only once their pickers are shown: for that of Adobe
 * its website is opened. What was chosen for an agency outlasts that it is switched off.
 */
export function ModelReleaseSection({
  values,
  mixed,
  onEdit,
  disabled,
}: ModelReleaseSectionProps): ReactElement {
  const isMixed = mixed?.has('modelRelease');
  const { adobe, shutter, getty } = useAgencyEnabled();
  return (
    <div className="flex flex-col gap-1.5">
      <FlagCheckbox
        label="Attach Model Release:"
        checked={values.modelRelease}
        mixed={isMixed}
        disabled={disabled}
        onChange={(modelRelease) => onEdit({ modelRelease })}
      />
      {values.modelRelease && !isMixed && (
        <>
          {adobe && (
            <AdobeReleasePicker
              value={values.adobeReleaseTitles}
              mixed={mixed?.has('adobeReleaseTitles')}
              disabled={disabled}
              onChange={(adobeReleaseTitles) => onEdit({ adobeReleaseTitles })}
            />
          )}
          {shutter && (
            <ShutterstockReleasePicker
              value={values.shutterReleases}
              mixed={mixed?.has('shutterReleases')}
              disabled={disabled}
              onChange={(shutterReleases) => onEdit({ shutterReleases })}
            />
          )}
          {getty && (
            <>
              <GettyReleasePicker
                value={values.gettyReleaseDocs}
                mixed={mixed?.has('gettyReleaseDocs')}
                disabled={disabled}
                onChange={(gettyReleaseDocs) => onEdit({ gettyReleaseDocs })}
              />
              <p className="text-xs text-muted-foreground">
                Getty takes one release per person, each with that person's own date of birth — tick everyone
                in the shot.
              </p>
            </>
          )}
        </>
      )}
    </div>
  );
}
