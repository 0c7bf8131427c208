/*
 * Draws a scope message in one of three forms. While an automatic run is active it is a single
 * line, and this comes before everything else, so no approval is offered then. While the card
 * waits for the user it is a `ScopeReview`; after that it is a folded list of the areas that were
 * kept.
 */
import type { ScopeMessageArgs } from '@zorvanta/engine-core';
import { Radar } from 'lucide-react';
import { FoldToggle } from '../../../../parts/transcript/FoldToggle.tsx';
import type { CardProps } from '../../../../parts/transcript/transcriptContext.ts';
import { useTranscript } from '../../../../parts/transcript/transcriptContext.ts';
import { useIsWaiting } from '../../panels/waitingCard.ts';
import { ScopeAreaList } from './ScopeAreaList.tsx';
import styles from './ScopeCheckpoint.module.css';
import { ScopeReview } from './ScopeReview.tsx';

/** The areas that the lead agent has found in the app, for the user to choose from. */
export function ScopeCheckpoint(props: CardProps) {
  const { message, isLastTurn } = props;
  const { data, adjustedAreas, autoRunActive } = message.actionArgs as unknown as ScopeMessageArgs;
  const { opened, isBusy } = useTranscript();
  // Hooks stand above the early returns, since React needs them in the same order on every render.
  const isWaiting = useIsWaiting(props);
  const { areas = [], initial_plans: plans } = data;
  if (autoRunActive) {
    return (
      <p className={styles.running}>
        <Radar size={16} className={styles.icon} />
        Mapped {countAreas(areas.length)} — auto-testing the highest-risk now. Results below.
      </p>
    );
  }
  // An agent that answers something else first is not to be interrupted by mistake.
  if (isWaiting) return <ScopeReview message={message} canApprove={isLastTurn || !isBusy} />;
  // `FoldToggle` and the check of `opened` must use the same key, or the list would not follow the
  // toggle.
  const place = `${message.id}/areas`;
  // `adjustedAreas` is there only after a partial choice: two of three reads "2 of 3 areas", the
  // whole scope "3 areas".
  const kept = adjustedAreas ?? areas;
  return (
    <fieldset aria-label="Scope">
      <FoldToggle place={place}>
        Scope: {adjustedAreas && `${adjustedAreas.length} of `}
        {countAreas(areas.length)}
      </FoldToggle>
      {opened.has(place) && <ScopeAreaList messageId={message.id} areas={kept} plans={plans} />}
    </fieldset>
  );
}

const countAreas = (count: number): string => `${count} ${count === 1 ? 'area' : 'areas'}`;
