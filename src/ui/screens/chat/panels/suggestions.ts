import { appStore } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { atom, useSetAtom } from 'jotai';
import { useEffect } from 'react';

/** What the user can do next, as a card offers it above the message box. */
export interface ComposerSuggestions {
  /** The message of the card. */
  ownerId: string;
  items: readonly Suggestion[];
  /** How much the user has chosen on the card. */
  counter?: { selected: number; total: number };
  /** Has to be answered first. */
  authChoice?: AuthChoiceQuestion;
  headerLabel?: string;
}

export interface Suggestion {
  label: string;
  description?: string;
  /** The panel waits for what it returns. */
  onClick: () => void | Promise<void>;
  disabled?: boolean;
  /** Only leads to the message box. */
  kind?: 'chat_redirect';
}

/** How agents are to get behind a login. */
export interface AuthChoice {
  authMethod: 'autonomous' | 'creds' | 'skip';
  email: string;
  password: string;
}

export const DEFAULT_AUTH_CHOICE: AuthChoice = { authMethod: 'autonomous', email: '', password: '' };

export interface AuthChoiceQuestion {
  nameLabel: string;
  secretLabel: string;
  choice: AuthChoice;
  onChange: (choice: AuthChoice) => void;
}

export const composerSuggestionsAtom = atom<ComposerSuggestions | null>(null);

/** The owner of those that the user has closed. */
export const closedSuggestionsAtom = atom<string | null>(null);

const NUMBERS = /^\s*\d+[.)]?(?:(?:\s*[,;&+]\s*|\s+(?:and\s+)?)\d+[.)]?)*\s*$/i;

/**
 * What the user means by "2" or "1 and 3": no agent knows the numbers of these suggestions. What stands on a scope is chosen
 * there, and what the agent has said since may have numbers of its own.
 */
export function suggestionsCalled(text: string, messages: readonly ChatMessage[]): Suggestion[] {
  const shown = appStore.get(composerSuggestionsAtom);
  const isLastWord = shown?.ownerId === messages.findLast(({ role }) => role === 'model')?.id;
  if (!shown || !isLastWord || shown.counter || shown.ownerId === appStore.get(closedSuggestionsAtom))
    return [];
  if (!NUMBERS.test(text)) return [];
  const numbers = new Set(text.match(/\d+/g)?.map(Number));
  const called = [...numbers].flatMap(number => shown.items[number - 1] ?? []);
  const isClear = called.length === numbers.size && (called.length === 1 || !called.some(({ kind }) => kind));
  return isClear ? called : [];
}

/** Offers what a card suggests until that is undefined or the card goes away. The newest card wins. */
export function useSuggestions(
  ownerId: string,
  suggestions: Omit<ComposerSuggestions, 'ownerId'> | undefined,
): void {
  const publish = useSetAtom(composerSuggestionsAtom);
  // Each time the card is drawn, because what a click does depends on what it shows.
  useEffect(() => {
    if (suggestions) publish({ ownerId, ...suggestions });
  });
  const isOffering = suggestions !== undefined;
  useEffect(() => {
    if (!isOffering) return;
    return () => publish(current => (current?.ownerId === ownerId ? null : current));
  }, [isOffering, ownerId, publish]);
}
