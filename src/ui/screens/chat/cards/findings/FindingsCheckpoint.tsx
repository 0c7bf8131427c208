/*
 * Connects a findings message to the stores and actions around it, and hands the result to the
 * report that draws it. Data flows down from the message, the decisions and the saved plans;
 * clicks come back as callbacks that settle an issue, save or open a plan, or send a re-test into
 * the chat. Areas are known throughout by their index in the data, which is also the key under
 * which a saved plan's id is kept in the message.
 */
import type { FindingsIssue, FindingsMessageArgs } from '@zorvanta/engine-core';
import { appStore, retestRequest, showToast, trackEvent } from '@zorvanta/platform';
import { useEffect, useMemo } from 'react';
import { useNavigate } from 'react-router';
import { useIssueDecisions } from '../../../../parts/issue/useIssueDecisions.ts';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import type { CardProps } from '../../../../parts/transcript/transcriptContext.ts';
import { routePaths } from '../../../../routePaths.ts';
import { findingsOf } from './cardData.ts';
import { FindingsReport } from './FindingsReport.tsx';
import { NextSteps } from './NextSteps.tsx';
import { savePlan, useSavedPlans } from './savedPlans.ts';
import { trackFindingSurfaced } from './trackFindingSurfaced.ts';
import { useVerdictOfToday } from './useVerdictOfToday.ts';

/** The findings of a test, with all that the user can make of them. */
export function FindingsCheckpoint({ message, isLatest }: CardProps) {
  // Missing until the first plan is saved; the empty default lets each area be looked up all the
  // same.
  const { savedPlanIdsByIndex = {} } = message.actionArgs as unknown as FindingsMessageArgs;
  // Kept for as long as the message is the same, which also keeps the issues array stable for the
  // effect below.
  const data = useMemo(() => findingsOf(message), [message]);
  const chat = useCardChat();
  const { projectId, sessionId } = chat;
  // Laid over the verdict in the data when the report is drawn.
  const verdict = useVerdictOfToday(data, projectId);
  const navigate = useNavigate();
  const { stateOf, settle } = useIssueDecisions(message, 'checkpoint_card');
  const savedPlan = useSavedPlans(projectId);

  // `place` must be an index into the whole list of areas, not into a filtered one. The ids are
  // merged into the arguments handed to the updater: with {0: 'a'} there, saving place 2 gives {0:
  // 'a', 2: 'b'}.
  const onSavePlan = async (place: number) => {
    // An area without a draft title is saved under its own name, and the error message uses that
    // same title.
    const { name, draft_title: title = name, draft_steps: steps = [], layout } = data.tested_areas[place]!;
    try {
      await savePlan<FindingsMessageArgs>(chat, message, { title, steps, layout }, (args, planId) => ({
        ...args,
        savedPlanIdsByIndex: { ...args.savedPlanIdsByIndex, [place]: planId },
      }));
    } catch (error) {
      const reason = (error as Error).message || 'Save failed';
      showToast(appStore, `Couldn't save "${title}": ${reason}`, { kind: 'error' });
    }
  };
  const onCopied = ({ id, severity }: FindingsIssue) =>
    trackEvent('issue_copied', sessionId, { issue_id: id, severity, source: 'checkpoint_card' });
  const { reported_issues: issues } = data;
  useEffect(() => {
    trackFindingSurfaced(sessionId, issues, 'checkpoint_card');
  }, [sessionId, issues]);
  return (
    <>
      <FindingsReport
        data={{ ...data, verdict }}
        place={message.id}
        projectId={projectId}
        isLatest={isLatest}
        stateOf={stateOf}
        onDecide={settle}
        onCopied={onCopied}
        onRetest={issue => void chat.send(retestRequest({ ...issue, steps: issue.repro_steps }))}
        planOf={place => savedPlan(savedPlanIdsByIndex[place])}
        onSavePlan={onSavePlan}
        onOpenPlan={place => navigate(routePaths.testPlan(projectId, savedPlanIdsByIndex[place]!))}
      />
      {isLatest && <NextSteps message={message} />}
    </>
  );
}
