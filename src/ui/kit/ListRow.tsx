import type { ReactNode } from 'react';
import { Link } from 'react-router';
import { classNames } from './classNames.ts';
import styles from './ListRow.module.css';
import { rowText } from './rowText.ts';

/** Holds `ListRow`s. */
export function RowList({ children, ariaLabel }: { children: ReactNode; ariaLabel: string }) {
  return (
    // biome-ignore lint/a11y/noRedundantRoles: without its dots, a list is none to some screen readers.
    <ul role="list" aria-label={ariaLabel} className={styles.list}>
      {children}
    </ul>
  );
}

export interface ListRowProps {
  /** How it stands: a dot or an icon. The facts say the same in words. */
  mark?: ReactNode;
  title: string;
  /** Where a click on the row leads. */
  to?: string;
  /** For the page there. */
  state?: object;
  /** Quiet words under the title, a dot between them. */
  facts?: readonly ReactNode[];
  /** Small buttons; they show under the pointer and with the keyboard, and always where there is no pointer. */
  tools?: ReactNode;
  /** The tools are always there: the row is made for them. */
  showTools?: boolean;
  testId?: string;
  /** What belongs to it and can be clicked by itself, below the facts. */
  children?: ReactNode;
}

/** A plan, a run or an issue among others. */
export function ListRow(props: ListRowProps) {
  const { mark, title, to, state, facts = [], tools, showTools = false, testId, children } = props;
  const shownFacts = facts.filter(Boolean);
  return (
    <li className={styles.row} data-testid={testId}>
      {mark && <span className={styles.mark}>{mark}</span>}
      <div className={styles.words}>
        {to ? (
          <Link to={to} state={state} className={classNames(styles.title, styles.link)} title={title}>
            {rowText(title)}
          </Link>
        ) : (
          <span className={styles.title} title={title}>
            {rowText(title)}
          </span>
        )}
        {shownFacts.length > 0 && (
          <span className={styles.facts}>
            {shownFacts.map((fact, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: each fact has its place.
              <span key={index} className={styles.fact}>
                {fact}
              </span>
            ))}
          </span>
        )}
        {children && <div className={styles.below}>{children}</div>}
      </div>
      {tools && <div className={classNames(styles.tools, !showTools && styles.hidden)}>{tools}</div>}
    </li>
  );
}
