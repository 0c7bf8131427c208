import { appStore, chatNewsAtom, chatRepo, startPlatform } from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { ChatMark, ChatsMark } from './ChatMark.tsx';

test('the mark of an unread chat tells how bad the news are', async () => {
  await startPlatform();
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };
  const chats = await Promise.all(
    ['low', 'high', undefined].map(async severity => {
      const { id: sessionId } = await chatRepo.createSession('p1', config);
      const reported_issues = severity ? [{ id: 'a', severity }] : [];
      const actionArgs = { type: 'findings', data: { reported_issues } };
      const message = { id: 'm', sessionId, role: 'model' as const, timestamp: 1 };
      await chatRepo.addMessage({ ...message, actionName: 'present_checkpoint', actionArgs });
      return sessionId;
    }),
  );
  appStore.set(chatNewsAtom, Object.fromEntries(chats.map(id => [id, { isUnread: true }])));
  const page = await render(
    <StoreProvider store={appStore}>
      {chats.map(id => (
        <ChatMark key={id} sessionId={id} />
      ))}
      <ChatsMark sessionIds={chats} />
    </StoreProvider>,
  );
  const labels = () =>
    page
      .getByRole('img')
      .elements()
      .map(mark => mark.ariaLabel);
  const high = 'Unread, with an issue of high severity';
  await expect.poll(labels).toEqual(['Unread, with an issue of low severity', high, 'Unread', high]);
});
