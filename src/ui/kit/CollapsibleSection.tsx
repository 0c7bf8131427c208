/*
 * Draws a titled panel that the user can fold if `collapsible` is set. Whether it is open follows
 * `defaultExpanded` until the first click, and from then on the user's choice. Collapsed content
 * is not rendered at all, so state inside the children is lost when the section closes.
 */
import { Minus, Plus } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import styles from './CollapsibleSection.module.css';
import { classNames } from './classNames.ts';
import { Panel } from './Panel.tsx';

export interface CollapsibleSectionProps {
  label: string;
  children: ReactNode;
  collapsible?: boolean;
  /** Holds until the user opens or closes it. */
  defaultExpanded?: boolean;
  /** Shown beside the label while the section is collapsed. */
  itemCount?: number;
}

export function CollapsibleSection({
  label,
  children,
  collapsible = false,
  defaultExpanded = true,
  itemCount = 0,
}: CollapsibleSectionProps) {
  // Undefined means that the user has not chosen yet. `??` lets a chosen `false` stand, where `||`
  // would fall back to the default and an open section could not be closed.
  const [chosen, choose] = useState<boolean>();
  const expanded = chosen ?? defaultExpanded;
  const contentId = useId();
  // A cross would look as if it removed the section.
  const Sign = expanded ? Minus : Plus;

  // Such a section always shows its content, whatever `defaultExpanded` says. The hooks stand
  // above this return because React needs them in the same order on each render.
  if (!collapsible) {
    return (
      <Panel>
        <h2 className={classNames(styles.heading, styles.aboveContent)}>{label}</h2>
        {children}
      </Panel>
    );
  }
  // The content's id exists only while expanded, so `aria-controls` is left out otherwise. A count
  // of 0 is not shown.
  return (
    <Panel>
      <h2 className={classNames(styles.heading, expanded && styles.aboveContent)}>
        <button
          type="button"
          className={styles.toggle}
          aria-expanded={expanded}
          aria-controls={expanded ? contentId : undefined}
          onClick={() => choose(!expanded)}
        >
          {label}
          {!expanded && itemCount > 0 && <span className={styles.count}>{itemCount}</span>}
          <Sign size={16} className={styles.sign} />
        </button>
      </h2>
      {expanded && <div id={contentId}>{children}</div>}
    </Panel>
  );
}
