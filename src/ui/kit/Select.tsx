/*
 * Draws a button that opens a list of options, on top of the Base UI select. The choice lives with
 * the caller: the value comes in, is looked up among the options, and the option found decides
 * both the words on the button and the entry that is checked. A pick travels the other way through
 * onChange and shows only when the caller passes the new value back. The looks of the list come
 * from the shared popup styles, those of the button and the words from the control's own.
 */
import { Select as Listbox } from '@base-ui/react/select';
import { Check, ChevronDown } from 'lucide-react';
import type { CSSProperties } from 'react';
import { classNames } from './classNames.ts';
import popup from './popup.module.css';
import styles from './Select.module.css';

export interface SelectOption<Value extends string = string> {
  /**
   * Must be unique within the options: it is the React key of the entry, the value that is
   * compared, and the end of the entry's test id.
   */
  value: Value;
  /**
   * Stands in the list and, once chosen, on the button. The description appears in the list only.
   */
  label: string;
  /** A second line in the list. */
  description?: string;
}

export interface SelectProps<Value extends string = string> {
  options: readonly SelectOption<Value>[];
  /** The caller passes the chosen value back; the control does not change by itself. */
  value: Value | null | undefined;
  /**
   * Gets real values only; a null from the listbox is dropped before it reaches the caller.
   */
  onChange?: (value: Value) => void;
  /** Shown when no option has the value. */
  placeholder?: string;
  disabled?: boolean;
  /** The small variant for toolbars and rows. */
  compact?: boolean;
  /** Aligns the list with the button's end edge. */
  anchorEnd?: boolean;
  /**
   * Names the button for screen readers where no label outside is tied to it through the id.
   */
  ariaLabel?: string;
  /** Ties the button to a label outside, as `Field` does. */
  id?: string;
  'aria-describedby'?: string;
  /** Test id of the button; its options get `<testId>-option-<value>`. */
  testId?: string;
  /**
   * Goes, like the style, to the box around the button. The list is drawn through a portal outside
   * that box, so neither can be used to shape it.
   */
  className?: string;
  style?: CSSProperties;
}

export function Select<Value extends string>({
  options,
  value,
  onChange,
  placeholder = 'Select…',
  disabled = false,
  compact = false,
  anchorEnd = false,
  ariaLabel,
  id,
  'aria-describedby': describedBy,
  testId,
  className,
  style,
}: SelectProps<Value>) {
  // A value without an option counts as no choice. With the options quick and thorough, the value
  // "removed" finds nothing, so the listbox gets null, no entry is checked and the button shows
  // the placeholder. Passing the unknown value on would leave the listbox and the button to
  // disagree. The same path serves null, undefined and an empty list of options.
  const chosen = options.find(option => option.value === value);

  return (
    <div className={classNames(styles.box, className)} style={style}>
      <Listbox.Root<Value>
        items={options}
        value={chosen?.value ?? null}
        onValueChange={next => next !== null && onChange?.(next)}
        disabled={disabled}
        id={id}
      >
        <Listbox.Trigger
          className={classNames(styles.button, compact && styles.compact)}
          aria-label={ariaLabel}
          aria-describedby={describedBy}
          data-testid={testId}
        >
          <span className={classNames(styles.value, !chosen && styles.placeholder)}>
            {chosen?.label ?? placeholder}
          </span>
          <ChevronDown size={compact ? 14 : 16} className={styles.chevron} />
        </Listbox.Trigger>
        <Listbox.Portal>
          <Listbox.Positioner
            className={popup.positioner}
            alignItemWithTrigger={false}
            sideOffset={8}
            align={anchorEnd ? 'end' : 'start'}
          >
            <Listbox.Popup className={popup.popup}>
              <Listbox.List className={popup.list}>
                {options.map(option => (
                  <Listbox.Item
                    key={option.value}
                    value={option.value}
                    className={classNames(popup.item, styles.option)}
                    data-testid={testId && `${testId}-option-${option.value}`}
                  >
                    <span className={styles.words}>
                      <Listbox.ItemText className={styles.label}>{option.label}</Listbox.ItemText>
                      {option.description && <span className={styles.description}>{option.description}</span>}
                    </span>
                    <Listbox.ItemIndicator>
                      <Check size={16} className={styles.check} />
                    </Listbox.ItemIndicator>
                  </Listbox.Item>
                ))}
              </Listbox.List>
            </Listbox.Popup>
          </Listbox.Positioner>
        </Listbox.Portal>
      </Listbox.Root>
    </div>
  );
}
