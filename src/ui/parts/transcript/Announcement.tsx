import { useState } from 'react';
import type { ChatTurn } from './chatTurns.ts';
import { readEnding } from './endings.ts';
import { plainText } from './messageText.ts';
import { shownAs } from './turnBlocks.ts';

/** Reads new answers out. The transcript itself is silent, or scrolling would read out whatever comes into view. */
export function Announcement({ turn }: { turn: ChatTurn }) {
  const latest = turn.messages.findLast(message => ['answer', 'ending'].includes(shownAs(message) ?? ''));
  const [idAtStart] = useState(latest?.id);
  const isNew = latest && latest.id !== idAtStart;
  return (
    <div aria-live="polite" className="visually-hidden">
      {isNew && (shownAs(latest) === 'ending' ? readEnding(latest).words : plainText(latest.text ?? ''))}
    </div>
  );
}
