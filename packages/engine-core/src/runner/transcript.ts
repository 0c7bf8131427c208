// The run's own copy of its chat, without pictures and without what only the agent needed.
import type { ChatMessage, RunMessage } from '@zorvanta/shared-types';
import { scopeRunMessages } from '../grading/runMessages.ts';

export function transcriptOf(messages: readonly ChatMessage[], runId: string): RunMessage[] {
  return scopeRunMessages(messages, runId)
    .messages.filter(isVisible)
    .map(({ id, role, text, timestamp, actionName, actionArgs, url, hasScreenshot = false, runId }) => ({
      id,
      role,
      text,
      timestamp,
      actionName,
      actionArgs: lightRunArgs(actionArgs, actionName),
      url,
      hasScreenshot,
      runId,
    }));
}

/** Some models write the marks of their own format as text. */
const ONLY_CONTROL_TOKENS = /^\s*(?:<ctrl\d+>\s*)*$/;

function isVisible({ role, text = '', actionName, hasScreenshot }: ChatMessage): boolean {
  if (role === 'system') return hasScreenshot === true;
  return role === 'user' || Boolean(actionName) || !ONLY_CONTROL_TOKENS.test(text);
}

/** What the run's page shows of each action besides the step that it belongs to. */
const SHOWN: Readonly<Record<string, readonly string[]>> = {
  report_issue: [
    'title',
    'description',
    'severity',
    'confidence',
    'issueId',
    'issueConfirmed',
    'issueDismissed',
  ],
  propose_update: [
    'reason',
    'stepIndex',
    'action',
    'newStep',
    'newSteps',
    'updates',
    'stepTexts',
    'applied',
    'cancelled',
  ],
  run_complete: ['screenshots', 'synthesized', 'terminationReason'],
};

function lightRunArgs(args: ChatMessage['actionArgs'], actionName = ''): ChatMessage['actionArgs'] {
  const names = ['stepText', 'planStepIndex', 'status', ...(SHOWN[actionName] ?? [])];
  const shown = names.flatMap(name => {
    const value = args?.[name];
    return value === undefined || value === null || value === '' ? [] : [[name, value]];
  });
  return shown.length > 0 ? Object.fromEntries(shown) : undefined;
}
