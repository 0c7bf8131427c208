/*
 * Draws a row of tabs over the panels given as children, on top of Base UI. The caller holds the
 * selected value: a click reports the new one, and the panel changes once that value comes back.
 */
import { Tabs as BaseTabs } from '@base-ui/react/tabs';
import type { ReactNode } from 'react';
import styles from './Tabs.module.css';

export interface Tab<Value extends string = string> {
  /**
   * Links the tab to the panel with the same value, and is its React key, so it must be unique in
   * the row.
   */
  value: Value;
  label: string;
  /** A number after the label. */
  count?: number;
  testId?: string;
}

export interface TabsProps<Value extends string> {
  tabs: readonly Tab<Value>[];
  value: Value;
  onChange: (value: Value) => void;
  ariaLabel: string;
  /** One `TabPanel` for each tab. */
  children: ReactNode;
  className?: string;
}

export function Tabs<Value extends string>({
  tabs,
  value,
  onChange,
  ariaLabel,
  children,
  className,
}: TabsProps<Value>) {
  // The count is compared with undefined, so a count of 0 is still shown.
  return (
    <BaseTabs.Root value={value} onValueChange={next => onChange(next as Value)} className={className}>
      <BaseTabs.List className={styles.list} aria-label={ariaLabel}>
        {tabs.map(tab => (
          <BaseTabs.Tab key={tab.value} value={tab.value} className={styles.tab} data-testid={tab.testId}>
            {tab.label}
            {tab.count !== undefined && <span className={styles.count}>{tab.count}</span>}
          </BaseTabs.Tab>
        ))}
      </BaseTabs.List>
      {children}
    </BaseTabs.Root>
  );
}

/**
 * Works only inside Tabs, whose root tells it through context which value is selected.
 */
export function TabPanel({ value, children }: { value: string; children: ReactNode }) {
  return (
    <BaseTabs.Panel value={value} className={styles.panel}>
      {children}
    </BaseTabs.Panel>
  );
}
