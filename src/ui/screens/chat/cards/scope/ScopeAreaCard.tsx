/*
 * Draws one area of a scope as a list item, whose header button folds the plan in and out. It
 * keeps no state: being open or ticked comes in through the props, and clicks go back through the
 * callbacks. The checkbox stands beside the header button and not inside it, so a tick does not
 * fold the plan as well.
 */
import type { PlanItem, ScopeArea } from '@zorvanta/engine-core';
import { ChevronDown } from 'lucide-react';
import { classNames } from '../../../../kit/classNames.ts';
import { Checkbox } from '../../../../kit/Toggles.tsx';
import { RiskBadge } from './RiskBadge.tsx';
import styles from './ScopeAreaCard.module.css';

export interface ScopeAreaCardProps {
  /** Counted from 0. */
  index: number;
  area: ScopeArea;
  plan?: PlanItem;
  expanded: boolean;
  onToggle: () => void;
  /** The area can be ticked. */
  editMode: boolean;
  /**
   * Has an effect only in `editMode`; otherwise an unticked area looks like any other.
   */
  checked: boolean;
  onToggleChecked: () => void;
}

export function ScopeAreaCard(props: ScopeAreaCardProps) {
  const { index, area, plan, expanded, onToggle, editMode, checked, onToggleChecked } = props;
  const name = area.name || 'Unnamed area';
  return (
    <li className={classNames(styles.area, editMode && !checked && styles.unticked)}>
      {editMode && (
        <div className={styles.tick}>
          <Checkbox checked={checked} onChange={onToggleChecked} ariaLabel={`Test ${name}`} />
        </div>
      )}
      <button type="button" className={styles.header} aria-expanded={expanded} onClick={onToggle}>
        <span className={styles.line}>
          <span className={styles.name}>
            {index + 1}. {name}
          </span>
          <RiskBadge risk={area.risk} />
          <ChevronDown size={16} className={styles.chevron} />
        </span>
        <span className={styles.reason}>{area.reason}</span>
      </button>
      {expanded && <PlanDetails plan={plan} />}
    </li>
  );
}

function PlanDetails({ plan }: { plan?: PlanItem }) {
  if (!plan) return <p className={styles.details}>No plan details yet.</p>;
  // `focus` may be missing, one goal or a list: a single "Pay" becomes a list of one, and a
  // missing one an empty list. Goals serve as keys, so they should differ within a plan.
  return (
    <div className={styles.details}>
      <p className={styles.url}>{plan.url}</p>
      <ul>
        {[plan.focus ?? []].flat().map(goal => (
          <li key={goal}>{goal}</li>
        ))}
      </ul>
      {plan.skip && <p>Skip: {plan.skip}</p>}
    </div>
  );
}
