/*
 * Shows the steps that an agent proposes to change, and passes the user's decision to
 * `decideProposal` of the run page. An undecided proposal is drawn as a list of changes, old text
 * struck out and new steps below it; a decided one shrinks to a summary line that can be undone.
 * The card keeps only the pending decision and whether it was used, and reads the outcome from the
 * message. Step numbers in a proposal count from 1 and refer to the plan as it was when the
 * proposal was made, so old steps are looked up with care.
 */
import { deedOf, isCheckAlone, isStrict, type PlanStep } from '@zorvanta/shared-types';
import { Check, X } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Panel } from '../../kit/Panel.tsx';
import {
  accountRoleChangeLine,
  isAppliedUnnoted,
  newStepsOf,
  proposalSummary,
  proposalUpdates,
  replaceStep,
  type StepChangeProposal,
} from '../plan/proposals.ts';
import { renderCheck } from '../plan/stepsText.ts';
import type { CardProps } from '../transcript/transcriptContext.ts';
import styles from './ProposalCard.module.css';
import { type ProposalDecision, useRunPage } from './runContext.ts';

/** Changes to the plan, for the user to apply or not. */
export function ProposalCard({ message, isLatest }: CardProps) {
  const { steps, decideProposal } = useRunPage();
  const proposal = (message.actionArgs ?? {}) as StepChangeProposal;
  const changes = proposalUpdates(proposal);
  const [pending, setPending] = useState<ProposalDecision>();
  // The button goes away with its click, and the keyboard goes on where its answer is.
  const [isInUse, setIsInUse] = useState(false);
  // While one decision is pending, every button is disabled, so a second decision can't overtake
  // the first, and only the clicked one shows that it is loading.
  const button = (decision: ProposalDecision) => ({
    disabled: pending !== undefined,
    loading: pending === decision,
    async onClick() {
      setIsInUse(true);
      setPending(decision);
      await decideProposal?.(message, decision);
      setPending(undefined);
    },
  });

  // When the plan already holds the change but the message doesn't say so, the card sends `apply`
  // by itself. Waiting until nothing is pending keeps this from running into the user's own click.
  const isUnnoted = pending === undefined && isAppliedUnnoted(steps, proposal);
  // An effect event sees the latest message and callback without being a dependency, so the effect
  // runs when `isUnnoted` changes and not at every render.
  const noteApplied = useEffectEvent(() => void decideProposal?.(message, 'apply'));
  useEffect(() => {
    if (isUnnoted) noteApplied();
  }, [isUnnoted]);

  // Steps saved with the proposal go before those of the current plan, which may have moved on.
  const known = proposal.originalSteps ?? steps;
  // The plan may have changed since, and the step that is meant stands elsewhere.
  const textsThen = proposal.stepTexts ?? known.map(({ text }) => text);
  if (proposal.applied || proposal.cancelled) {
    const summary = proposalSummary(proposal);
    return (
      <Panel className={styles.decided}>
        {proposal.applied ? (
          <Check size={16} className={styles.applied} role="img" aria-label="Applied" />
        ) : (
          <X size={16} role="img" aria-label="Declined" />
        )}
        <span className={styles.summary}>{proposal.applied ? summary : <s>{summary}</s>}</span>
        {decideProposal && (
          <Button size="sm" variant="ghost" autoFocus={isInUse} {...button('undo')}>
            Undo
          </Button>
        )}
      </Panel>
    );
  }
  const [first] = changes;
  return (
    <Panel className={styles.card}>
      <p className={styles.caption}>Proposed Update</p>
      <h3 className={styles.title}>
        {changes.length === 1
          ? `Step ${first!.stepIndex} (${first!.action})`
          : `${changes.length} step changes`}
      </h3>
      {proposal.reason && <p className={styles.reason}>{proposal.reason}</p>}
      {changes.map((change, place) => {
        const { stepIndex, action } = change;
        // With `stepIndex` 2 and `stepTexts` of "Open the cart" and "Close the banner", this is
        // "Close the banner". It is undefined when the index lies past the end.
        const textThen = textsThen[stepIndex - 1];
        const newSteps = newStepsOf(change);
        const old = known[stepIndex - 1];
        // The step found at that place counts as the original only if its text is still the one of
        // then. Otherwise another step has moved there, and comparing with it would strike out the
        // wrong checks; the card then falls back to the bare text. An added step has no original.
        const original = action !== 'add' && old?.text === textThen ? old : undefined;
        const before = original ? deedOf(original) : textThen;
        // Below, the checks that change are told by themselves.
        const isReworded = before && newSteps[0] && !(original && isCheckAlone(original));
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change.
          <div key={place} className={styles.change}>
            {changes.length > 1 && (
              <p className={styles.which}>
                Step {stepIndex} ({action})
              </p>
            )}
            {action === 'remove' && <del>{before ?? 'Remove this step'}</del>}
            {action === 'update' && isReworded && before !== deedOf(stepWith(newSteps[0]!, original)) && (
              <del>{before}</del>
            )}
            {action !== 'remove' &&
              newSteps.map((step, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: they never change.
                <NewStep key={index} step={step} original={original} />
              ))}
          </div>
        );
      })}
      {decideProposal && (
        <div className={styles.buttons}>
          <Button size="sm" {...button('cancel')}>
            Cancel
          </Button>
          <Button
            size="sm"
            variant={isLatest ? 'primary' : 'default'}
            autoFocus={isInUse}
            {...button('apply')}
          >
            Apply
          </Button>
        </div>
      )}
    </Panel>
  );
}

/** Often only the value of a check changes, or what becomes of a run that does not meet it. */
const linesOf = ({ criteria = [] }: PlanStep): string[] =>
  criteria.map(criterion => `${renderCheck(criterion)}${isStrict(criterion) ? '' : ' (warning only)'}`);

/** As it will stand in the plan. */
const stepWith = (step: PlanStep, original: PlanStep | undefined): PlanStep =>
  original ? replaceStep(original, step) : step;

/**
 * Shows a new step as it will read once merged into its original, with the checks that disappear
 * struck out above those that stand.
 */
function NewStep({ step, original }: { step: PlanStep; original: PlanStep | undefined }) {
  const whole = stepWith(step, original);
  const checks = linesOf(whole);
  // Checks are compared as the lines the user reads, so a changed value or a changed strictness
  // counts as a change too. If "It is right → €54" becomes "It is right → €36", the first line is
  // dropped and the second is shown.
  const dropped = original ? linesOf(original).filter(line => !checks.includes(line)) : [];
  // A step that brings no criteria of its own lists no standing checks, so a mere rewording stays
  // short.
  const shown = step.criteria ? checks : [];
  const account = accountRoleChangeLine(step, original);
  return (
    <div>
      {(shown.length === 0 || !isCheckAlone(whole)) && <p>{deedOf(whole)}</p>}
      {account && <p className={styles.reason}>{account}</p>}
      {shown.length + dropped.length > 0 && (
        <ol className={styles.checks}>
          {dropped.map(check => (
            <li key={`dropped ${check}`}>
              <del>{check}</del>
            </li>
          ))}
          {shown.map(check => (
            <li key={check}>{check}</li>
          ))}
        </ol>
      )}
    </div>
  );
}
