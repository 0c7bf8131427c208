// Stands in older chats, and comes from engines elsewhere: our own agents end with a card of findings.
import type { ReportedIssue, TestedArea } from '@zorvanta/engine-core';
import { appStore, showToast } from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { Bug, FlaskConical } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { Button } from '../../../kit/Button.tsx';
import { classNames } from '../../../kit/classNames.ts';
import { JudgedIssue } from '../../../parts/issue/ReportedIssueCard.tsx';
import { useIssueDecisions } from '../../../parts/issue/useIssueDecisions.ts';
import { useCardChat } from '../../../parts/transcript/cardChat.ts';
import { InfoCard } from '../../../parts/transcript/InfoCard.tsx';
import type { CardProps } from '../../../parts/transcript/transcriptContext.ts';
import { issuesOf, stepsOf } from './findings/cardData.ts';
import { SectionHeader } from './findings/SectionHeader.tsx';
import { savePlan, useSavedPlans } from './findings/savedPlans.ts';
import { trackFindingSurfaced } from './findings/trackFindingSurfaced.ts';
import styles from './TaskResultCard.module.css';
import { useUndoSave } from './useUndoSave.tsx';

/** Arguments of a "task_result" message. */
interface TaskResultArgs {
  /**
   * Compared with the fixed set DONE below, and a missing one counts as a finished check.
   */
  status?: string;
  /**
   * Either part may be absent. Without an area, stepsOf gets undefined, and the card shows neither
   * steps nor a Save button.
   */
  tested_area?: Pick<TestedArea, 'name' | 'draft_steps'>;
  reported_issues?: ReportedIssue[];

  // Decided by the user:
  savedTestPlanId?: string;
  /**
   * This card has a single area, so saving writes the one key 0, with the same id as
   * savedTestPlanId. The two are set together and removed together.
   */
  savedPlanIdsByIndex?: Record<string, string>;
}

/** What came of one check that the user asked for. */
export function TaskResultCard({ message, isLastTurn, isLatest }: CardProps) {
  const args = message.actionArgs as TaskResultArgs;
  const { tested_area: area, savedTestPlanId } = args;
  const steps = stepsOf<PlanStep>(area?.draft_steps);
  // Memoised because the effect below depends on this array: a new one on each render would make
  // that effect run each time.
  const issues = useMemo(() => issuesOf(message, args.reported_issues), [message, args]);
  const chat = useCardChat();
  const { stateOf, settle } = useIssueDecisions(message, 'task_result_card');
  // The hook returns a lookup from plan id to state. Beside 'saved', the card tells 'gone' apart,
  // where the button reads "Save again".
  const plan = useSavedPlans(chat.projectId)(savedTestPlanId);
  // Also used as the key of the area's details element. When it flips, React mounts that element
  // anew, so it folds after a save and opens after an undo, whatever the user had toggled before.
  const isSaved = plan === 'saved';
  // The first issue without a decision. It is undefined in an older card and once all are judged;
  // in the latest card Save then becomes the primary button.
  const next = isLatest ? issues.find(issue => !stateOf(issue)) : undefined;
  const [isSaving, setIsSaving] = useState(false);
  useEffect(() => trackFindingSurfaced(chat.sessionId, issues, 'task_result_card'), [chat, issues]);

  const save = async () => {
    setIsSaving(true);
    try {
      const title = area?.name || 'Untitled';
      // The updater spreads the arguments it is handed, so whatever else they hold outlives the
      // save.
      await savePlan<TaskResultArgs>(chat, message, { title, steps }, (now, planId) => ({
        ...now,
        savedTestPlanId: planId,
        savedPlanIdsByIndex: { 0: planId },
      }));
    } catch (error) {
      // An empty message falls back to the fixed text too, which `??` would not do.
      const reason = (error as Error).message || 'Failed to save test plan';
      showToast(appStore, `Couldn't save test plan: ${reason}`, { kind: 'error' });
    }
    // Reached after a failure as well, since the catch does not throw again; otherwise the button
    // would go on loading.
    setIsSaving(false);
  };
  // The updater drops both ids by leaving them out of the rest, which puts the card back to
  // unsaved. `question` is drawn at the end of the card.
  const { undoSave, question } = useUndoSave<TaskResultArgs>(
    message,
    ({ savedTestPlanId: _, savedPlanIdsByIndex: __, ...now }) => now,
  );
  return (
    <InfoCard icon={FlaskConical} label="Task result">
      <p>{outcomeOf(args.status, issues.length, steps.length > 0)}</p>
      {issues.length > 0 && (
        <div className={styles.issues}>
          <SectionHeader icon={Bug} label="Possible issues" />
          {issues.map(issue => (
            <JudgedIssue
              key={issue.id}
              issue={issue}
              messageId={message.id}
              state={stateOf(issue)}
              isNext={issue === next}
              onDecide={decision => settle(issue, decision)}
            />
          ))}
        </div>
      )}
      {area && (
        <details key={String(isSaved)} open={!isSaved} className={styles.area}>
          <summary className={styles.name}>{area.name || 'Focused task'}</summary>
          <ol className={styles.steps}>
            {steps.map(({ text, type }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the steps never change.
              <li key={index} className={classNames(type.startsWith('verify') && styles.check)}>
                {text}
              </li>
            ))}
          </ol>
        </details>
      )}
      {isLastTurn && steps.length > 0 && (
        <div className={styles.buttons}>
          {isSaved && savedTestPlanId && (
            <Button size="sm" variant="ghost" onClick={() => void undoSave(savedTestPlanId)}>
              Undo
            </Button>
          )}
          <Button
            size="sm"
            variant={isLatest && !next ? 'primary' : 'default'}
            disabled={isSaved}
            loading={isSaving}
            onClick={save}
          >
            {isSaved ? 'Saved' : plan === 'gone' ? 'Save again' : 'Save'}
          </Button>
        </div>
      )}
      {question}
    </InfoCard>
  );
}

/** Whatever else an agent may call its end, it is no "Passed". */
const DONE = new Set(['', 'clean', 'completed', 'issues_found', 'passed']);

/**
 * Only the status and the counts decide the sentence; the default turns a missing status into '',
 * which DONE contains.
 */
function outcomeOf(status = '', issueCount: number, hasPlan: boolean): string {
  // Tested before the issues, so an unknown status wins over them: 'failed' with two issues still
  // reads as blocked.
  if (!DONE.has(status)) {
    return 'Blocked — this focused check could not be completed. Next: review the blocker or refine the task.';
  }
  // Either sign is enough. Status 'passed' with one issue reads "Issues found", and so does
  // 'issues_found' with an empty list.
  if (issueCount > 0 || status === 'issues_found') {
    // Two issues and a plan give "review the detected problems or save the test plan."; one issue
    // without a plan gives "review the detected problem."
    const problems = `detected problem${issueCount > 1 ? 's' : ''}`;
    return `Issues found — review the ${problems}${hasPlan ? ' or save the test plan.' : '.'}`;
  }
  // The word follows the plan and not the status: 'passed' without steps reads "Completed", and
  // 'completed' with steps reads "Passed".
  return hasPlan
    ? 'Passed — this focused check completed successfully. Next: save the test plan or continue with another task.'
    : 'Completed — this focused check finished. Next: continue with another task.';
}
