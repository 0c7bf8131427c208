import { Popover as BasePopover } from '@base-ui/react/popover';
import type { ReactElement, ReactNode } from 'react';
import { classNames } from './classNames.ts';
import styles from './Popover.module.css';
import popup from './popup.module.css';

export interface PopoverProps {
  /** The button that opens it: a `Button` or an `IconButton`. */
  trigger: ReactElement;
  /** Names the popover to screen readers. */
  ariaLabel: string;
  children: ReactNode;
  side?: 'top' | 'bottom';
  align?: 'start' | 'center' | 'end';
  /** Only for popovers that something else opens or closes as well. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  testId?: string;
}

/** Free content beside its opener; for a list of commands see `Menu`. */
export function Popover({
  trigger,
  ariaLabel,
  children,
  side = 'bottom',
  align = 'start',
  open,
  onOpenChange,
  testId,
}: PopoverProps) {
  return (
    <BasePopover.Root open={open} onOpenChange={next => onOpenChange?.(next)}>
      <BasePopover.Trigger render={trigger} />
      <BasePopover.Portal>
        <BasePopover.Positioner className={popup.positioner} side={side} align={align} sideOffset={8}>
          <BasePopover.Popup
            className={classNames(popup.popup, styles.popover)}
            aria-label={ariaLabel}
            data-testid={testId}
          >
            {children}
          </BasePopover.Popup>
        </BasePopover.Positioner>
      </BasePopover.Portal>
    </BasePopover.Root>
  );
}
