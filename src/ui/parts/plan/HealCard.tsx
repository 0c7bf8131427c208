/*
 * Offers to replace an expected value by the one that was found instead, and shows old and new
 * side by side. A click only reports the item and the decision to the parent. Once the parent
 * passes that decision back, the card shrinks to one line that tells the outcome.
 */
import type { HealProposalItem } from '@zorvanta/platform';
import { Check } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import styles from './HealCard.module.css';

export type HealDecision = 'accepted' | 'rejected';

interface HealCardProps {
  item: HealProposalItem;
  /**
   * Without one the proposal is still open and the buttons are shown.
   */
  decision?: HealDecision;
  /**
   * The card keeps no decision of its own, so it stays open until the parent has stored the answer
   * and passed it down.
   */
  onDecide: (item: HealProposalItem, decision: HealDecision) => void;
}

/** An expected value that the page writes in another way now. */
export function HealCard({ item, decision, onDecide }: HealCardProps) {
  const { stepIndex, check, proposal } = item;
  const { fromValue, toValue } = proposal;
  // With "$10.00" proposed to become "$10", accepting leaves a line that names "$10", and
  // rejecting leaves one that names "$10.00".
  if (decision) {
    return (
      // The buttons have gone with the click, and the keyboard stays here.
      <p ref={place => place?.focus()} tabIndex={-1} className={styles.decided}>
        {decision === 'accepted' && <Check size={16} className={styles.accepted} />}
        {decision === 'accepted'
          ? `Grounded value updated to "${toValue}"`
          : `Heal dismissed — the expected value stays "${fromValue}"`}
      </p>
    );
  }
  return (
    <Notice
      role="note"
      className={styles.card}
      title="Grounded value changed (same meaning) — update it?"
      actions={
        <>
          <Button size="sm" onClick={() => onDecide(item, 'rejected')}>
            Reject
          </Button>
          <Button size="sm" variant="primary" onClick={() => onDecide(item, 'accepted')}>
            Accept
          </Button>
        </>
      }
    >
      <p>
        Step {stepIndex}: {check}
      </p>
      <p>
        <del>
          <code>{fromValue}</code>
        </del>
        {' → '}
        <code>{toValue}</code>
      </p>
    </Notice>
  );
}
