import { Copy } from 'lucide-react';
import { type ReactElement, type ReactNode, useId } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../ui/button';
import { AutoGrowTextArea } from './AutoGrowTextArea';
import { KeywordFields, type KeywordFieldsProps } from './KeywordFields';
import { ShootDateIndicator } from './ShootDateIndicator';

interface MetadataTextFieldsProps extends KeywordFieldsProps {
  title: string;
  description: string;
  onTitleChange: (title: string) => void;
  onDescriptionChange: (description: string) => void;
  /** What a field says while it is empty for a good reason: the files differ. */
  titlePlaceholder?: string;
  descriptionPlaceholder?: string;
  /** `overwriteAll` also replaces titles that hold a text. */
  onCopyDescriptionToTitle: (overwriteAll: boolean) => void;
  /** The file whose shoot date is shown. */
  filePath?: string;
}

/** Title, description and keywords. The editor around them keeps the values and decides when to save. */
export function MetadataTextFields({
  title,
  description,
  onTitleChange,
  onDescriptionChange,
  titlePlaceholder,
  descriptionPlaceholder,
  onCopyDescriptionToTitle,
  filePath,
  ...keywordFields
}: MetadataTextFieldsProps): ReactElement {
  const { t } = useTranslation('workspace');
  const id = useId();
  const { disabled, onSave } = keywordFields;
  return (
    <>
      <div className="flex flex-col gap-1">
        <LabelLine htmlFor={`${id}-title`} label={t('metadata.title')} text={title} />
        <AutoGrowTextArea
          id={`${id}-title`}
          minHeight={28}
          isRequired={titlePlaceholder === undefined}
          placeholder={titlePlaceholder ?? t('metadata.titlePlaceholder')}
          value={title}
          onValueChange={onTitleChange}
          onLeave={onSave}
          disabled={disabled}
        />
      </div>
      <div className="flex flex-col gap-1">
        <LabelLine htmlFor={`${id}-description`} label={t('metadata.description')} text={description}>
          <IconButton
            size="sm"
            label={t('metadata.copyDescriptionToTitle')}
            disabled={disabled}
            // Who types through a whole shoot goes from text to text with Tab.
            tabIndex={-1}
            onClick={(event) => onCopyDescriptionToTitle(event.ctrlKey || event.metaKey)}
          >
            <Copy />
          </IconButton>
        </LabelLine>
        <AutoGrowTextArea
          id={`${id}-description`}
          isRequired={descriptionPlaceholder === undefined}
          placeholder={descriptionPlaceholder ?? t('metadata.descPlaceholder')}
          value={description}
          onValueChange={onDescriptionChange}
          onLeave={onSave}
          disabled={disabled}
        />
        {filePath && (
          // Its room is there before its text, or a click meant for what lies below would miss.
          <div className="min-h-(--text-xs--line-height)">
            <ShootDateIndicator filePath={filePath} />
          </div>
        )}
      </div>
      <KeywordFields {...keywordFields} />
    </>
  );
}

interface LabelLineProps {
  htmlFor: string;
  label: string;
  /** What is counted: characters, then words. */
  text: string;
  children?: ReactNode;
}

function LabelLine({ htmlFor, label, text, children }: LabelLineProps): ReactElement {
  const words = text.match(/\S+/g)?.length ?? 0;
  return (
    <div className="flex min-h-6 items-center gap-1">
      <label htmlFor={htmlFor} className="flex-none text-sm text-muted-foreground">
        {label}
      </label>
      {children}
      <span className="ms-auto flex-none ps-2 text-xs text-muted-foreground tabular-nums">
        {text.length} | {words}
      </span>
    </div>
  );
}
