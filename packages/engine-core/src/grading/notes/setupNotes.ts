// Notes of preparing steps that claim an action which nobody carried out: the option was selected already, and the agent
// wrote that it selected it.
import type { PlanStepType, StepStatus } from '@zorvanta/shared-types';
import { actionsOf, INPUTS } from '../../contracts/actionKinds.ts';
import { isDeniedAt } from '../../reading/negation.ts';
import { clipped } from '../../reading/words.ts';

export interface SetupNoteInput {
  stepIndex: number;
  stepType: PlanStepType;
  status: StepStatus;
  note?: string;
  /** Names of the tools that were called during the step. */
  toolCallsInWindow: readonly string[];
}

export interface GhostSetupNote {
  stepIndex: number;
  claim: string;
  matchedVerb: string;
  /** The kind of action that is missing. */
  missingAction: string;
  toolCallsInWindow: string[];
}

const VERBS: Readonly<Record<string, string>> = {
  'type_*': 'enter(?:ed|ing)|typ(?:ed|ing)|fill(?:ed|ing)|inputt(?:ed|ing)|key(?:ed|ing)|populat(?:ed|ing)',
  click:
    '(?:click|press|select|check|toggl|pick)(?:ed|ing)|unchecked|(?:tapp|submitt)(?:ed|ing)|chose|chosen|choosing',
  upload_file: '(?:upload|attach)(?:ed|ing)',
  drag_and_drop: '(?:dragg|dropp)(?:ed|ing)',
};
const ANY_VERB = new RegExp(`\\b(?:${Object.values(VERBS).join('|')})\\b`, 'gi');
/** "Was already selected", "checked that the page is open" */
const STATE_BEFORE = /\b(?:already|still|is|are|remains?|stays?|previously|pre)[ -]$/i;
const LOOKED_AT = /^ (?:that|whether|if|for)\b/i;

/** Scripts can click and type, too. */
const ACTS = actionsOf(...INPUTS, 'swipe', 'script');

const LONGEST_CLAIM = 200;

export const findGhostSetupNotes = (steps: readonly SetupNoteInput[]): GhostSetupNote[] =>
  steps.flatMap(step => decideSetupNoteGrounding(step) ?? []);

export function decideSetupNoteGrounding(step: SetupNoteInput): GhostSetupNote | undefined {
  const { stepIndex, stepType, status, note = '', toolCallsInWindow } = step;
  if (!['passed', 'warning'].includes(status) || stepType === 'verify') return undefined;
  const verb = claimedVerb(note.replace(/\s+/g, ' '));
  if (!verb || toolCallsInWindow.some(name => ACTS.has(name))) return undefined;
  return {
    stepIndex,
    claim: clipped(note, LONGEST_CLAIM),
    matchedVerb: verb,
    missingAction: Object.keys(VERBS).find(kind => new RegExp(`^(?:${VERBS[kind]})$`).test(verb))!,
    toolCallsInWindow: [...toolCallsInWindow],
  };
}

function claimedVerb(note: string): string | undefined {
  for (const { 0: verb, index } of note.matchAll(ANY_VERB)) {
    const end = index + verb.length;
    const isState =
      STATE_BEFORE.test(note.slice(Math.max(0, index - 20), index)) ||
      LOOKED_AT.test(note.slice(end, end + 10));
    if (!isState && !isDeniedAt(note, index, end)) return verb.toLowerCase();
  }
  return undefined;
}
