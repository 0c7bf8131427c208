import { Menu as BaseMenu } from '@base-ui/react/menu';
import type { ComponentProps, ReactElement, ReactNode } from 'react';
import { classNames } from './classNames.ts';
import styles from './Menu.module.css';
import popup from './popup.module.css';

export interface MenuProps {
  /** The button that opens the menu: a `Button` or an `IconButton`. */
  trigger: ReactElement;
  /** `MenuItem`, `MenuLabel`. */
  children: ReactNode;
  side?: 'top' | 'bottom';
  align?: 'start' | 'center' | 'end';
  /** Only for menus that something else opens or closes as well. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  testId?: string;
}

export function Menu({
  trigger,
  children,
  side = 'bottom',
  align = 'start',
  open,
  onOpenChange,
  testId,
}: MenuProps) {
  return (
    <BaseMenu.Root open={open} onOpenChange={next => onOpenChange?.(next)}>
      <BaseMenu.Trigger render={trigger} />
      <BaseMenu.Portal>
        <BaseMenu.Positioner className={popup.positioner} side={side} align={align} sideOffset={8}>
          <BaseMenu.Popup className={classNames(popup.popup, popup.list, styles.menu)} data-testid={testId}>
            {children}
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
}

export interface MenuItemProps extends Omit<ComponentProps<typeof BaseMenu.Item>, 'className'> {
  /** Shown before the label. */
  icon?: ReactNode;
  /** For what cannot be taken back. */
  danger?: boolean;
}

export function MenuItem({ icon, danger = false, children, ...others }: MenuItemProps) {
  return (
    <BaseMenu.Item {...others} className={classNames(popup.item, danger && styles.danger)}>
      {icon}
      {children}
    </BaseMenu.Item>
  );
}

/** A line that cannot be chosen, such as the signed-in person's address. */
export function MenuLabel({ children }: { children: ReactNode }) {
  return <div className={styles.label}>{children}</div>;
}
