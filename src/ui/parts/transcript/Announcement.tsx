import { shownAs, wordsOfCard } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useState } from 'react';
import type { ChatTurn } from './chatTurns.ts';
import { readEnding } from './endings.ts';
import { plainText } from './messageText.ts';

/** Reads new answers out. The transcript itself is silent, or scrolling would read out whatever comes into view. */
export function Announcement({ turn }: { turn: ChatTurn }) {
  const latest = turn.messages.findLast(message =>
    ['answer', 'card', 'ending'].includes(shownAs(message) ?? ''),
  );
  const [idAtStart] = useState(latest?.id);
  const isNew = latest && latest.id !== idAtStart;
  return (
    <div aria-live="polite" className="visually-hidden">
      {isNew && wordsOf(latest)}
    </div>
  );
}

function wordsOf(message: ChatMessage): string {
  const kind = shownAs(message);
  if (kind === 'ending') return readEnding(message).words;
  // All of its words would take minutes.
  return kind === 'card' ? wordsOfCard(message).slice(0, 2).join('. ') : plainText(message.text ?? '');
}
