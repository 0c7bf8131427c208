import { FoldToggle } from './FoldToggle.tsx';
import type { Step } from './steps.ts';

interface StepsToggleProps {
  steps: readonly Step[];
  /** What it opens. */
  place: string;
  /** Stands before "actions". */
  which?: string;
}

/** Counts steps, and opens the list of them. */
export function StepsToggle({ steps, place, which = '' }: StepsToggleProps) {
  // An agent that misses a button tries again: that says nothing of the app, or of the result beside it.
  const missed = steps.filter(({ status }) => status === 'error').length;
  if (steps.length === 0) return null;
  return (
    <FoldToggle place={place}>
      {/* The space does not break, so that a number never ends a line. */}
      {steps.length}
      {'\u00a0'}
      {which}
      {steps.length === 1 ? 'action' : 'actions'}
      {missed > 0 && ` (${missed} missed)`}
    </FoldToggle>
  );
}
