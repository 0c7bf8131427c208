import { useAtomValue } from 'jotai';
import { memo, type ReactNode, Suspense } from 'react';
import { useCardChat } from '../../../parts/transcript/cardChat.ts';
import { LateView } from '../../../parts/transcript/lateView.ts';
import { useQuestionsPlace } from './openQuestions.ts';
import { isStaleConversation } from './staleConversation.ts';
import { closedSuggestionsAtom, composerSuggestionsAtom } from './suggestions.ts';

const QuestionsPanel = new LateView(
  async () => (await import('../cards/questions/OpenQuestionsCard.tsx')).OpenQuestionsCard,
);
const SuggestionsPanel = new LateView(async () => (await import('./SuggestionsPanel.tsx')).SuggestionsPanel);

/** What the user can answer above the message box. Questions come first: the agent waits for them. */
export const ChatPanel = memo(function ChatPanel() {
  const { open, isInPanel } = useQuestionsPlace();
  const suggestions = useOpenSuggestions();
  let panel: ReactNode = null;
  if (open && isInPanel) panel = <QuestionsPanel.View key={open.id} open={open} />;
  else if (suggestions) panel = <SuggestionsPanel.View key={suggestions.ownerId} {...suggestions} />;
  return <Suspense>{panel}</Suspense>;
});

/** A panel says by itself whose turn it is. */
export function WithoutPanel({ children }: { children: ReactNode }) {
  const { isInPanel } = useQuestionsPlace();
  const suggestions = useOpenSuggestions();
  return isInPanel || suggestions ? null : children;
}

function useOpenSuggestions() {
  const { readMessages } = useCardChat();
  const suggestions = useAtomValue(composerSuggestionsAtom);
  const closed = useAtomValue(closedSuggestionsAtom);
  if (!suggestions || suggestions.ownerId === closed) return undefined;
  // After hours the user has other things in mind, but a choice that they have begun can only be sent from here.
  const isStale = isStaleConversation(readMessages().at(-1)?.timestamp);
  return isStale && !suggestions.counter ? undefined : suggestions;
}
