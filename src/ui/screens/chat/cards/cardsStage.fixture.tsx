// A chat with nothing but cards, for measurements.
import { appStore, IDLE, PlatformProvider, startPlatform } from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { MemoryRouter } from 'react-router';
import { PLANS } from '../../../../../tests/stand/replay/askingTurns.ts';
import { FINDINGS } from '../../../../../tests/stand/replay/findingsTurns.ts';
import type { RecordedTurn } from '../../../../../tests/stand/replay/recordedTurns.ts';
import '../../../kit/base.css';
import { ChatTranscript } from '../../../parts/transcript/ChatTranscript.tsx';
import { type CardChat, CardChatContext } from '../../../parts/transcript/cardChat.ts';
import { ChatRecorder, SESSION } from '../../../parts/transcript/recordedChat.fixture.ts';
import { loadCards, ResponseCard } from '../responses.tsx';

const ANSWER = `The checkout works from the cart to the confirmation, with **one defect** that costs orders.

- The discount code \`SUMMER10\` changes nothing
- Everything else passed`;

/**
 * Awaited at the top level, so nothing below runs before the platform has started.
 */
const platform = await startPlatform();
const host = { Card: ResponseCard };
const chat: CardChat = {
  projectId: 'project',
  sessionId: SESSION,
  // The cards need these functions but nothing may come of them: no message is sent, and no
  // history is read that could vary between measurements.
  send: async () => {},
  readMessages: () => [],
  readSession: () => null,
  changeConfig: async () => {},
  focusMessageBox: () => {},
};

class CardsStage {
  /**
   * Undefined until the first open, and afterwards the root that the next open has to unmount.
   */
  #root: Root | undefined;

  open(kind: 'cards' | 'texts', turnCount: number): void {
    // Recorded before the old tree goes, so building the messages is no part of the rendering.
    const { messages } = recordChat(kind, turnCount);
    // A container can hold one React root at a time, so the old one goes before createRoot is
    // called on the same element. It also makes each open start from an empty page.
    this.#root?.unmount();
    this.#root = createRoot(document.getElementById('root') as HTMLElement);
    // Renders synchronously, so the transcript is in the DOM when open returns and the caller can
    // measure around the call.
    flushSync(() =>
      this.#root?.render(
        <StoreProvider store={appStore}>
          <PlatformProvider {...platform}>
            <MemoryRouter>
              <CardChatContext value={chat}>
                <ChatTranscript
                  messages={messages}
                  activity={IDLE}
                  host={host}
                  screenshots={{}}
                  onScreenshotsNeeded={async () => {}}
                />
              </CardChatContext>
            </MemoryRouter>
          </PlatformProvider>
        </StoreProvider>,
      ),
    );
  }
}

/**
 * Each turn is a question and its answer. For 'cards' the two kinds alternate: three turns give a
 * plan, findings and a plan.
 */
function recordChat(kind: 'cards' | 'texts', turnCount: number): ChatRecorder {
  const chat = new ChatRecorder();
  for (let turn = 0; turn < turnCount; turn++) {
    chat.user('Test the checkout');
    if (kind === 'texts') chat.answer(ANSWER);
    else chat.add(cardOf(turn % 2 === 0 ? PLANS : FINDINGS));
  }
  return chat;
}

function cardOf({ events }: RecordedTurn) {
  const event = events.find(each => each.kind === 'message' && each.actionName === 'present_checkpoint');
  // Covers a missing event, and narrows the union type too, which the callback of find does not do
  // here.
  if (event?.kind !== 'message') throw new Error('This turn has no card.');
  // `kind` belongs to the recording alone; the rest is the message.
  const { kind: _, ...message } = event;
  return message;
}

declare global {
  interface Window {
    cardsStage: CardsStage;
  }
}

// Two turns contain both kinds of card, so their code is loaded before the stage appears on
// window. Whoever waits for `cardsStage` does not measure that loading.
await loadCards(recordChat('cards', 2).messages);
window.cardsStage = new CardsStage();
