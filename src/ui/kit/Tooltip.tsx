import { Tooltip as BaseTooltip } from '@base-ui/react/tooltip';
import type { ReactElement, ReactNode } from 'react';
import { classNames } from './classNames.ts';
import popup from './popup.module.css';
import styles from './Tooltip.module.css';

export interface TooltipProps {
  text: ReactNode;
  /** The control it explains. Screen readers do not read tooltips, so the control needs a name of its own. */
  children: ReactElement;
  side?: 'top' | 'bottom' | 'left' | 'right';
}

/** For explanations of a sentence or two; a plain name is the job of `title`. */
export function Tooltip({ text, children, side = 'top' }: TooltipProps) {
  return (
    <BaseTooltip.Root>
      <BaseTooltip.Trigger render={children} />
      <BaseTooltip.Portal>
        <BaseTooltip.Positioner className={popup.positioner} side={side} sideOffset={8}>
          <BaseTooltip.Popup className={classNames(popup.popup, styles.tooltip)}>{text}</BaseTooltip.Popup>
        </BaseTooltip.Positioner>
      </BaseTooltip.Portal>
    </BaseTooltip.Root>
  );
}

interface TooltipAtProps {
  /** What it explains. The page shows and hides the tooltip: for many small things, one `Tooltip` each is too much. */
  anchor: Element;
  children: ReactNode;
}

export function TooltipAt({ anchor, children }: TooltipAtProps) {
  return (
    <BaseTooltip.Root open>
      <BaseTooltip.Portal>
        <BaseTooltip.Positioner
          className={popup.positioner}
          anchor={anchor}
          sideOffset={8}
          style={{ pointerEvents: 'none' }}
        >
          <BaseTooltip.Popup aria-hidden className={classNames(popup.popup, styles.tooltip)}>
            {children}
          </BaseTooltip.Popup>
        </BaseTooltip.Positioner>
      </BaseTooltip.Portal>
    </BaseTooltip.Root>
  );
}
