// Links that open the application: the web service signs a user in with them, or asks for a restore.
import { LINK_SCHEME } from '../shell/scheme.ts';
import type { AuthStore } from './authStore.ts';
import type { Emit } from './ipc/register.ts';
import type { UserDialogs } from './userDialogs.ts';

export interface LinkSurroundings {
  auth: Pick<AuthStore, 'claimSignIn'>;
  emit: Emit;
  questions: Pick<UserDialogs, 'ask'>;
}

/** A web service that does not return what it was given leaves open whose link this is. Only the user can tell. */
const askAbout = (accessToken: string) => {
  const account = accountIn(accessToken);
  return {
    title: account ? `Sign in as ${account}?` : 'Sign in with this link?',
    text: [
      `A link wants to sign you in${account ? ` as ${account}` : ', and does not say as whom'}.`,
      'Continue only if that is your own account: your projects will go to it.',
    ].join('\n\n'),
    accept: 'Sign in',
  };
};

const LONGEST_NAME = 100;

/** Whoever writes another name into a token breaks its signature, and the web service refuses it. */
function accountIn(token: string): string | undefined {
  try {
    const { email } = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
    return typeof email === 'string' ? email.replace(/\s+/g, ' ').trim().slice(0, LONGEST_NAME) : undefined;
  } catch {
    return undefined;
  }
}

export function findDeepLink(commandLine: readonly string[]): string | undefined {
  return commandLine.find(part => part.startsWith(`${LINK_SCHEME}://`));
}

/** Links that say nothing the application knows are ignored: anybody can write one. */
export async function handleDeepLink(link: string, surroundings: LinkSurroundings): Promise<void> {
  const url = URL.parse(link);
  if (!url) return;
  const { protocol, host, searchParams } = url;
  // The rest of the link holds tokens.
  console.log(`[main] Deep link from second instance: ${protocol}//${host}`);
  if (host.startsWith('auth')) await signIn(searchParams, surroundings);
  else if (host.startsWith('restore')) restore(searchParams, surroundings);
}

async function signIn(query: URLSearchParams, { auth, emit, questions }: LinkSurroundings): Promise<void> {
  const accessToken = query.get('access_token') || query.get('token');
  if (!accessToken) return;
  const isExpected = auth.claimSignIn(query.get('state'));
  if (!isExpected && !(await questions.ask(askAbout(accessToken)))) return;
  console.log('[main] Sending auth callback to renderer');
  emit('auth:callback', { accessToken, refreshToken: query.get('refresh_token') ?? '' });
}

function restore(query: URLSearchParams, { emit }: LinkSurroundings): void {
  const token = query.get('token');
  if (!token) return;
  console.log('[main] Sending restore request to renderer');
  emit('sync:restore-request', { token });
}
