import { LateView } from '../transcript/lateView.ts';
import type { CardViews } from '../transcript/MessageCard.tsx';

/** What the agents of plans lay before the user. */
export const RUN_CARDS = {
  exploration_blocked: new LateView(async () => (await import('../transcript/BlockedCard.tsx')).BlockedCard),
  propose_update: new LateView(async () => (await import('./ProposalCard.tsx')).ProposalCard),
  report_issue: new LateView(async () => (await import('../issue/ReportedIssueCard.tsx')).ReportedIssueCard),
  run_complete: new LateView(async () => (await import('./RunResultCard.tsx')).RunResultCard),
} satisfies CardViews;
