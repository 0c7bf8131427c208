// A small model rewrites a plan as the user wishes. Each function rejects when nothing usable comes back.
import { askQuickModel } from '@zorvanta/platform';
import { isRecord } from '@zorvanta/shared-types';
import type { PlanCheckpointData, PlannedStep } from './planData.ts';

/**
 * Only focus and skip come back, for the caller to merge. The two differ when the model leaves
 * them out: a missing focus keeps the present one, while a missing or empty skip clears it.
 */
export async function adjustScopeWithLlm(
  projectId: string,
  plan: PlanCheckpointData,
  feedback: string,
): Promise<Pick<PlanCheckpointData, 'focus' | 'skip'>> {
  const answer = await ask(projectId, SCOPE_RULES, [
    `Area: ${plan.area}`,
    ...(plan.url ? [`URL: ${plan.url}`] : []),
    'Current focus:',
    ...(plan.focus ?? []).map((goal, index) => `${index + 1}. ${goal}`),
    ...(plan.skip ? [`Skip: ${plan.skip}`] : []),
    '',
    `User feedback: ${feedback}`,
    '',
    'Output the updated plan as JSON:',
  ]);
  const changed = parseJson(answer);
  if (!isRecord(changed)) throw new Error(NOT_UNDERSTOOD);
  // A bare string becomes a list of one, so "Totals" gives ["Totals"]. An empty array is accepted
  // and leaves the plan without a focus.
  const focus = changed.focus === undefined ? plan.focus : [changed.focus].flat().map(String);
  return { focus, skip: changed.skip ? String(changed.skip) : undefined };
}

export async function adjustPlanWithLlm(
  projectId: string,
  { steps, crawler_observations: seen }: PlanCheckpointData,
  feedback: string,
): Promise<PlannedStep[]> {
  // The model is told outright when there are no observations, because STEP_RULES allows steps
  // only for elements that were observed.
  const observations = seen
    ? [
        `Page: ${seen.url || 'unknown'}`,
        `Elements observed: ${(seen.elements ?? []).join(', ')}`,
        `Notes: ${seen.notes ?? ''}`,
      ]
    : ['No crawler observations available.'];
  const answer = await ask(projectId, STEP_RULES, [
    'Current steps:',
    ...steps.map(({ action, expected }, index) => `${index + 1}. Action: ${action} | Expected: ${expected}`),
    '',
    'Observations:',
    ...observations,
    '',
    `User feedback: ${feedback}`,
    '',
    'Output the updated steps as JSON:',
  ]);
  const changed = readSteps(answer);
  // readSteps reports unreadable and cut-off answers as an empty list. Throwing here keeps such a
  // list from replacing the steps that the user has.
  if (changed.length === 0) throw new Error(NOT_UNDERSTOOD);
  return changed;
}

const NOT_UNDERSTOOD = 'The model gave no answer that could be read.';

const ask = (projectId: string, system: string, lines: readonly string[]): Promise<string> =>
  askQuickModel(projectId, {
    system,
    messages: [{ role: 'user', content: lines.join('\n') }],
    temperature: 0.2,
  });

/**
 * Takes everything from the first opening bracket to the last closing one, across lines, which
 * also strips a Markdown fence. Without brackets the empty string makes JSON.parse throw, so that
 * case ends as undefined too.
 */
function parseJson(answer: string): unknown {
  try {
    // Some answer with a sentence before it and one behind.
    return JSON.parse(answer.match(/[[{][\s\S]*[\]}]/)?.[0] ?? '');
  } catch {
    return undefined;
  }
}

/** Small models like to answer with a list of lines instead. */
export function readSteps(answer: string): PlannedStep[] {
  const parsed = parseJson(answer);
  // The list may stand under whatever key the model chose: {"steps": [...]} yields its first array
  // value. An object without an array is taken as a single step.
  const list = isRecord(parsed) ? (Object.values(parsed).find(Array.isArray) ?? [parsed]) : parsed;
  if (Array.isArray(list)) {
    return list
      .filter(isRecord)
      .filter(({ action, expected }) => action && expected)
      .map(({ action, expected }) => ({ action: String(action), expected: String(expected) }));
  }
  // An answer that was cut off in the middle: its brackets are no steps.
  if (/^\s*[[{]/m.test(answer)) return [];
  // Reached only when no JSON list was found and no line begins with a bracket, so each line is
  // read as one step.
  return answer.split('\n').flatMap(line => {
    // "1. Open → Cart" loses its number and splits into "Open" and "Cart"; "Action: Open |
    // Expected: Cart" ends the same way once the labels are cut off. What follows a second
    // separator is joined to expected without it.
    const [action = '', ...expected] = line.replace(/^\s*\d+\.\s*/, '').split(/→|->|\|/);
    const step = {
      action: action.replace(/^\s*Action:/i, '').trim(),
      expected: expected
        .join('')
        .replace(/^\s*Expected:/i, '')
        .trim(),
    };
    // Blank lines have no action and vanish here, while a line without a separator stays as a step
    // with an empty expected.
    return step.action ? [step] : [];
  });
}

const SCOPE_RULES =
  'You adjust testing strategy plans based on user feedback. You receive the current focus items, skip instruction, and user feedback. Output ONLY a JSON object with "focus" (array of strings) and optionally "skip" (string). Apply the feedback strictly — add, remove, reorder, or rewrite focus items as requested. Output valid JSON only, no markdown.';
const STEP_RULES =
  'You adjust test plans for a QA agent. You receive the current test steps, page observations, and user feedback. Output ONLY a JSON array of step objects, each with "action" and "expected" fields. Only propose steps for UI elements that appear in the observations. Do not add steps for UI patterns not observed. Output valid JSON only, no markdown.';
