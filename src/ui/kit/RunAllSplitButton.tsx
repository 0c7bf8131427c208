import { Check, ChevronDown, ChevronUp, Play } from 'lucide-react';
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { Button, IconButton } from './Button.tsx';
import { classNames } from './classNames.ts';
import popup from './popup.module.css';
import styles from './RunAllSplitButton.module.css';

export type RunMode = 'sequential' | 'parallel';

const RUN_MODES: readonly { value: RunMode; label: string }[] = [
  { value: 'sequential', label: 'Sequential' },
  { value: 'parallel', label: 'Parallel' },
];

export interface RunAllSplitButtonProps {
  label: string;
  mode: RunMode;
  onModeChange: (mode: RunMode) => void;
  onRun: () => void;
  disabled?: boolean;
  testId?: string;
}

/** Runs with a click; the menu with the modes opens under the pointer, or from the chevron by keyboard and touch. */
export function RunAllSplitButton({
  label,
  mode,
  onModeChange,
  onRun,
  disabled = false,
  testId = 'run-all-btn',
}: RunAllSplitButtonProps) {
  const [open, setOpen] = useState(false);
  const chevron = useRef<HTMLButtonElement>(null);
  const isOpen = open && !disabled;

  // A finger "enters" and "leaves" with every tap, which would close the menu before anything is chosen.
  const followPointer = (next: boolean) => (event: PointerEvent) => {
    if (event.pointerType !== 'touch') setOpen(next);
  };

  const close = () => {
    setOpen(false);
    chevron.current?.focus();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the chevron opens the menu as well.
    <div
      className={styles.control}
      onPointerEnter={followPointer(true)}
      onPointerLeave={followPointer(false)}
      onBlur={event => {
        if (!event.currentTarget.contains(event.relatedTarget)) setOpen(false);
      }}
    >
      <Button
        variant="primary"
        icon={<Play size={14} fill="currentColor" />}
        disabled={disabled}
        onClick={onRun}
        className={styles.run}
        data-testid={testId}
      >
        {label}
      </Button>
      <IconButton
        ref={chevron}
        label="Run mode"
        variant="primary"
        disabled={disabled}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        // Under a mouse the menu is open already, and a click must not take it away.
        onClick={() => setOpen(true)}
        className={styles.chevron}
      >
        {isOpen ? <ChevronUp size={16} /> : <ChevronDown size={16} />}
      </IconButton>
      {isOpen && (
        <ModeMenu
          mode={mode}
          onClose={close}
          onChoose={next => {
            onModeChange(next);
            close();
          }}
        />
      )}
    </div>
  );
}

interface ModeMenuProps {
  mode: RunMode;
  onChoose: (mode: RunMode) => void;
  onClose: () => void;
}

function ModeMenu({ mode, onChoose, onClose }: ModeMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  const entries = () => [...(menu.current?.querySelectorAll('button') ?? [])];

  // Only who came by keyboard or touch is taken into the menu; a passing pointer moves no focus.
  useEffect(() => {
    const opener = menu.current?.previousElementSibling;
    if (opener === document.activeElement) menu.current?.querySelector('button')?.focus();
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const all = entries();
    const at = all.indexOf(document.activeElement as HTMLButtonElement);
    if (event.key === 'ArrowDown') all[(at + 1) % all.length].focus();
    else if (event.key === 'ArrowUp') all[(at - 1 + all.length) % all.length].focus();
    else if (event.key === 'Escape') onClose();
    else return;
    event.preventDefault();
  };

  return (
    <div
      ref={menu}
      role="menu"
      aria-label="Run mode"
      tabIndex={-1}
      className={styles.menu}
      onKeyDown={onKeyDown}
    >
      <div className={classNames(popup.popup, popup.list, styles.list)} role="none">
        {RUN_MODES.map(({ value, label }) => (
          <button
            key={value}
            type="button"
            role="menuitemradio"
            aria-checked={value === mode}
            className={classNames(popup.item, styles.entry)}
            onClick={() => onChoose(value)}
            data-testid={`run-mode-${value}`}
          >
            {label}
            {value === mode && <Check size={16} className={styles.check} />}
          </button>
        ))}
      </div>
    </div>
  );
}
