/*
 * Runs code of the agent in the page over the DevTools protocol and returns the result as text of
 * limited length. The code is first checked, then parsed as an expression or as statements, then
 * tried in a mode that forbids changes, and only run in earnest if that gives no answer. The
 * scripts rely on zorvantaPageTools in the page to turn what they return or throw into a report.
 * Time limits and page changes become messages or plain results on the way out.
 */
import type { CDPSession, Page } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { ScriptReport } from '../../inPage/scriptTools.ts';
import { watchForEffect } from '../activity/settle.ts';
import { noteScript, refuseScript } from '../fields/scriptedPages.ts';
import { refuseName } from '../fields/secretPlaces.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { stopBusyScript } from '../tabs/stopScript.ts';
import type { ActionHandlers } from './action.ts';
import { keepScriptInside } from './scriptRequests.ts';

const LONGEST_CODE = 4000;
const LONGEST_RESULT = 5000;
/** Scripts that are watched run slowly. */
const LONGEST_READING_MS = 500;

export const scriptActions: ActionHandlers<'run_js'> = {
  async run_js({ session, args: { code } }) {
    if (typeof code !== 'string' || code.trim() === '')
      return { metadata: { error: 'There is no code to run.' } };
    if (code.length > LONGEST_CODE)
      return {
        metadata: {
          error: `The code has ${code.length} characters, and ${LONGEST_CODE} are allowed. Nothing was run.`,
        },
      };
    // The page is only asked about when the code itself gives no reason to refuse.
    const refusal = refuseName(code) ?? (await refuseScript(session));
    if (refusal) return { metadata: { error: refusal } };
    session.log('run_js', { length: code.length, url: session.page.url() });
    // The watch starts before the script, so that effects are seen from the beginning. No effect
    // is expected, because a script may just read.
    const watch = await watchForEffect(session);
    const metadata = await keepScriptInside(session, () => runInPage(session, code));
    await watch.settle({ expectsEffect: false });
    return { metadata };
  },
};

/** The protocol runs what a page's security policy forbids to scripts of its own. */
async function runInPage(
  { page, host, guards, config }: BrowserSession,
  code: string,
): Promise<EnvStateMetadata> {
  const { script: patience } = host.patience;
  // A small question comes first, so that a page which is already stuck is told apart from a
  // script that hangs, and the message can say that nothing was run.
  const isAnswering = await askPage(page, 'describeValue', null).catch(() => undefined);
  if (!isAnswering)
    return { error: 'The page is busy with scripts of its own and does not answer, so nothing was run.' };
  const devTools = await page.context().newCDPSession(page);
  try {
    // One limit covers the syntax checks, the trial without changes and the real run together.
    return await withLimit(
      'script',
      patience,
      run(page, devTools, code, text => guards.secrets.hideIn(text, config)),
    );
  } catch (error) {
    if (error instanceof TimeLimitError) {
      // The limit only ends the waiting. A loop would go on blocking the page if it were not
      // stopped as well.
      await stopBusyScript(devTools);
      return { error: `The script did not end within ${patience / 1000} seconds.` };
    }
    const { message } = error as Error;
    // Leaving the page destroys the context that the script runs in, and the protocol reports that
    // as an error. It is what the script asked for, so it counts as a result without a value.
    if (!/navigated|destroyed/i.test(message)) return { error: `The script did not end: ${message}` };
    return { jsResult: { value: 'undefined', truncated: false }, note: 'The script led to another page.' };
  } finally {
    devTools.detach().catch(() => {}); // The script has closed the page.
  }
}

async function run(
  page: Page,
  devTools: CDPSession,
  code: string,
  hideSecrets: (text: string) => string,
): Promise<EnvStateMetadata> {
  // Closing semicolons are cut off, because (1;) is no expression. The line breaks keep a comment
  // at the end of the code from swallowing the bracket.
  const asExpression = `() => (\n${code.replace(/[\s;]+$/, '')}\n)`;
  const asStatements = `() => {\n${code}\n}`;
  const isExpression = (await syntaxErrorIn(devTools, `async ${asExpression}`)) === undefined;
  // Only code that fails as an expression is parsed as statements, and then this second error is
  // the one reported. Statements give a value only through return.
  const syntaxError = isExpression ? undefined : await syntaxErrorIn(devTools, `async ${asStatements}`);
  if (syntaxError) return { error: `The script has an error, and nothing was run. ${syntaxError}` };

  const script = isExpression ? asExpression : asStatements;
  // No report means that the script waits, took too long or tried to change something. It can then
  // run again from the start, since the trial was stopped before its first change.
  let report = await readOnly(devTools, script);
  if (!report) {
    await noteScript(page);
    // Here promises are awaited, and the script counts as started by the user, which some browser
    // functions demand.
    const { result, exceptionDetails } = await devTools.send('Runtime.evaluate', {
      expression: `zorvantaPageTools.reportOn(async ${script})`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) return { error: `The script failed. ${messageIn(exceptionDetails)}` };
    report = result.value as ScriptReport;
  }
  if (report.thrown !== undefined)
    return { error: `The script failed. ${hideSecrets(report.thrown).slice(0, LONGEST_RESULT)}` };
  // Hiding comes before cutting, because a cut through the middle of a secret would leave a part
  // that no longer matches.
  const value = hideSecrets(report.value);
  return {
    jsResult: { value: value.slice(0, LONGEST_RESULT), truncated: value.length > LONGEST_RESULT },
  };
}

/**
 * What a script finds that changes nothing, and so leaves nothing behind in the page. The browser stops all others before
 * their first change, and then there is no answer.
 */
async function readOnly(devTools: CDPSession, script: string): Promise<ScriptReport | undefined> {
  // What waits goes on unwatched.
  if (/async|await/.test(script)) return undefined;
  // The browser itself ends the trial after 500 ms, so a loop cannot use up the patience here.
  const reading = devTools.send('Runtime.evaluate', {
    expression: `zorvantaPageTools.reportAtOnce(${script})`,
    throwOnSideEffect: true,
    timeout: LONGEST_READING_MS,
    returnByValue: true,
  });
  const answer = await reading.catch(() => undefined); // It took too long.
  return answer?.exceptionDetails ? undefined : (answer?.result.value as ScriptReport | undefined);
}

/** A function that is not called does nothing, but it must be written correctly, and be all that there is. */
async function syntaxErrorIn(devTools: CDPSession, definition: string): Promise<string | undefined> {
  // Code that closes the bracket round it turns the definition into a list whose middle part would
  // run. With side effects forbidden, a change in it raises an exception, and the code is turned
  // down like any other error.
  const { exceptionDetails } = await devTools.send('Runtime.evaluate', {
    expression: `(${definition})`,
    throwOnSideEffect: true,
  });
  return exceptionDetails && messageIn(exceptionDetails);
}

/**
 * The description of an error goes on with its stack, so only the first line is kept. A thrown
 * value without a description leaves the general text.
 */
const messageIn = ({ exception, text }: { text: string; exception?: { description?: string } }): string =>
  (exception?.description ?? text).split('\n')[0]!;
