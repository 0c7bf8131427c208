// Each agent sees only its own work. But "one order at most" is meant for all of them together, and what one does to the app
// the others meet.
import type { ChatMessage, ChildInfo, TracePart } from '@zorvanta/shared-types';
import { INPUTS, kindOf } from '../../contracts/actionKinds.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { SHARED_APP } from '../../prompts/sharedApp.ts';
import { ends, textOf } from '../../reading/words.ts';
import { isFunctionCallPart } from '../../trace/parts.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import type { CoordinatorTurn } from '../turn.ts';

const MOST_CHARS_AT_END = 1000;
/** Of all together: each model call of each run in a long suite reads them. */
const MOST_CHARS = 10_000;
/** A chat may go on with the same for weeks. */
const MOST_EARLIER = 10;

/** For an agent that goes out. Empty where it is the only one. */
export async function describeOtherAgents(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  own: ChildState,
): Promise<string> {
  const steps = await stepsOfTask(runtime, turn);
  const current = [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier);
  const mostAtEnd = Math.min(MOST_CHARS_AT_END, Math.ceil(MOST_CHARS / 2 / current.length));
  const tellWork = ({ id }: ChildInfo) => {
    const done = steps.flatMap(step => (step.childAgent.id === id ? wordsFor(step) : []));
    const told = Array.from(
      Map.groupBy(done, text => text),
      ([text, times]) => (times.length > 1 ? `${text} (${times.length} times)` : text),
    );
    return ends(told.join('; '), mostAtEnd) || 'nothing so far';
  };
  const ids = new Set(current.map(({ id }) => id));
  const isOther = ({ id }: ChildInfo) => !ids.has(id) && !isDiscovery(turn.childStates.get(id));
  const earlier = new Map(
    steps.flatMap(({ childAgent }) => (isOther(childAgent) ? [[childAgent.id, childAgent]] : [])),
  );
  const begun = [
    ...[...earlier.values()]
      .slice(-MOST_EARLIER)
      .map(child => `- ${child.label}, before the user's latest message: ${tellWork(child)}`),
    ...current
      .filter(child => !isDiscovery(child))
      .map(child => {
        const work = child.id === own.id ? 'this is you' : tellWork(child);
        return `- ${child.label}${child.endTime || child.id === own.id ? '' : ', at work now'}: ${work}`;
      }),
  ];
  const known = new Set(current.map(({ label }) => areaLabelKey(label)));
  const later = (runtime.chat.unfinished?.approved ?? []).flatMap(({ plan, whyUntested }) =>
    whyUntested || known.has(areaLabelKey(plan.area)) ? [] : `- ${plan.area}: begins after you`,
  );
  const all = [...begun, ...later];
  const isBeside =
    current.some(child => child !== own && child.endTime === undefined) ||
    (own.background && (later.length > 0 || isOneOfSeveral(runtime)));
  const told = [...(all.length > 1 ? [HEADING, ...all, LIMITS] : []), ...(isBeside ? [SHARED_APP] : [])];
  return withoutTypedSecrets(runtime, told.join('\n'));
}

/** The model sends several out in one answer, and the first begins before the others are known. */
function isOneOfSeveral({ conversationTrace }: LeadAgent): boolean {
  const { parts = [] } = conversationTrace.findLast(entry => entry.parts.some(isFunctionCallPart)) ?? {};
  const isOrder = (part: TracePart) => isFunctionCallPart(part) && part.functionCall.name === 'spawn_agent';
  return parts.filter(isOrder).length > 1;
}

/** It sends no form. */
const isDiscovery = (child: ChildState | undefined): boolean => child?.intent?.area.isDiscovery === true;

const HEADING = 'THE AGENTS OF THIS TASK, and what each has done in the app:';
const LIMITS =
  'You need this list only where the user limits how often something may be done ("one order at most"). That is meant for all of you together. What another agent has used up, never do again, unless the user has asked since for the same once more. What is left belongs to the agent whose area it is, and among several to the first of this list: all others do without it, and name in their report what stays untested for that.';

interface Step extends ChatMessage {
  childAgent: ChildInfo;
}

/** Also of agents at work, of saved plans, and of turns that this one goes on with. */
async function stepsOfTask({ baseDeps, sessionId }: LeadAgent, turn: CoordinatorTurn): Promise<Step[]> {
  const { messageAt = turn.startedAt, asked, messages } = turn;
  const since = asked[0]?.at ?? messageAt;
  const isAlone = [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier).length < 2;
  const options = { withOutlines: false, newest: MOST_STEPS };
  const latest = isAlone ? [] : await baseDeps.chatRepo.listMessages(sessionId, options).catch(() => []);
  const all = [...messages, ...latest.filter(({ timestamp }) => timestamp >= messageAt)];
  return all.flatMap(({ childAgent, ...message }) =>
    childAgent && message.timestamp >= since && INPUTS.includes(kindOf(message.actionName ?? '')!)
      ? { ...message, childAgent }
      : [],
  );
}
const MOST_STEPS = 1000;

/** Who only fills in a form has sent nothing. */
function wordsFor({
  actionName = '',
  actionArgs: { stepText, label, pressEnter, submit } = {},
}: Step): string[] {
  const isWritten = ['write', 'secret'].includes(kindOf(actionName)!);
  const text = textOf(stepText) || textOf(label);
  return text && (!isWritten || pressEnter || submit) ? [text] : [];
}
