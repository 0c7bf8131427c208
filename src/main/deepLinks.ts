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

const UNEXPECTED_SIGN_IN = {
  title: 'Sign in with this link?',
  text: [
    'A link wants to sign you in, but you did not begin to sign in here.',
    'Continue only if you opened this link yourself: your projects will go to the account that it belongs to.',
  ].join('\n\n'),
  accept: 'Sign in',
};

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
  if (!auth.claimSignIn() && !(await questions.ask(UNEXPECTED_SIGN_IN))) return;
  console.log('[main] Sending auth callback to renderer');
  emit('auth:callback', { accessToken, refreshToken: query.get('refresh_token') ?? '' });
}

function restore(query: URLSearchParams, { emit }: LinkSurroundings): void {
  const token = query.get('token');
  if (!token) return;
  console.log('[main] Sending restore request to renderer');
  emit('sync:restore-request', { token });
}
