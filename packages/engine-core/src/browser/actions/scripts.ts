import type { CDPSession } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { ScriptReport } from '../../inPage/scriptTools.ts';
import { watchForEffect } from '../activity/settle.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { stopBusyScript } from '../tabs/stopScript.ts';
import type { ActionHandlers } from './action.ts';
import { keepScriptInside } from './scriptRequests.ts';

const LONGEST_CODE = 4000;
const LONGEST_RESULT = 5000;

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
    session.log('run_js', { length: code.length, url: session.page.url() });
    const watch = await watchForEffect(session);
    const metadata = await keepScriptInside(session, () => runInPage(session, code));
    await watch.settle({ expectsEffect: false });
    return { metadata };
  },
};

/** The protocol runs what a page's security policy forbids to scripts of its own. */
async function runInPage({ page, host, guards }: BrowserSession, code: string): Promise<EnvStateMetadata> {
  const { script: patience } = host.patience;
  const isAnswering = await askPage(page, 'describeValue', null).catch(() => undefined);
  if (!isAnswering)
    return { error: 'The page is busy with scripts of its own and does not answer, so nothing was run.' };
  const devTools = await page.context().newCDPSession(page);
  try {
    return await withLimit(
      'script',
      patience,
      run(devTools, code, text => guards.secrets.hideIn(text)),
    );
  } catch (error) {
    if (error instanceof TimeLimitError) {
      await stopBusyScript(devTools);
      return { error: `The script did not end within ${patience / 1000} seconds.` };
    }
    const { message } = error as Error;
    if (!/navigated|destroyed/i.test(message)) return { error: `The script did not end: ${message}` };
    return { jsResult: { value: 'undefined', truncated: false }, note: 'The script led to another page.' };
  } finally {
    devTools.detach().catch(() => {}); // The script has closed the page.
  }
}

async function run(
  devTools: CDPSession,
  code: string,
  hideSecrets: (text: string) => string,
): Promise<EnvStateMetadata> {
  const asExpression = `async () => (\n${code.replace(/[\s;]+$/, '')}\n)`;
  const asStatements = `async () => {\n${code}\n}`;
  const isExpression = (await syntaxErrorIn(devTools, asExpression)) === undefined;
  const syntaxError = isExpression ? undefined : await syntaxErrorIn(devTools, asStatements);
  if (syntaxError) return { error: `The script has an error, and nothing was run. ${syntaxError}` };

  const { result, exceptionDetails } = await devTools.send('Runtime.evaluate', {
    expression: `zorvantaPageTools.reportOn(${isExpression ? asExpression : asStatements})`,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  if (exceptionDetails) return { error: `The script failed. ${messageIn(exceptionDetails)}` };
  const report = result.value as ScriptReport;
  if (report.thrown !== undefined)
    return { error: `The script failed. ${hideSecrets(report.thrown).slice(0, LONGEST_RESULT)}` };
  const value = hideSecrets(report.value);
  return {
    jsResult: { value: value.slice(0, LONGEST_RESULT), truncated: value.length > LONGEST_RESULT },
  };
}

/** A function that is not called does nothing, but it must be written correctly. */
async function syntaxErrorIn(devTools: CDPSession, definition: string): Promise<string | undefined> {
  const { exceptionDetails } = await devTools.send('Runtime.evaluate', { expression: `(${definition})` });
  return exceptionDetails && messageIn(exceptionDetails);
}

const messageIn = ({ exception, text }: { text: string; exception?: { description?: string } }): string =>
  (exception?.description ?? text).split('\n')[0]!;
