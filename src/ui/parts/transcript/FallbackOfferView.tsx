/*
 * Draws an offer to run the test elsewhere when the message's action arguments carry one. Without
 * an offer, the same block is passed on as a plain answer, so its text still shows.
 */
import type { AssistantV2FallbackOffer } from '@zorvanta/engine-core';
import { AnswerView } from './AnswerView.tsx';
import { OwnMachineFallbackPanel } from './OwnMachineFallbackPanel.tsx';
import type { BlockProps } from './transcriptContext.ts';

export function FallbackOfferView(props: BlockProps<'fallbackOffer'>) {
  const offer = props.block.message.actionArgs?.offer as AssistantV2FallbackOffer | undefined;
  if (!offer) return <AnswerView {...props} block={{ ...props.block, kind: 'answer' }} />;
  return <OwnMachineFallbackPanel offer={offer} />;
}
