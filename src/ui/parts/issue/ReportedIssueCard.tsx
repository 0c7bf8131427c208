/*
 * Shows an issue that an agent reported as a card on which the user confirms, dismisses or takes a
 * decision back. ReportedIssueCard builds the issue from the message's arguments and gets its
 * state and the way to settle it from useIssueDecisions. JudgedIssue turns that state into the
 * card's flags and sends each click back through onDecide, where no argument means undo.
 */
import type { ReportedIssue } from '@zorvanta/engine-core';
import type { IssueDecision } from '@zorvanta/platform';
import { useIssueImage } from '@zorvanta/platform';
import { useChatPlace } from '../transcript/cardChat.ts';
import { IssueCard } from '../transcript/IssueCard.tsx';
import type { CardProps } from '../transcript/transcriptContext.ts';
import { type IssueState, useIssueDecisions } from './useIssueDecisions.ts';

/** Arguments of a "report_issue" message. */
interface ReportArgs extends Omit<ReportedIssue, 'id' | 'hasScreenshot' | 'repro_steps'> {
  issueId: string;
  reproSteps?: string[];
  confidence?: number;
}

/** An issue that an agent reports in a chat of its own. */
export function ReportedIssueCard({ message, isLatest }: CardProps) {
  const { issueId: id, reproSteps = [], confidence, ...report } = message.actionArgs as unknown as ReportArgs;
  const { stateOf, settle } = useIssueDecisions(message, 'chat');
  // The message names the id and the steps differently and has no screenshot flag, so the issue is
  // put together here. Absent steps become an empty list.
  const issue = { ...report, id, hasScreenshot: true, repro_steps: reproSteps };
  return (
    <JudgedIssue
      issue={issue}
      confidence={confidence}
      messageId={message.id}
      state={stateOf(issue)}
      isNext={isLatest}
      onDecide={decision => settle(issue, decision)}
    />
  );
}

interface JudgedIssueProps {
  issue: ReportedIssue;
  confidence?: number;
  messageId: string;
  state: IssueState;
  /** The one to decide on next. */
  isNext: boolean;
  onDecide: (decision?: IssueDecision) => void;
}

/**
 * Both "listed" and "resolved" show as confirmed too, but only "confirmed" can be undone from
 * there. An undefined state leaves both flags false.
 */
export function JudgedIssue({ issue, confidence, messageId, state, isNext, onDecide }: JudgedIssueProps) {
  const { imageUrl } = useIssueImage(useChatPlace().projectId, issue.id, issue.screenshotUrl);
  return (
    <IssueCard
      title={issue.title}
      description={issue.description}
      severity={issue.severity}
      confidence={confidence}
      issueId={issue.id}
      messageId={messageId}
      isConfirmed={state !== undefined && state !== 'dismissed'}
      isDismissed={state === 'dismissed'}
      screenshot={imageUrl}
      evidence={issue.evidence}
      isNext={isNext}
      onConfirm={() => onDecide('confirmed')}
      onDismiss={() => onDecide('dismissed')}
      onUndoConfirm={state === 'confirmed' ? () => onDecide() : undefined}
      onUndoDismiss={() => onDecide()}
    />
  );
}
