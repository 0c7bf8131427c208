/*
 * Turns the areas picked on a scope card into a stored approval and a message to the agent.
 * readSignIn first brings both forms of sign-in to one shape; then the accounts are saved, the
 * card's arguments rewritten and, when both have succeeded, the message sent. If either fails, the
 * user gets a toast and the function ends there.
 */
import type { ScopeMessageArgs } from '@zorvanta/engine-core';
import { appStore, decide, hostFailureText, showToast, trackEvent } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { type Account, saveAccount } from '../../../../parts/account/accounts.ts';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import type { AuthChoice } from '../../panels/suggestions.ts';
import { offerTestEmail } from '../testEmail.ts';
import { approvalMessage, approvedScope, testEmailIn } from './scopeApproval.ts';

/**
 * Approves areas of a scope, by their places. The agent only hears of it when everything is stored. `signIn` is the
 * answer to how it gets behind a login, or else what the user has entered for the accounts that the scope needs.
 */
export function useScopeApproval(message: ChatMessage, signIn: AuthChoice | readonly Account[]) {
  const { projectId, sessionId, send } = useCardChat();
  const { data } = message.actionArgs as unknown as ScopeMessageArgs;

  return async (places: readonly number[], action: string) => {
    // The areas are filtered, not the places, so a repeated or unknown place adds nothing: of
    // three areas, places [0, 2, 2] keep two, and isWhole is false.
    const kept = data.areas.filter((_, place) => places.includes(place));
    const { accounts, testEmail, authMethod } = readSignIn(signIn);
    try {
      for (const account of accounts) await saveAccount(projectId, account);
      await decide<ScopeMessageArgs>(message, args => approvedScope(args, places));
    } catch (error) {
      console.error('[scope] The approval was not stored:', error);
      showToast(appStore, `Nothing was started: ${hostFailureText(error)}`, { kind: 'error' });
      return;
    }
    if (testEmail) await offerTestEmail(sessionId, testEmail);
    trackEvent(action, sessionId, {
      keptCount: kept.length,
      totalCount: data.areas.length,
      userProvidedTestEmail: testEmail !== undefined,
    });
    const isWhole = kept.length === data.areas.length;
    await send(approvalMessage({ kept, isWhole, accounts, testEmail, authMethod }));
  };
}

function readSignIn(signIn: AuthChoice | readonly Account[]) {
  let entered: readonly Account[] = [];
  let authMethod: AuthChoice['authMethod'] | undefined;
  if ('authMethod' in signIn) {
    ({ authMethod } = signIn);
    if (authMethod === 'creds') entered = [{ name: signIn.email, secret: signIn.password }];
  } else {
    entered = signIn;
  }
  return {
    authMethod,
    accounts: entered
      .map(({ name, secret }) => ({ name: name.trim(), secret }))
      .filter(({ name, secret }) => name && secret.trim()),
    testEmail: testEmailIn(entered.map(({ name }) => name)),
  };
}
