/*
 * Maps each card name to the view that draws such a message, and hands that map to MessageCard for
 * drawing and to loadCardsOf for a list of messages. The views declared here import their
 * component inside a function, so none of those modules is a static import of this one. The Record
 * type makes the type checker refuse a map that lacks a name.
 */
import type { CardName } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { memo } from 'react';
import { RUN_CARDS } from '../../parts/run/runCards.ts';
import { LateView } from '../../parts/transcript/lateView.ts';
import { loadCardsOf, MessageCard } from '../../parts/transcript/MessageCard.tsx';
import type { CardProps } from '../../parts/transcript/transcriptContext.ts';

/**
 * One view under two names, ask_user and questions, so both share a single LateView and whatever
 * it holds.
 */
const QUESTIONS = new LateView(
  async () => (await import('./cards/questions/QuestionMessage.tsx')).QuestionMessage,
);

/** What the user can decide on, each with its card. */
const CARDS: Record<CardName, LateView<CardProps>> = {
  ...RUN_CARDS,
  ask_user: QUESTIONS,
  assistant_v2_report: new LateView(async () => (await import('./cards/plans/DraftedPlan.tsx')).DraftedPlan),
  context_summarized: new LateView(
    async () => (await import('./cards/SummarizedNotice.tsx')).SummarizedNotice,
  ),
  findings: new LateView(
    async () => (await import('./cards/findings/FindingsCheckpoint.tsx')).FindingsCheckpoint,
  ),
  localhost_blocked: new LateView(async () => (await import('./cards/DesktopOnlyCard.tsx')).DesktopOnlyCard),
  propose_update: new LateView(async () => (await import('./cards/plans/PlanProposal.tsx')).PlanProposal),
  plan: new LateView(async () => (await import('./cards/plans/PlanCheckpoint.tsx')).PlanCheckpoint),
  questions: QUESTIONS,
  scope: new LateView(async () => (await import('./cards/scope/ScopeCheckpoint.tsx')).ScopeCheckpoint),
  task_result: new LateView(async () => (await import('./cards/TaskResultCard.tsx')).TaskResultCard),
  web_llm_connection_issue: new LateView(
    async () => (await import('./cards/ConnectionIssueCard.tsx')).ConnectionIssueCard,
  ),
};

/**
 * memo compares the props one by one by identity, so a caller that builds a new message object
 * each time gets a redraw each time.
 */
export const ResponseCard = memo((props: CardProps) => <MessageCard cards={CARDS} {...props} />);

export const loadCards = (messages: readonly ChatMessage[]): Promise<void> => loadCardsOf(messages, CARDS);
