/*
 * Turns the latest findings into suggestions for the message box. The steps are worked out from
 * the findings and the circumstances of the chat, then registered under the message's id. The
 * component itself draws only the dialog for a test account.
 */
import type { FindingsMessageArgs } from '@zorvanta/engine-core';
import { credentialsAtom } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useMemo, useState } from 'react';
import { CredentialModal } from '../../../../parts/account/CredentialModal.tsx';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import { useSuggestions } from '../../panels/suggestions.ts';
import { authRetestRequest, buildNextSteps, readCircumstances } from './nextSteps.ts';

/** Offers above the message box what could be tested next. Only the latest findings do. */
export function NextSteps({ message }: { message: ChatMessage }) {
  const chat = useCardChat();
  const { projectId } = chat;
  // A project without an entry and one with an empty list both count as having no account.
  const hasStoredAccount = Boolean(useAtomValue(credentialsAtom)[projectId]?.length);
  const [isNamingAccount, setIsNamingAccount] = useState(false);
  const steps = useMemo(() => {
    const { data } = message.actionArgs as unknown as FindingsMessageArgs;
    const { readMessages, readSession } = chat;
    // Messages and session are read when the memo runs, and storing an account makes it run again.
    return buildNextSteps(data, readCircumstances(message, readMessages(), readSession(), hasStoredAccount));
  }, [message, chat, hasStoredAccount]);
  const items = steps.map(({ label, description, request }) => ({
    label,
    description,
    // A step without a request is the one that needs an account first; its request is sent once
    // the account is saved.
    onClick: () => (request ? chat.send(request) : setIsNamingAccount(true)),
  }));
  const chatAboutIt = {
    label: 'Chat about it',
    kind: 'chat_redirect' as const,
    onClick: chat.focusMessageBox,
  };
  // With no steps, undefined is passed, so "Chat about it" never stands alone.
  useSuggestions(
    message.id,
    items.length > 0 ? { items: [...items, chatAboutIt], headerLabel: "What's next" } : undefined,
  );
  return (
    isNamingAccount && (
      <CredentialModal
        projectId={projectId}
        title="Use your own test account"
        description="Enter your own login / test account (username, email, PIN, etc.). It's saved to this project and the agent re-tests the signed-in flows with it. Values never appear in chat."
        onClose={() => setIsNamingAccount(false)}
        onSaved={({ name }) => void chat.send(authRetestRequest(name))}
      />
    )
  );
}
