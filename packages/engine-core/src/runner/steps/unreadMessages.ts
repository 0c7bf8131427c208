// What the user writes while the model gives its last answer. The run must not end before the model has read it.

import type { ToolCallResult } from '../../contracts/loop.ts';
import { unlessAborted } from '../../ground/abort.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import type { PlanRun } from '../planRun.ts';
import type { Stage } from '../verdicts/report.ts';

const ENDINGS: ReadonlySet<string> = new Set(['run_complete', 'exploration_blocked', 'propose_update']);

const status = 'user_has_written';
const instruction =
  'The run goes on, because the user has written meanwhile. Read the message, which comes next, do what it asks for as far as the plan allows, and then end the run again.';

export async function readUserFirst(run: PlanRun, toolName: string): Promise<ToolCallResult | undefined> {
  if (!ENDINGS.has(toolName)) return undefined;
  // What the user writes while this report is judged counts as much as what came before.
  run.sentBack.delete(status);
  // A model may have to tell first which of its words are passwords.
  await unlessAborted(run.signal, async () => run.joining);
  return run.userMessages.length > 0 ? answer({ status, instruction }) : undefined;
}

/** Judges take their time, too. */
export const hearUser: Stage = report =>
  report.run.userMessages.length > 0 && report.maySendBack(status)
    ? { reason: status, response: { instruction } }
    : undefined;
