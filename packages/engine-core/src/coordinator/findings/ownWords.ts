// What agents tell in words alone: a fault that nobody filed, or something asked for that nobody tested. Neither may end
// under "no blockers found". No list of words finds them in every language, so a model reads them once.
import { z } from 'zod';
import type { FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { FAULTS_IN_WORDS } from '../../evidence/claims/faultsInWords.ts';
import { askForAnswer, quoteForModel } from '../../llm/askForAnswer.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import { hasTested } from '../sending/child/testedAreas.ts';

export interface OwnWords {
  /** As the agents tell them. */
  faults: string[];
  /** Asked for, and left out. */
  gaps: FindingsVerdict['not_tested'];
  /** The model gave no answer. */
  isUnread: boolean;
}

const answer_schema = z.object({
  asked_for: z.array(z.number()).describe('Numbers of the untested things that the request asks for'),
  faults: z.array(z.string()).describe('Sentences, copied letter by letter'),
});

const TASK = `Agents tested an app for its user. Below are the user's request, what the agents say, the issues that they filed, and what they did not test.
- "asked_for": the numbers of those untested things that the request asks for itself, by name or in other words. What goes beyond the request is none, and neither is what the request leaves out on purpose.
- "faults": ${FAULTS_IN_WORDS}
Both are mostly empty.`;

const MOST_CHARS = 2000;

export async function readOwnWords(
  runtime: LeadAgent,
  request: string,
  children: readonly ChildState[],
  issues: readonly { title: string }[],
): Promise<OwnWords> {
  const testers = children.filter(child => hasTested(child) && child.result);
  const summaries = testers.map(({ label, result }) => `${label}: ${result!.summary}`);
  const left = testers.flatMap(({ label, result }) =>
    (result!.coverage ?? []).flatMap(({ notTested = [] }) => notTested.map(area => ({ area, label }))),
  );
  const none: OwnWords = { faults: [], gaps: [], isUnread: false };
  const areWordsClear = issues.length > 0 || testers.every(({ result }) => result!.isSummaryClear);
  if (testers.length === 0 || (areWordsClear && left.length === 0)) return none;
  const list = (texts: readonly string[]) =>
    texts.map(text => quoteForModel(text, MOST_CHARS)).join('\n') || '(none)';
  try {
    const answer = await askForAnswer({
      model: runtime.model,
      prompt: [
        TASK,
        `Request: ${quoteForModel(request, MOST_CHARS)}`,
        `The agents say:\n${list(summaries)}`,
        `Filed issues:\n${list(issues.map(({ title }) => title))}`,
        `Not tested:\n${list(left.map(({ area }, index) => `${index + 1}. ${area}`))}`,
      ].join('\n\n'),
      schema: answer_schema,
      timeoutMs: 8000,
      maxRetries: 1,
      abortSignal: runtime.turn.signal,
      meter: runtime.sessionAuxMeter(),
    });
    const { data } = answer_schema.partial().safeParse(answer);
    if (!data) return { ...none, isUnread: true };
    const { asked_for = [], faults = [] } = data;
    const told = areaLabelKey(summaries.join(' '));
    return {
      isUnread: false,
      // Only what agents have really said.
      faults: faults.filter(fault => areaLabelKey(fault) && told.includes(areaLabelKey(fault))),
      gaps: left
        .filter((_, index) => asked_for.includes(index + 1))
        .map(({ area, label }) => ({ area, reason: `Asked for, but left out when ${label} was tested.` })),
    };
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', "The agents' own words were not read", details);
    return { ...none, isUnread: true };
  }
}
