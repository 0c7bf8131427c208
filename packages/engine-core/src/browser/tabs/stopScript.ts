import type { CDPSession } from 'playwright-core';
import { withLimit } from '../limits.ts';

const ANSWER_LIMIT_MS = 500;

/**
 * Ends a script that does not give the page's thread back. Very short loops cannot be interrupted, so it may go on. A
 * page that answers is left alone: the order would end whatever runs next. The connection must be older than the
 * script, because a busy page accepts no new one.
 */
export async function stopBusyScript(devTools: CDPSession): Promise<'not busy' | 'stopped' | 'goes on'> {
  const succeeds = (work: Promise<unknown>) =>
    withLimit('page', ANSWER_LIMIT_MS, work).then(
      () => true,
      () => false,
    );
  if (await succeeds(devTools.send('Runtime.evaluate', { expression: '0' }))) return 'not busy';
  return (await succeeds(devTools.send('Runtime.terminateExecution'))) ? 'stopped' : 'goes on';
}
