import { Check, Minus } from 'lucide-react';
import {
  Checkbox as RadixCheckbox,
  RadioGroup as RadixRadioGroup,
  Slider as RadixSlider,
  Switch as RadixSwitch,
} from 'radix-ui';
import { type PointerEvent, type ReactElement, type ReactNode, useRef } from 'react';
import { cn } from './cn';

interface OnOffProps {
  onCheckedChange: (checked: boolean) => void;
  disabled?: boolean;
  /** Text beside it; clicking the text switches too. */
  children?: ReactNode;
  /** Accessible name when there is no text beside it. */
  label?: string;
  className?: string;
}

interface SwitchProps extends OnOffProps {
  checked: boolean;
}

/** For settings that take effect at once. */
export function Switch({
  checked,
  onCheckedChange,
  disabled,
  children,
  label,
  className,
}: SwitchProps): ReactElement {
  return withText(
    <RadixSwitch.Root
      className="switch"
      aria-label={label}
      checked={checked}
      onCheckedChange={onCheckedChange}
      disabled={disabled}
    >
      <RadixSwitch.Thumb className="switch-thumb" />
    </RadixSwitch.Root>,
    children,
    className,
  );
}

interface CheckboxProps extends OnOffProps {
  checked: boolean | 'indeterminate';
}

/** For ticking one or several things of a list. */
export function Checkbox({
  checked,
  onCheckedChange,
  disabled,
  children,
  label,
  className,
}: CheckboxProps): ReactElement {
  return withText(
    <RadixCheckbox.Root
      className="checkbox"
      aria-label={label}
      checked={checked}
      onCheckedChange={(next) => onCheckedChange(next === true)}
      disabled={disabled}
    >
      <RadixCheckbox.Indicator>{checked === 'indeterminate' ? <Minus /> : <Check />}</RadixCheckbox.Indicator>
    </RadixCheckbox.Root>,
    children,
    className,
  );
}

function withText(control: ReactElement, text: ReactNode, className: string | undefined): ReactElement {
  return text ? (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the first child
    <label className={cn('choice-label', className)}>
      {control}
      <span>{text}</span>
    </label>
  ) : (
    control
  );
}

interface SegmentedProps<Value extends string = string> {
  value: Value;
  onValueChange: (value: Value) => void;
  options: readonly { value: Value; label: ReactNode }[];
  /** Accessible name of the group. */
  label: string;
  size?: 'sm' | 'md';
  disabled?: boolean;
  className?: string;
}

/** A few choices side by side, exactly one of them chosen. */
export function Segmented<Value extends string = string>({
  value,
  onValueChange,
  options,
  label,
  size = 'md',
  disabled,
  className,
}: SegmentedProps<Value>): ReactElement {
  return (
    <RadixRadioGroup.Root
      className={cn('segmented', size === 'sm' && 'segmented-sm', className)}
      orientation="horizontal"
      aria-label={label}
      value={value}
      onValueChange={(next) => onValueChange(next as Value)}
      disabled={disabled}
    >
      {options.map((option) => (
        <RadixRadioGroup.Item key={option.value} className="segmented-item" value={option.value}>
          {option.label}
        </RadixRadioGroup.Item>
      ))}
    </RadixRadioGroup.Root>
  );
}

export interface SliderProps {
  value: number;
  /** On every move. */
  onValueChange: (value: number) => void;
  /** Once, when the thumb is let go. */
  onValueCommit?: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
  /** Accessible name. */
  label: string;
  disabled?: boolean;
  className?: string;
}

/** How far a finger moves that only taps. */
const TAP_PX = 10;

interface Press {
  x: number;
  y: number;
  /** The value before its first change. */
  before?: number;
  /** The finger went up or down first. The browser takes it only where the page can still scroll that way. */
  isScroll?: boolean;
}

/** Up and down belongs to the page: who scrolls with a finger that begins here changes nothing. */
export function Slider({
  value,
  onValueChange,
  onValueCommit,
  min = 0,
  max = 100,
  step = 1,
  label,
  disabled,
  className,
}: SliderProps): ReactElement {
  /** The page may not have drawn the last change yet, so `value` cannot tell what was there before. */
  const press = useRef<Press>({ x: 0, y: 0 });
  const goBackAfterScroll = (event: PointerEvent) => {
    const { before, isScroll } = press.current;
    // A mouse may have been pressed elsewhere, long after that finger.
    const wasScroll = event.type === 'pointercancel' || (isScroll && event.pointerType === 'touch');
    if (before === undefined || !wasScroll) return;
    // Else Radix would store what the finger has set.
    event.preventDefault();
    onValueChange(before);
    onValueCommit?.(before);
  };
  return (
    <RadixSlider.Root
      className={cn('slider', className)}
      style={{ touchAction: 'pan-y' }}
      onPointerDown={({ clientX: x, clientY: y }) => {
        press.current = { x, y };
      }}
      onPointerMove={({ clientX, clientY }) => {
        const { x, y } = press.current;
        const [aside, upOrDown] = [Math.abs(clientX - x), Math.abs(clientY - y)];
        if (Math.max(aside, upOrDown) > TAP_PX) press.current.isScroll ??= upOrDown > aside;
      }}
      onPointerUp={goBackAfterScroll}
      onPointerCancel={goBackAfterScroll}
      value={[value]}
      onValueChange={([next]) => {
        if (next === undefined) return;
        press.current.before ??= value;
        onValueChange(next);
      }}
      onValueCommit={([next]) => next !== undefined && onValueCommit?.(next)}
      min={min}
      max={max}
      step={step}
      disabled={disabled}
    >
      <RadixSlider.Track className="slider-track">
        <RadixSlider.Range className="slider-range" />
      </RadixSlider.Track>
      <RadixSlider.Thumb className="slider-thumb" aria-label={label} />
    </RadixSlider.Root>
  );
}
