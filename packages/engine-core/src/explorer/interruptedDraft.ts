import type { TraceEntry } from '@zorvanta/shared-types';
import { actionsOf, INPUTS } from '../contracts/actionKinds.ts';
import type { DraftTestCase } from '../contracts/explorer.ts';
import { killSwitchDisabled } from '../ground/featureFlags.ts';
import { isFunctionCallPart } from '../trace/parts.ts';
import { readTurns } from '../trace/turns.ts';
import type { Explorer } from './types.ts';

/** What a plan can repeat; looking and waiting are no steps. */
export const INTERRUPTED_PLAN_STEP_TOOLS = actionsOf(...INPUTS, 'navigate', 'tab');
/** A step taken this often is the one that the agent got stuck on. */
export const LOOP_REPEAT_DROP_THRESHOLD = 3;
export const MAX_INTERRUPTED_PLAN_STEPS = 30;

/** Answers to calls that were sent back and never reached the app. */
const NOT_CARRIED_OUT: ReadonlySet<unknown> = new Set(['observation_required', 'skipped']);

/** A plan out of what the agent did before it was stopped, in its own words, so that its work can be saved. */
export function buildInterruptedDraftTestCase(
  runtime: Pick<Explorer, 'conversationTrace' | 'log'>,
): DraftTestCase | undefined {
  if (killSwitchDisabled('BLOCKED_RUN_DRAFT_PLAN')) return undefined;
  const texts = describeActions(runtime.conversationTrace);
  const actions = new Map<string, { text: string; count: number }>();
  for (const text of texts) {
    const action = actions.get(text.toLowerCase()) ?? { text, count: 0 };
    action.count += 1;
    actions.set(text.toLowerCase(), action);
  }
  const isStuck = ({ count }: { count: number }) => count >= LOOP_REPEAT_DROP_THRESHOLD;
  const steps = [...actions.values()]
    .filter(action => !isStuck(action))
    .slice(0, MAX_INTERRUPTED_PLAN_STEPS)
    .map(({ text }) => ({ text, type: 'action' as const }));
  if (steps.length < 2) return undefined;

  runtime.log('info', 'ExplorerRuntime', 'Loop-blocked run: reconstructed partial draft plan', {
    stepCount: steps.length,
    interactionCount: texts.length,
    droppedRepeatedTargets: [...actions.values()].filter(isStuck).length,
  });
  return { steps };
}

function describeActions(trace: readonly TraceEntry[]): string[] {
  return readTurns(trace).flatMap(({ said, answers }) =>
    said.filter(isFunctionCallPart).flatMap(({ functionCall: { name, args } }, index) => {
      const isStep = INTERRUPTED_PLAN_STEP_TOOLS.has(name);
      if (!isStep || NOT_CARRIED_OUT.has(answers[index]?.functionResponse.response.status)) return [];
      const text = typeof args.stepText === 'string' ? args.stepText : args.intent;
      return typeof text === 'string' && text.trim() ? [text.trim()] : [];
    }),
  );
}
