import { type CardName, cardNameOf } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { Component, type PropsWithChildren, type ReactNode, Suspense } from 'react';
import { AnswerView } from './AnswerView.tsx';
import type { LateView } from './lateView.ts';
import type { CardProps } from './transcriptContext.ts';

export type CardViews = Partial<Record<CardName, LateView<CardProps>>>;

/** Draws a message that the user can decide on. One without a card stands there as text. */
export function MessageCard({ cards, ...props }: CardProps & { cards: CardViews }) {
  const name = cardNameOf(props.message);
  const Card = name && cards[name]?.View;
  const text = <AnswerView block={{ kind: 'answer', message: props.message }} />;
  if (!Card) return text;
  return (
    <TextInstead text={text}>
      <Suspense>
        <Card {...props} />
      </Suspense>
    </TextInstead>
  );
}

/** Resolves when the cards of these messages can be drawn at once, or never will be. */
export async function loadCardsOf(messages: readonly ChatMessage[], cards: CardViews): Promise<void> {
  const names = new Set(messages.map(cardNameOf));
  await Promise.allSettled(Array.from(names, name => name && cards[name]?.load()));
}

/** Agents write what is on the cards. One that cannot be drawn must not take the chat with it. */
class TextInstead extends Component<PropsWithChildren<{ text: ReactNode }>, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    return this.state.hasFailed ? this.props.text : this.props.children;
  }
}
