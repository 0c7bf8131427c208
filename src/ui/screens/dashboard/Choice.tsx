/*
 * Draws a group of small buttons from a list of options and marks as pressed the one that holds
 * the current value.
 */
import { Button } from '../../kit/Button.tsx';
import styles from './dashboard.module.css';

interface ChoiceProps<Value> {
  /**
   * Labels serve as React keys, so they have to differ. Values are compared with ===, so objects
   * must be the same instance.
   */
  options: readonly { value: Value; label: string; hint: string }[];
  value: Value;
  onChange: (value: Value) => void;
  ariaLabel: string;
}

/** Ways to look at the same things, one of them at a time. */
export function Choice<Value>({ options, value, onChange, ariaLabel }: ChoiceProps<Value>) {
  return (
    <fieldset aria-label={ariaLabel} className={styles.choice}>
      {options.map(option => (
        <Button
          key={option.label}
          size="sm"
          variant="ghost"
          title={option.hint}
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </Button>
      ))}
    </fieldset>
  );
}
