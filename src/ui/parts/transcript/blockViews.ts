import type { ComponentType } from 'react';
import { AgentView } from './AgentView.tsx';
import { AnswerView } from './AnswerView.tsx';
import { CardView } from './CardView.tsx';
import { EndingView } from './EndingView.tsx';
import { FallbackOfferView } from './FallbackOfferView.tsx';
import { StepsView } from './StepsView.tsx';
import type { BlockProps } from './transcriptContext.ts';
import type { BlockKind } from './turnBlocks.ts';
import { UserMessage } from './UserMessage.tsx';

/** Every kind of block has its view here, and nowhere else. */
export const BLOCK_VIEWS: { [Kind in BlockKind]: ComponentType<BlockProps<Kind>> } = {
  request: UserMessage,
  steps: StepsView,
  agent: AgentView,
  answer: AnswerView,
  card: CardView,
  fallbackOffer: FallbackOfferView,
  ending: EndingView,
};
