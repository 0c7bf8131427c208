/*
 * Opens a menu at a point instead of at a button. It is open for as long as it is rendered, so the
 * caller must remove it in onClose.
 */
import { Menu as BaseMenu } from '@base-ui/react/menu';
import type { ReactNode } from 'react';
import { classNames } from './classNames.ts';
import popup from './popup.module.css';

export interface PointMenuProps {
  /** In the window, in pixels. */
  x: number;
  y: number;
  onClose: () => void;
  /** `MenuItem`. */
  children: ReactNode;
}

/** A menu for what lies under the pointer. */
export function PointMenu({ x, y, onClose, children }: PointMenuProps) {
  // A rectangle without width or height: x 120 and y 80 give left and right 120, top and bottom
  // 80.
  const anchor = { getBoundingClientRect: () => DOMRect.fromRect({ x, y }) };
  return (
    <BaseMenu.Root open onOpenChange={isOpen => !isOpen && onClose()}>
      <BaseMenu.Portal>
        <BaseMenu.Positioner className={popup.positioner} anchor={anchor} side="bottom" align="start">
          <BaseMenu.Popup className={classNames(popup.popup, popup.list)}>{children}</BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
}
