import { formatActionName } from '../tools/browserTools.ts';

const NAMED_DURATION = /\d\s{0,9}(?:ms|s\b|sec|second|min)/i;

/** A user who watches a wait wants to know how long it may take. */
export function appendWaitDurationToIntent(
  intent: string,
  actionName: string,
  args: Record<string, unknown>,
): string {
  const isWait = actionName === 'wait';
  if ((!isWait && actionName !== 'wait_for_element') || NAMED_DURATION.test(intent)) return intent;
  const seconds = Number(isWait ? args.seconds : args.timeoutSeconds);
  if (!Number.isFinite(seconds) || seconds <= 0) return intent;
  return isWait ? `${intent} (${seconds}s)` : `${intent} (up to ${seconds}s)`;
}

/** What a step is for, as its record keeps it and as the user reads it while it runs. */
export function describeIntent(
  actionName: string,
  args: Record<string, unknown>,
  ofCaller: string | undefined,
  label = formatActionName(actionName),
): { stepText: string; shown: string } {
  const ofModel = typeof args.intent === 'string' ? args.intent : '';
  return {
    stepText: ofCaller || ofModel || label,
    shown: appendWaitDurationToIntent(ofModel || ofCaller || label, actionName, args),
  };
}
