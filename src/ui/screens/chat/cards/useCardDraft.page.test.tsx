/*
 * Mounts a one-field card several times under the same chat and card id, to see what useCardDraft
 * brings back. Between the mounts the draft lives in appStore and in the memory of the hook's
 * module, so the steps of the test build on each other.
 */
import { appStore, cardDraftAtom, forgetCardDraftAction, startPlatform } from '@zorvanta/platform';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { type CardChat, CardChatContext } from '../../../parts/transcript/cardChat.ts';
import { useCardDraft } from './useCardDraft.ts';

function Card() {
  const [{ secret }, change] = useCardDraft('card', { secret: '' }, () => ({ secret: '' }));
  return (
    <input aria-label="Secret" value={secret} onChange={({ target }) => change({ secret: target.value })} />
  );
}

test('a secret outlasts a look into another chat, and is neither on the disk nor there once the chat is deleted', async () => {
  await startPlatform();
  const open = async () => {
    const chat = { projectId: 'p1', sessionId: 's1' } as CardChat;
    const page = await render(
      <CardChatContext value={chat}>
        <Card />
      </CardChatContext>,
    );
    return { ...page, secret: page.getByRole('textbox', { name: 'Secret' }) };
  };
  const first = await open();
  await userEvent.fill(first.secret, 'hunter2');
  await first.unmount();
  expect(appStore.get(cardDraftAtom)('s1', 'card')).toEqual({ secret: '' });
  const second = await open();
  await expect.element(second.secret).toHaveValue('hunter2');
  await second.unmount();
  // The hook's own memory is not touched by this. It is passed over because the stored draft is no
  // longer the object it was remembered with.
  appStore.set(forgetCardDraftAction, 's1');
  await expect.element((await open()).secret).toHaveValue('');
});
