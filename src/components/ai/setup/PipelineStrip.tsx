import { ArrowRight, CircleCheck, ClipboardList, Image, type LucideIcon } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type AiStep,
  aiSettingOrDefault,
  hasSeparateTextModel,
  modelSettingKey,
  STEP_KEYS,
} from '../../../lib/ai/providers/setting-keys';
import type { SettingsMap } from '../../../lib/settings/settings';
import { cn } from '../../ui/cn';

interface PipelineStripProps {
  settings: SettingsMap;
  selected: AiStep;
  onSelect: (step: AiStep) => void;
}

const LONGEST_NAME = 16;

/** The way from a picture to its texts. A step that has a model of its own can be chosen. */
export function PipelineStrip({ settings, selected, onSelect }: PipelineStripProps): ReactElement {
  const { t } = useTranslation('ai');
  const cellOf = (step: AiStep) => {
    const provider = aiSettingOrDefault(settings, STEP_KEYS[step].provider);
    const name = aiSettingOrDefault(settings, modelSettingKey(provider, step));
    return {
      detail: name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME - 2)}…` : name,
      isSelected: step === selected,
      onClick: () => onSelect(step),
    };
  };
  const arrow = <ArrowRight className="size-3.5 flex-none text-muted-foreground" aria-hidden />;

  return (
    <div className="flex items-center gap-2">
      <Cell
        icon={Image}
        label={t('pipeline.vision')}
        highlight="border-info bg-info/10"
        {...cellOf('vision')}
      />
      {arrow}
      <Cell
        icon={ClipboardList}
        label={t('pipeline.extract')}
        highlight="border-[#a371f7] bg-[#a371f7]/10"
        {...(hasSeparateTextModel(settings) ? cellOf('extract') : { detail: '—' })}
      />
      {arrow}
      <Cell icon={CircleCheck} label={t('pipeline.metadata')} detail={t('pipeline.output')} />
    </div>
  );
}

interface CellProps {
  icon: LucideIcon;
  label: string;
  detail: string;
  highlight?: string;
  isSelected?: boolean;
  onClick?: () => void;
}

function Cell({ icon: Icon, label, detail, highlight, isSelected, onClick }: CellProps): ReactElement {
  return (
    <button
      type="button"
      disabled={!onClick}
      aria-pressed={isSelected}
      onClick={onClick}
      className={cn(
        'flex min-w-0 flex-1 items-center gap-2.5 rounded-lg border px-3 py-2 text-start disabled:opacity-50',
        isSelected ? highlight : 'bg-card enabled:hover:bg-hover',
      )}
    >
      <Icon className="size-4 flex-none max-sm:hidden" aria-hidden />
      <span className="min-w-0">
        <span className="block font-medium">{label}</span>
        <span className="block min-h-lh truncate text-xs text-muted-foreground">{detail}</span>
      </span>
    </button>
  );
}
