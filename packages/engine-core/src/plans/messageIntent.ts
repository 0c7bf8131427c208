// What a chat message about a plan asks for.
import type { PlanStep } from '@zorvanta/shared-types';
import { askForText, type SmallQuestion } from '../llm/askForAnswer.ts';

/** "explore": the agent has to look at the app before it can say more. */
export type RunnerMessageIntent = 'edit' | 'explore';

const LONGEST_MESSAGE = 500;

const buildRunnerMessageIntentPrompt = (text: string, steps: readonly Pick<PlanStep, 'text'>[]): string =>
  `Classify what the user's message about a test plan asks for: "edit" or "explore".

CURRENT TEST PLAN STEPS:
${steps.map((step, position) => `${position + 1}. ${step.text}`).join('\n')}

USER MESSAGE:
"${text.slice(0, LONGEST_MESSAGE)}"

Rules:
- "edit": the message supplies a concrete change that can be written from the request and the current plan alone, such as changing or removing existing steps, or adding a step that it describes.
- "edit": a mixed request that changes an existing step and also adds a described one.
- "explore": the agent must first inspect unknown product behaviour before it can decide what to cover or which steps to add, or the user asks a question, or asks to run or investigate the product.
- When both seem possible, it is "edit", unless the requested change cannot be written without looking at the browser.

Answer with that one word.`;

/** Never fails; without an answer the agent explores. */
export async function classifyRunnerMessage(
  text: string,
  steps: readonly Pick<PlanStep, 'text'>[],
  call: Pick<SmallQuestion, 'model' | 'meter' | 'abortSignal'>,
): Promise<RunnerMessageIntent> {
  const prompt = buildRunnerMessageIntentPrompt(text, steps);
  const answer = await askForText({ ...call, prompt, maxOutputTokens: 20, timeoutMs: 30_000 }).catch(
    () => '',
  );
  return /\bedit\b/i.test(answer) && !/\bexplore\b/i.test(answer) ? 'edit' : 'explore';
}
