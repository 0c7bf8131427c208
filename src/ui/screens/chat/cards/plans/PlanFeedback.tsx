/*
 * Takes the user's wish for one plan and has it carried out, either by a model called from here or
 * by the agent in the chat. The text belongs to the parent, which hands it in and hears of each
 * keystroke; only the running state and the error are kept here. A successful change goes up
 * through `onAdjusted` together with the rows that are new, and then the form closes.
 */
import { hostFailureText, llmAccessService, namingAccounts } from '@zorvanta/platform';
import { type FormEvent, useState } from 'react';
import { Button } from '../../../../kit/Button.tsx';
import { Input } from '../../../../kit/Input.tsx';
import { Notice } from '../../../../kit/Notice.tsx';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import { adjustPlanWithLlm, adjustScopeWithLlm } from './adjustPlan.ts';
import styles from './PlanCheckpoint.module.css';
import { hasFocus, type PlanCheckpointData } from './planData.ts';

interface PlanFeedbackProps {
  projectId: string;
  plan: PlanCheckpointData;
  text: string;
  onType: (text: string) => void;
  onClose: () => void;
  onAdjusted: (plan: PlanCheckpointData, changedPlaces: number[], details: Record<string, unknown>) => void;
}

/** The user says what to change in a plan, and a model changes it. Where this page has none, the agent does. */
export function PlanFeedback({ projectId, plan, text, onType, onClose, onAdjusted }: PlanFeedbackProps) {
  const { send, focusMessageBox } = useCardChat();
  const [isRunning, setRunning] = useState(false);
  const [error, setError] = useState('');
  const feedback = text.trim();

  const adjust = async (event: FormEvent) => {
    event.preventDefault();
    // Blank text and a second submit during a run do nothing.
    if (!feedback || isRunning) return;
    setRunning(true);
    setError('');
    try {
      // Without a key the wish goes to the agent as a chat message, and the plan on the card stays
      // as it is. Closing clears the parent's text, but `feedback` still holds it for the message.
      if (llmAccessService.othersPay && !(await llmAccessService.hasApiKey())) {
        focusMessageBox();
        onClose();
        return void send(changeRequest(plan, feedback));
      }
      const wish = await namingAccounts(projectId, feedback);
      // The answer for a plan with a focus is laid over the old plan, so fields it does not name
      // survive. For other plans only the steps are replaced.
      const adjusted = hasFocus(plan)
        ? { ...plan, ...(await adjustScopeWithLlm(projectId, plan, wish)) }
        : { ...plan, steps: await adjustPlanWithLlm(projectId, plan, wish) };
      const before = new Set(rowsOf(plan));
      const rows = rowsOf(adjusted);
      // Rows are compared by their text and not by their place. If A, B becomes A, X, B, the
      // result is `[1]`: B has moved but is not new.
      const changedPlaces = rows.flatMap((row, place) => (before.has(row) ? [] : [place]));
      onAdjusted(adjusted, changedPlaces, { feedbackLength: feedback.length, newCount: rows.length });
      onClose();
    } catch (cause) {
      console.error('[PlanCheckpoint] Adjust failed:', cause);
      setError(`The plan is as it was. ${hostFailureText(cause)}`);
      // Needed after a failure only, as success closes the form. The text stays, so the user can
      // try again.
      setRunning(false);
    }
  };
  return (
    <form className={styles.feedback} onSubmit={adjust}>
      <Input
        autoFocus
        aria-label="What to adjust"
        placeholder="What to adjust in this plan..."
        readOnly={isRunning}
        value={text}
        onChange={event => onType(event.target.value)}
      />
      {error && <Notice tone="danger">{error}</Notice>}
      <div className={styles.actions}>
        <Button size="sm" disabled={isRunning} onClick={onClose}>
          Cancel
        </Button>
        <Button size="sm" type="submit" variant="primary" loading={isRunning} disabled={!feedback}>
          {isRunning ? 'Adjusting...' : 'Confirm'}
        </Button>
      </div>
    </form>
  );
}

const changeRequest = ({ area }: PlanCheckpointData, feedback: string): string =>
  `Change the plan${area && ` for "${area}"`} and show it to me again before you test anything: ${feedback}`;

/**
 * Takes in the expected result, so a step whose action stayed but whose expectation changed counts
 * as changed.
 */
const rowsOf = ({ focus = [], steps }: PlanCheckpointData): string[] =>
  focus.length > 0 ? focus : steps.map(({ action, expected }) => `${action}\n${expected}`);
