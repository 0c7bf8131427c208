/*
 * Chooses how a broad request starts. With a real address and an app map that does not yet show
 * the app as discovered, it hands over to discovery; otherwise the model loop runs on the user's
 * text, and the captured scope is executed after it.
 */
import type { ChatSession } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { isAppDiscovered } from '../../memory/appMap.ts';
import { recallOtherChats } from '../conversation/grounding.ts';
import { runModelLoop } from '../conversation/modelLoop.ts';
import { addInstruction } from '../conversation/openConversation.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { executeCapturedScope } from '../fanOut/capturedScope.ts';
import { discoverAndTest } from './discovery.ts';

/** The first broad request of a chat: a look around the app, then its scope. */
export async function startBroadFirstTurn(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  text: string,
): Promise<void> {
  const url = session.config.initialUrl;
  // The map is read only when there is an address to explore; an empty one or `about:blank` goes
  // straight to the model.
  if (url && url !== 'about:blank' && !(await isKnown(runtime, session, text))) {
    const invalidUrlText = `The project URL \`${url}\` doesn't look like a valid web address — I can't run discovery. Please update it in project settings (something like \`https://your-app.example.com\`) and send another message.`;
    return discoverAndTest(runtime, session, { url, request: text, invalidUrlText });
  }
  // The model asks for an address, or offers what is worth testing next.
  const earlier = await recallOtherChats(runtime, session);
  if (earlier) await addInstruction(runtime, session, '', [earlier]);
  await runModelLoop(runtime, session, text);
  await executeCapturedScope(runtime, session, { hasUserScope: true });
}

async function isKnown(
  runtime: CoordinatorRuntime,
  { projectId }: ChatSession,
  text: string,
): Promise<boolean> {
  // This marker in the text forces a look around, whatever the map holds.
  if (text.includes('!DISCOVERY!')) return false;
  try {
    return isAppDiscovered(await runtime.baseDeps.appMapRepo?.get(projectId));
  } catch (error) {
    // An unreadable map counts as an unknown app: the price is one more discovery, not a failed
    // turn.
    runtime.log('warn', 'QAModel', 'App map unreadable', { error: messageOf(error) });
    return false;
  }
}
