// What an agent that stops to wait tells about it, and when a long wait means that the page hangs.
import { actionsOf } from '../contracts/actionKinds.ts';
import type { UserPause } from '../contracts/explorer.ts';
import { readEnv } from '../ground/env.ts';

const MAX_WAITING_FOR_CHARS = 120;
const UNKNOWN_RESULT = 'the result';

// ---- What is awaited

/** In a child's summary: it waits for something that is under way. */
export function buildWaitMarker(waitingFor: string): string {
  const text = waitingFor.replace(/[[\]]/g, '').trim().slice(0, MAX_WAITING_FOR_CHARS);
  return `[wait: ${text || UNKNOWN_RESULT}]`;
}

const WAIT_PHRASE = /^(?:please\s+)?wait(?:ing)?\b\s*(?:(?:for|until|while|on)\b)?/i;

/** "Waiting for the export to finish." is a wait for "the export to finish". */
export function deriveWaitingForFromIntent(intent: string): string {
  const whole = intent.trim();
  let awaited = whole.replace(WAIT_PHRASE, '').trim();
  while (/[.?!]$/.test(awaited)) awaited = awaited.slice(0, -1);
  return (awaited.trim() || whole).slice(0, MAX_WAITING_FOR_CHARS) || UNKNOWN_RESULT;
}

// ---- What the user is asked for

export function classifyAskUserPauseKind(pause: {
  emailWait: boolean;
  hasWaitingFor: boolean;
}): UserPause['kind'] {
  if (pause.emailWait) return 'email_wait';
  return pause.hasWaitingFor ? 'generic_wait' : 'input_wait';
}

const SUPPLIED_INPUT =
  /(?<!\w)(?:upload|attach|attachment|file|document|pdf|spreadsheet|csv|image|photo|screenshot|logo|contract|invoice|offer|resume|cv|export|the path to)(?!\w)/i;

/** The question asks for a file or something like it, which the user has to hand over. */
export const askForSuppliedInput = (question: string): boolean => SUPPLIED_INPUT.test(question);

// ---- Waits that go on and on

/** How long an agent may keep waiting before somebody decides what the wait means. */
export const waitEscalateMs = (): number => positiveNumber('WAIT_ESCALATE_MS', 60_000);
/** How often the user is asked about one wait before an unchanged page counts as hanging. */
export const waitEscalateMaxCycles = (): number => positiveNumber('WAIT_ESCALATE_MAX_CYCLES', 3);

function positiveNumber(variable: string, fallback: number): number {
  const value = Number(readEnv(variable));
  return value > 0 && Number.isFinite(value) ? value : fallback;
}

/** After one of these, a wait is for a page to load. */
export const NAVIGATE_TRIGGER_TOOLS: ReadonlySet<string> = new Set([
  ...actionsOf('navigate'),
  ...['navigate_to', 'open_url'],
]);

export const isForPage = (triggerTool: string | null | undefined): boolean =>
  !triggerTool || NAVIGATE_TRIGGER_TOOLS.has(triggerTool);

export interface WaitStreak {
  screenProgressed: boolean;
  /** The last action before the waiting began. */
  triggerTool: string | null | undefined;
  /** Null when no navigation has told. */
  pageSettled: boolean | null | undefined;
  escalationCycles: number;
}

export function classifyWaitStreakKind(streak: WaitStreak): 'page_hang' | 'legitimate_async' {
  if (streak.screenProgressed) return 'legitimate_async';
  const { triggerTool, pageSettled } = streak;
  // A page that has loaded is at rest, however long the agent looks at it.
  const isPageLoad = pageSettled === false || (pageSettled !== true && isForPage(triggerTool));
  return isPageLoad || streak.escalationCycles >= waitEscalateMaxCycles() ? 'page_hang' : 'legitimate_async';
}
