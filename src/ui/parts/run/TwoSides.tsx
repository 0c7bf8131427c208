import { useMediaQuery } from '@zorvanta/platform';
import type { ComponentProps, ReactNode } from 'react';
import { TabPanel, Tabs } from '../../kit/Tabs.tsx';
import styles from './TwoSides.module.css';

/** Both sides need this much, beside the sidebar. */
const WIDE = '(min-width: 1160px)';

const useRoomForBoth = (): boolean => useMediaQuery(WIDE);

interface Side<Name extends string> {
  value: Name;
  /** What its tab says. */
  label: string;
  content: ReactNode;
}

interface TwoSidesProps<Name extends string> extends ComponentProps<'div'> {
  ariaLabel: string;
  header: ReactNode;
  /** The first one leads. The other scrolls by itself. */
  sides: [Side<Name>, Side<Name>];
  /** Where there is no room for both. */
  shown: Name;
  onShow: (side: Name) => void;
}

/** A page whose result stands beside what was said and done for it, or behind a tab. */
export function TwoSides<Name extends string>(props: TwoSidesProps<Name>) {
  const { ariaLabel, header, sides, shown, onShow, children, ...page } = props;
  const [lead, aside] = sides;
  if (useRoomForBoth()) {
    return (
      <div {...page} className={styles.wide}>
        {children}
        <div className={styles.lead}>
          <div className="page-col">
            {header}
            {lead.content}
          </div>
        </div>
        <div className={styles.aside}>{aside.content}</div>
      </div>
    );
  }
  return (
    <div {...page} className={styles.tabbed} data-narrow data-fills={shown === aside.value || undefined}>
      {children}
      <div className="page-col">{header}</div>
      <Tabs ariaLabel={ariaLabel} className={styles.tabs} value={shown} onChange={onShow} tabs={sides}>
        <TabPanel value={lead.value}>
          <div className="page-col">{lead.content}</div>
        </TabPanel>
        <TabPanel value={aside.value}>{aside.content}</TabPanel>
      </Tabs>
    </div>
  );
}
