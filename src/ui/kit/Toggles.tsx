/*
 * Wraps the Base UI switch, checkbox and radio group in one look. None of them keeps its own
 * state: they show the value they are given and report a wanted change through onChange, so a
 * caller that does not pass the new value back sees nothing move. The controls all go through one
 * helper, which puts words beside them and makes those words clickable.
 */
import { Checkbox as BaseCheckbox } from '@base-ui/react/checkbox';
import { Radio } from '@base-ui/react/radio';
import { RadioGroup as BaseRadioGroup } from '@base-ui/react/radio-group';
import { Switch as BaseSwitch } from '@base-ui/react/switch';
import { Check, Minus } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from './classNames.ts';
import styles from './Toggles.module.css';

/**
 * Shared by the switch and the checkbox. Without a label, ariaLabel is what gives the control a
 * name for screen readers.
 */
interface ToggleProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** Stands beside the control and can be clicked as well. */
  label?: ReactNode;
  /** Names a control without a label. */
  ariaLabel?: string;
  disabled?: boolean;
  testId?: string;
}

/** For what takes effect at once. */
export function Switch({ checked, onChange, label, ariaLabel, disabled = false, testId }: ToggleProps) {
  // The handler passes on the new state alone, because the library also hands over details of the
  // event that callers are not meant to depend on.
  return (
    <Labelled label={label} disabled={disabled}>
      <BaseSwitch.Root
        checked={checked}
        onCheckedChange={next => onChange(next)}
        disabled={disabled}
        aria-label={ariaLabel}
        data-testid={testId}
        className={styles.switch}
      >
        <BaseSwitch.Thumb className={styles.thumb} />
      </BaseSwitch.Root>
    </Labelled>
  );
}

export interface CheckboxProps extends ToggleProps {
  /** Some of the things it stands for are chosen. */
  indeterminate?: boolean;
}

/**
 * The mixed state goes before the checked one when the icon is picked: with both set, the minus is
 * shown and not the check mark. It is purely an input, so the caller works it out anew after each
 * change.
 */
export function Checkbox({
  checked,
  onChange,
  label,
  ariaLabel,
  disabled = false,
  indeterminate = false,
  testId,
}: CheckboxProps) {
  return (
    <Labelled label={label} disabled={disabled}>
      <BaseCheckbox.Root
        checked={checked}
        indeterminate={indeterminate}
        onCheckedChange={next => onChange(next)}
        disabled={disabled}
        aria-label={ariaLabel}
        data-testid={testId}
        className={styles.checkbox}
      >
        <BaseCheckbox.Indicator>
          {indeterminate ? <Minus size={12} strokeWidth={3} /> : <Check size={12} strokeWidth={3} />}
        </BaseCheckbox.Indicator>
      </BaseCheckbox.Root>
    </Labelled>
  );
}

export interface RadioGroupProps<Value extends string> {
  /**
   * Values must be unique, as they serve as React keys and tell the radios apart. Options are
   * disabled one by one; there is no switch for the whole group.
   */
  options: readonly { value: Value; label: ReactNode; disabled?: boolean }[];
  value: Value;
  onChange: (value: Value) => void;
  ariaLabel: string;
  testId?: string;
}

export function RadioGroup<Value extends string>({
  options,
  value,
  onChange,
  ariaLabel,
  testId,
}: RadioGroupProps<Value>) {
  // The group holds the selected value and the radios only carry their own, so a value that no
  // option has leaves them all empty.
  return (
    <BaseRadioGroup<Value>
      value={value}
      onValueChange={next => onChange(next)}
      aria-label={ariaLabel}
      data-testid={testId}
      className={styles.group}
    >
      {options.map(option => (
        <Labelled key={option.value} label={option.label} disabled={option.disabled}>
          <Radio.Root value={option.value} disabled={option.disabled} className={styles.radio}>
            <Radio.Indicator className={styles.dot} />
          </Radio.Root>
        </Labelled>
      ))}
    </BaseRadioGroup>
  );
}

/**
 * Wraps the control in the label element itself, which is why a click on the words reaches it
 * without any id to tie the two together. The disabled flag only changes the looks here; the
 * control has to be disabled by its own prop as well.
 */
function Labelled({
  label,
  disabled,
  children,
}: {
  label?: ReactNode;
  disabled?: boolean;
  children: ReactNode;
}) {
  // An empty string counts as no label too: the control is then returned bare, without a wrapper
  // that would take up space.
  if (!label) return children;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child.
    <label className={classNames(styles.labelled, disabled && styles.disabled)}>
      {children}
      <span className={styles.label}>{label}</span>
    </label>
  );
}
