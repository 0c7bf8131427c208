import { shownAs, wordsOfCard } from '@zorvanta/platform';
import { memo } from 'react';
import styles from './ChatTranscript.module.css';
import type { ChatTurn } from './chatTurns.ts';
import { plainText } from './messageText.ts';

interface UndrawnTurnProps {
  turn: ChatTurn;
  height: number;
  hasWords: boolean;
}

/**
 * Keeps the place of a turn far from the view, with its words, so that the browser's search finds them. It then scrolls
 * there, and the turn is drawn.
 */
export const UndrawnTurn = memo(function UndrawnTurn({ turn, height, hasWords }: UndrawnTurnProps) {
  return (
    <div ref={hideUntilFound} className={styles.undrawn} style={{ height }}>
      {hasWords && turn.messages.map(wordsOf).join('\n')}
    </div>
  );
});

/** React knows this attribute as a yes or no only. */
function hideUntilFound(place: HTMLElement | null): void {
  place?.setAttribute('hidden', 'until-found');
}

function wordsOf(message: ChatTurn['messages'][number]): string {
  const kind = shownAs(message);
  if (kind === 'card') return wordsOfCard(message).join('\n');
  return kind === 'request' || kind === 'answer' ? plainText(message.text ?? '') : '';
}
