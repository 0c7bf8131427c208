import type { BrowserActionRequest, EnvState, EnvStateMetadata } from '../contracts/browserService.ts';
import type { ActionOutcome } from './actions/action.ts';
import { captureState } from './capture/captureState.ts';
import { watchForBlocks } from './guards/watchForBlocks.ts';
import { keepInside } from './navigation/keepInside.ts';
import type { BrowserSession } from './sessions/session.ts';

/**
 * One action from beginning to end. By now the action has happened and its effect has shown; what follows looks at
 * where that has led, and shows the page.
 */
export async function finishAction(
  session: BrowserSession,
  request: BrowserActionRequest,
  outcome: ActionOutcome,
): Promise<EnvState> {
  const containment = await keepInside(session, request);
  await watchForBlocks(session, request);
  const state = await captureState(session, {
    full: outcome.fullOutline === true || request.args.fullSnapshot === true,
    picture: outcome.picture,
  });
  return { ...state, metadata: describeAction(session, { ...outcome.metadata, ...containment }) };
}

function describeAction(session: BrowserSession, metadata: EnvStateMetadata): EnvStateMetadata {
  const notes = [metadata.note, ...session.takeNotes()].filter(Boolean);
  return {
    ...metadata,
    ...(notes.length > 0 && { note: notes.join('\n') }),
    ...session.tabs.describe(),
    events: session.activity.takeDigest(),
  };
}
