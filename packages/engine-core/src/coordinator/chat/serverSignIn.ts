// What the server of the app asks for before it shows any page: an agent that took it for an account of the app would look
// for a login that is not there.
import type { ChatSession } from '@zorvanta/shared-types';
import { signInsWithin, signInTold } from '../../accounts/serverSignIn.ts';
import type { TypedAccount } from '../../accounts/typedAccounts.ts';
import type { ServerSignIn } from '../../contracts/services.ts';
import { SIGN_IN_CODE } from '../../errors/browserErrors.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { LeadAgent } from '../lead.ts';

/** Nobody could open the app, and the user was asked for the two. */
export const isServerAsking = ({ pauseState }: Partial<ChatSession>): boolean =>
  pauseState?.reason === 'awaiting_url_correction' && pauseState.raw.includes(SIGN_IN_CODE);

/** Within an address, or told in words. Never fails. */
export async function keepServerSignIn(
  runtime: LeadAgent,
  session: Pick<ChatSession, 'projectId'> & Partial<ChatSession>,
  text: string,
  account: TypedAccount | undefined,
): Promise<void> {
  // Who reads the message again, while agents work, must not close their browser.
  if (!session.config) return;
  const signIns = signInsWithin(text);
  for (const signIn of signIns) await store(runtime, session, signIn);
  if (signIns.length === 0 && account) runtime.chat.serverSignIn = account;
}

/** What was told in words is for the app under test, and only the sense of the message tells which address that is. */
export async function giveServerSignIn(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { chat } = runtime;
  const signIn = chat.serverSignIn && signInTold(chat.serverSignIn, session.config.initialUrl);
  if (!signIn) return;
  chat.serverSignIn = undefined;
  await store(runtime, session, signIn);
}

async function store(
  runtime: LeadAgent,
  { projectId }: Pick<ChatSession, 'projectId'>,
  signIn: ServerSignIn,
): Promise<void> {
  const { computerUseService: browser, secretsService } = runtime.baseDeps;
  if (!projectId) return;
  try {
    await secretsService?.setSiteSignIn?.(projectId, signIn);
    // An open browser would never learn of it.
    await browser?.cleanupSession(runtime.sessionId);
  } catch (error) {
    // The server will ask for it, and so will the agent.
    runtime.log('warn', 'CoordinatorRuntime', 'A sign-in could not be stored', { error: messageOf(error) });
  }
}
