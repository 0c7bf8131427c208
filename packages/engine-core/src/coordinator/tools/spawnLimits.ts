import type { ToolCall } from '../../contracts/loop.ts';
import type { LeadAgent } from '../lead.ts';

const MOST_FOR_AREA = 2;
const MOST_WITHOUT_AREAS = 20;

/** A model that goes in circles, or does as a page says, would send out hundreds. Each saved plan may run once besides. */
export function refuseOneTooMany({ chat, turn }: LeadAgent, { args }: ToolCall): string | undefined {
  const sent = [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier);
  if (args.type === 'runner') {
    const runs = sent.flatMap(({ planId }) => planId ?? []);
    const repeated = runs.length - new Set(runs).size;
    if (!runs.includes(String(args.test_plan_id)) || repeated < MOST_WITHOUT_AREAS) return undefined;
    return 'This plan has run in this turn already, as have others more than once. Tell the user what came of that.';
  }
  const explorers = sent.filter(
    ({ type, intent }) => type === 'explorer' && !intent?.area.isDiscovery,
  ).length;
  const { approved = [], approvedSince } = chat.unfinished ?? {};
  // What is left of an earlier scope is no part of this turn.
  const areas = approvedSince === turn.startedAt ? approved.length : 0;
  const most = areas > 0 ? areas * MOST_FOR_AREA : MOST_WITHOUT_AREAS;
  if (explorers < most) return undefined;
  return `${explorers} Explorers were sent out in this turn, which is enough. Present what they have found with present_checkpoint.`;
}
