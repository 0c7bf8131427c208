/*
 * Shows the plans for testing and, while the card waits for an answer, lets the user page through
 * them, adjust them and approve them. The plans under review are a draft kept per message, which
 * adjusting changes in place. Approving stores that draft on the message first and then sends the
 * approval to the agent. After that the card is a line that folds out, drawn from the stored
 * plans.
 */
import type { PlanMessageArgs } from '@zorvanta/engine-core';
import { appStore, decide, hostFailureText, showToast, trackEvent } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { ClipboardList } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../../../kit/Button.tsx';
import { useBriefly } from '../../../../kit/useBriefly.ts';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import { FoldToggle } from '../../../../parts/transcript/FoldToggle.tsx';
import type { CardProps } from '../../../../parts/transcript/transcriptContext.ts';
import { useTranscript } from '../../../../parts/transcript/transcriptContext.ts';
import { useIsWaiting } from '../../panels/waitingCard.ts';
import { useCardDraft } from '../useCardDraft.ts';
import { ApproveSplitButton } from './ApproveSplitButton.tsx';
import { PlanBody } from './PlanBody.tsx';
import styles from './PlanCheckpoint.module.css';
import { PlanFeedback } from './PlanFeedback.tsx';
import { approvalOfPlans, type PlanCheckpointData, readPlans, toPlanItem } from './planData.ts';
import { SteppedCardFrame } from './SteppedCardFrame.tsx';

/** How areas are to be tested, before anybody tests them. */
export function PlanCheckpoint(props: CardProps) {
  const { message } = props;
  const { data, adjustedPlans } = message.actionArgs as unknown as PlanMessageArgs;
  const isWaiting = useIsWaiting(props);
  const { opened } = useTranscript();
  // Plans stored with an approval go before those first offered, so the folded card shows what was
  // really approved.
  const plans = readPlans(adjustedPlans ? { plans: adjustedPlans } : data);
  // Stands below the hooks, which must run in each render.
  if (plans.length === 0) return null;
  if (isWaiting) return <PlanReview message={message} offered={plans} />;
  const place = `${message.id}/plans`;
  return (
    <fieldset aria-label="Plans">
      <FoldToggle place={place}>
        {plans.length === 1 ? 'Plan' : 'Plans'}: {plans.map(({ area }) => area).join(', ')}
      </FoldToggle>
      {opened.has(place) && (
        <div className={styles.plans}>
          {plans.map((plan, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they never change here.
            <PlanBody key={index} plan={plan} />
          ))}
        </div>
      )}
    </fieldset>
  );
}

function PlanReview({ message, offered }: { message: ChatMessage; offered: PlanCheckpointData[] }) {
  const { projectId, sessionId, send, changeConfig, focusMessageBox } = useCardChat();
  const [{ plans, index, feedback }, change] = useCardDraft(message.id, {
    plans: offered,
    index: 0,
    feedback: '',
  });
  // Three states: `undefined` before the field was ever open, `true` while it is, `false` once it
  // was closed. Only `false` gives the focus to the Adjust button, so a card that has just
  // appeared does not take it from the user. Text left in the draft opens the field again.
  const [isAdjusting, setAdjusting] = useState(feedback ? true : undefined);
  const [isApproving, setApproving] = useState(false);
  const [fresh, showFresh] = useBriefly<readonly number[]>();
  // The index stays valid because an adjustment swaps one plan for another and never changes how
  // many there are, and an empty list does not get this far.
  const plan = plans[index]!;

  // Both ways of approving run through here, and the order matters: store the plans, run
  // `prepare`, then send. If either of the first two fails, nothing is sent and the buttons work
  // again.
  const approve = async (action: string, prepare?: () => Promise<void>) => {
    setApproving(true);
    try {
      await decide<PlanMessageArgs>(message, args => ({ ...args, adjustedPlans: plans.map(toPlanItem) }));
      // For "approve all" this turns on `autoApprove`, which has to be done before the message
      // sets the agent going.
      await prepare?.();
    } catch (error) {
      console.error('[PlanCheckpoint] The approval was not stored:', error);
      showToast(appStore, `Nothing was started: ${hostFailureText(error)}`, { kind: 'error' });
      return setApproving(false);
    }
    trackEvent(action, sessionId, { planCount: plans.length });
    focusMessageBox();
    await send(approvalOfPlans(plans));
    setApproving(false);
  };

  return (
    <SteppedCardFrame
      icon={ClipboardList}
      label={plans.length === 1 ? 'Initial plan' : 'Initial plans'}
      count={plans.length}
      currentIndex={index}
      onIndexChange={next => change(now => ({ ...now, index: next }))}
      navDisabled={isAdjusting}
    >
      <PlanBody plan={plan} fresh={fresh} />
      {isAdjusting ? (
        <PlanFeedback
          projectId={projectId}
          plan={plan}
          text={feedback}
          onType={text => change(now => ({ ...now, feedback: text }))}
          onClose={() => {
            // Text left here would open the field again the next time the card is mounted.
            change(now => ({ ...now, feedback: '' }));
            setAdjusting(false);
          }}
          onAdjusted={(adjusted, changedPlaces, details) => {
            // `index` still points at the plan that was sent off, since paging is disabled while
            // the field is open. `with` makes a copy and leaves the offered list alone.
            change(now => ({ ...now, plans: now.plans.with(index, adjusted) }));
            showFresh(changedPlaces);
            trackEvent('plan_checkpoint_adjusted', sessionId, { source: 'plan_adjust', ...details });
          }}
        />
      ) : (
        <div className={styles.actions}>
          <Button
            size="sm"
            // With the text field goes the keyboard's place.
            autoFocus={isAdjusting === false}
            disabled={isApproving}
            onClick={() => setAdjusting(true)}
          >
            Adjust
          </Button>
          <ApproveSplitButton
            label={plans.length === 1 ? 'Approve' : 'Approve All'}
            disabled={isApproving}
            onApprove={() => approve('plan_approve')}
            onApproveAll={() => approve('plan_approve_all', () => changeConfig({ autoApprove: true }))}
          />
        </div>
      )}
    </SteppedCardFrame>
  );
}
