// What an error that ends a run means for its record.
import {
  BrowserUnobservableError,
  isScreenshotTimeoutError,
  recoverPageGuardError,
  recoverSlowSiteError,
} from '../../errors/blockErrors.ts';
import { classifyBrowserError } from '../../errors/browserErrors.ts';
import { classifyDeviceInitError } from '../../errors/deviceErrors.ts';
import { messageOf } from '../../errors/errorText.ts';
import { friendlyLlmErrorText } from '../../errors/llmErrorText.ts';
import {
  contextLimitSummaryMessage,
  isContextLimitErrorMessage,
  isProviderLocationUnsupportedErrorMessage,
  providerUnavailableSummaryMessage,
} from '../../errors/modelErrors.ts';
import { describePageBlock } from '../../errors/pageBlocks.ts';
import { recoverPreflightError } from '../../errors/preflightErrors.ts';
import { UntestableError } from '../../errors/untestable.ts';
import { buildBlockedSummary } from '../../plans/unfinishedRuns.ts';
import type { PlanRun } from '../planRun.ts';
import { book, type RunOutcome } from '../runRecord.ts';
import { unjudgedSteps } from '../unjudgedSteps.ts';
import { progressOf, withoutVerdict } from './unfinishedRun.ts';

/** Tells everybody whom it concerns. A verdict that was booked before stands. */
export async function settleFailure(run: PlanRun, thrown: unknown): Promise<void> {
  const { runtime, session, record } = run;
  const { sink, errorReporter } = runtime.baseDeps;
  // Anything can be thrown. Null becomes an empty object here, and a plain string simply has
  // neither name nor stack.
  const { name, stack } = (thrown ?? {}) as Partial<Error>;
  const details = {
    runId: record.id,
    error: messageOf(thrown),
    name,
    stack: stack?.split('\n', 8).join('\n'),
  };
  // With a verdict already booked there is no outcome. The error is then still logged and
  // reported, but nothing is booked or sent to the user.
  const outcome = run.isDecided ? undefined : outcomeOfFailure(run, thrown);
  const isBlocked = outcome?.status === 'blocked';
  runtime.log(isBlocked ? 'warn' : 'error', 'RunnerRuntime', 'startRun:error', details);
  if (!isBlocked) {
    errorReporter?.captureException?.(thrown, { tags: { source: 'runner_runtime', sessionId: session.id } });
  }
  // Does not depend on the outcome, so a slow site leaves its line in the log even when a verdict
  // stands.
  const site = recoverSlowSiteError(thrown);
  if (site) {
    const { url, totalTimeoutMs, attemptCount } = site;
    const message = `[slow-site] url=${url} totalTimeoutMs=${totalTimeoutMs} attempts=${attemptCount}`;
    sink.emit({ kind: 'log', ts: Date.now(), sessionId: session.id, level: 'info', message });
  }
  if (!outcome) return;
  // Booked before the event goes out, so whoever hears of the error finds the record settled. Only
  // outcomes with an errorMessage send one, which the blocked ones here do not have.
  await book(run, outcome);
  const { errorMessage: error } = outcome;
  if (error) runtime.emit('session:error', { sessionId: session.id, error });
}

/**
 * The cases run from the particular to the general, and the first that fits decides. Whatever fits
 * none of them becomes a plain error.
 */
function outcomeOfFailure(run: PlanRun, thrown: unknown): RunOutcome {
  // Turns errors that have lost their class, for example by becoming text, back into typed ones,
  // so that the checks below can tell them apart. What nobody recognises goes on as it was thrown.
  const error =
    recoverPageGuardError(thrown) ?? recoverPreflightError(thrown) ?? recoverSlowSiteError(thrown) ?? thrown;
  const text = wordsFor(run, error);
  if (error instanceof BrowserUnobservableError) {
    const reason = 'browser_unobservable';
    const summary = buildBlockedSummary({ reason, ...progressOf(run) });
    const stepResults = unjudgedSteps(run, reason);
    return withoutVerdict({ status: 'blocked', terminationReason: reason, summary, stepResults, text });
  }
  if (error instanceof UntestableError) {
    const reason = 'error';
    const outcome = {
      status: reason,
      terminationReason: reason,
      stepResults: unjudgedSteps(run, reason),
    } as const;
    return withoutVerdict({ ...outcome, summary: text, errorMessage: text, text });
  }
  // A page that keeps the run out is told in the chat like a block that the agent reports itself,
  // with the same text as summary and as question.
  const block = describePageBlock(error);
  if (block) {
    const { attempted, obstacle } = block;
    return {
      status: 'blocked',
      terminationReason: 'supervisor_halted',
      summary: text,
      message: {
        text,
        actionName: 'exploration_blocked',
        actionArgs: { attempted, obstacle, question: text },
      },
    };
  }
  // The record gets the general reason for a halt. That the site was slow is told by the summary,
  // which also carries the progress so far, while the chat gets the bare text.
  if (isScreenshotTimeoutError(error)) {
    const summary = buildBlockedSummary({ reason: 'slow_site', detail: text, ...progressOf(run) });
    const stepResults = unjudgedSteps(run);
    const terminationReason = 'supervisor_halted';
    return { status: 'blocked', terminationReason, summary, stepResults, message: { text } };
  }
  // The screens show it beside the chat, but nobody would look for a run there that did not even begin.
  const message = run.currentStep ? undefined : { text };
  return { status: 'error', terminationReason: 'error', summary: text, errorMessage: text, message };
}

/** What the user can do something with, where there is anything of the kind. */
export function wordsFor({ session }: Pick<PlanRun, 'session'>, error: unknown): string {
  // The limits of the model are looked for first, then the device, then the network, and the
  // general wording comes last.
  const text = messageOf(error);
  if (isContextLimitErrorMessage(text)) return contextLimitSummaryMessage({ failure: text });
  if (isProviderLocationUnsupportedErrorMessage(text)) return providerUnavailableSummaryMessage();
  const device = session.config.platform === 'mobile' && classifyDeviceInitError(text);
  if (device) return device.sanitized;
  const { errorClass, host, code } = classifyBrowserError(error);
  if (errorClass === 'permanent_network' && host) {
    return `${host} could not be reached (${code}). Make sure that the app is running and that its address is right, then try again.`;
  }
  // The dot does not match a line break, so "page.goto: net::ERR_FAILED" followed by a call log on
  // the next line yields just "net::ERR_FAILED".
  const navigation = /page\.goto:\s*(.+)/.exec(text)?.[1];
  const { statusCode } = (error ?? {}) as { statusCode?: number };
  return navigation ?? friendlyLlmErrorText(text, { modelId: session.config.model, statusCode });
}
