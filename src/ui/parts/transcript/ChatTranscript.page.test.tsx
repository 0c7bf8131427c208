import axe from 'axe-core';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { ChatTranscriptProps } from './ChatTranscript.tsx';
import { type ChatRecorder, discoveryChat, longChat, sampleChat } from './recordedChat.fixture.ts';
import { TranscriptGallery } from './TranscriptGallery.tsx';
import { TranscriptStage } from './transcriptStage.fixture.tsx';

const stage = (chat: ChatRecorder, props: Partial<ChatTranscriptProps> & { openGroups?: string[] } = {}) => (
  <main style={{ display: 'flex', flexDirection: 'column', height: 800 }}>
    <h1 className="visually-hidden">Chat</h1>
    <TranscriptStage allMessages={[...chat.messages]} displayMessages={chat.displayMessages} {...props} />
  </main>
);

const container = () => page.getByRole('region', { name: 'Conversation' }).element();
const turns = () => [...document.querySelectorAll<HTMLElement>('[data-turn]')];
const distanceToEnd = () => container().scrollHeight - container().clientHeight - container().scrollTop;

test('a long chat opens at its end and draws what comes into view, wherever that is', async () => {
  const chat = longChat(300);
  await render(stage(chat));
  await expect.element(page.getByText('Question 299:', { exact: false })).toBeInViewport();
  expect(distanceToEnd()).toBeLessThan(1);
  expect(turns().length).toBeLessThan(20);
  for (const place of [0.5, 0, 0.9]) {
    const top = place * container().scrollHeight;
    container().scrollTo({ top, behavior: 'instant' });
    await expect
      .poll(() => document.elementFromPoint(innerWidth / 2, 400)?.closest('[data-turn]'))
      .toBeTruthy();
  }
  expect(turns().length).toBeLessThan(30);
});

test('a new message draws only its own turn, and stays in view', async () => {
  const chat = sampleChat();
  const screen = await render(stage(chat));
  const changed = new Set<string | undefined>();
  const observer = new MutationObserver(mutations => {
    for (const { target } of mutations) {
      const element = target instanceof Element ? target : target.parentElement;
      changed.add(element?.closest<HTMLElement>('[data-turn]')?.dataset.turn);
    }
  });
  for (const turn of turns()) {
    observer.observe(turn, { subtree: true, childList: true, attributes: true, characterData: true });
  }
  chat.answer('The order history shows both orders.');
  await screen.rerender(stage(chat));
  await expect
    .element(page.getByRole('feed').getByText('The order history shows both orders.'))
    .toBeInViewport();
  expect([...changed]).toEqual(['2']);
});

test('whoever has scrolled up reads on undisturbed until they go back or write', async () => {
  const chat = longChat(20);
  const screen = await render(stage(chat));
  container().scrollTo({ top: container().scrollTop - 900, behavior: 'instant' });
  await expect.element(page.getByRole('button', { name: 'Go to the latest message' })).toBeVisible();
  const read = document.elementFromPoint(innerWidth / 2, 400)?.closest('[data-turn]') as Element;
  const { top } = read.getBoundingClientRect();
  chat.answer('Still working.');
  await screen.rerender(stage(chat));
  await expect.element(page.getByRole('feed').getByText('Still working.')).toBeInTheDocument();
  expect(read.getBoundingClientRect().top).toBeCloseTo(top, 0);

  chat.user('Thanks, stop there.');
  await screen.rerender(stage(chat));
  await expect.element(page.getByText('Thanks, stop there.')).toBeInViewport();
});

test('a message is edited and sent again by keyboard', async () => {
  const onResubmit = vi.fn();
  await render(stage(sampleChat(), { onResubmit }));
  const editor = page.getByRole('textbox', { name: 'Edit message' });
  const edit = page.getByRole('button', { name: 'Edit message' }).nth(1);

  (edit.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(editor).toHaveFocus();
  await userEvent.keyboard(' Twice.{Shift>}{Enter}{/Shift}And slowly. ');
  // A click beside it must not cost anybody their words.
  await userEvent.click(document.body, { position: { x: 5, y: 5 } });
  await expect.element(editor).toHaveValue('Now check the rest of the site. Twice.\nAnd slowly. ');
  await userEvent.click(editor);
  await userEvent.keyboard('{Enter}');
  expect(onResubmit.mock.calls).toEqual([['m6', 'Now check the rest of the site. Twice.\nAnd slowly.']]);

  await edit.click();
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}{Enter}');
  await expect.element(page.getByRole('button', { name: 'Resubmit' })).toBeDisabled();
  await userEvent.keyboard('{Escape}');
  await expect.element(editor).not.toBeInTheDocument();
  await expect.element(edit).toHaveFocus();
  expect(onResubmit).toHaveBeenCalledOnce();
});

test('an edited message keeps its words while the user looks something up far away', async () => {
  await render(stage(longChat(100), { onResubmit: () => {} }));
  await page.getByRole('button', { name: 'Edit message' }).first().click();
  await userEvent.keyboard(' And the filters?');
  (document.activeElement as HTMLElement).blur();
  container().scrollTo({ top: 0, behavior: 'instant' });
  await expect.element(page.getByText('Question 0:', { exact: false })).toBeInViewport();
  container().scrollTo({ top: 4000, behavior: 'instant' });
  await expect.poll(() => document.querySelector('[data-turn="0"]')).toBeNull();
  expect(document.querySelector('textarea')?.value).toMatch(/And the filters\?$/);
});

test('screenshots load when they are looked at, and open where they were clicked', async () => {
  const chat = sampleChat();
  await render(stage(chat));
  await expect.poll(() => document.images.length).toBe(5); // the steps in view; the others are folded
  container().scrollTo({ top: 0, behavior: 'instant' });
  await page.getByRole('button', { name: '4 actions completed' }).click();
  await page.getByRole('button', { name: 'Enter the discount code' }).click();

  const gallery = page.getByRole('dialog');
  await expect.element(gallery.getByText('3 / 4')).toBeVisible();
  await expect.element(gallery.getByRole('img', { name: 'Enter the discount code' })).toBeVisible();
  await userEvent.keyboard('{ArrowRight}{ArrowRight}');
  await expect.element(gallery.getByRole('heading')).toHaveTextContent('Open the shop');
  await userEvent.keyboard('{Escape}');
  await expect.element(gallery).not.toBeInTheDocument();
});

test('a screenshot that was deleted is not awaited for ever', async () => {
  const { messages } = sampleChat();
  const request = { userTimestamp: 0, initialIndex: 0 };
  await render(
    <TranscriptGallery
      allMessages={messages}
      request={request}
      onScreenshotsNeeded={async () => {}}
      onClose={() => {}}
    />,
  );
  await expect.element(page.getByText('This screenshot is no longer stored.')).toBeVisible();
});

const liveAction = {
  actionName: 'click_at',
  intent: 'Open the history',
  status: 'started',
  stepIndex: 8,
} as const;

test.each(['end', 'record'])('an action shows once while it runs, when its %s comes first', async first => {
  const chat = sampleChat();
  const screen = await render(stage(chat, { isBusy: true, liveAction }));
  const rows = page.getByRole('listitem').filter({ hasText: 'Open the history' });
  await expect.poll(() => rows.elements().length).toBe(1);
  if (first === 'record') chat.step('click_at', 'Open the history');
  await screen.rerender(stage(chat, { isBusy: true, liveAction: first === 'record' ? liveAction : null }));
  await expect.poll(() => rows.elements().length).toBe(1);
  if (first === 'end') chat.step('click_at', 'Open the history');
  await screen.rerender(stage(chat, { isBusy: true }));
  await expect.poll(() => rows.elements().length).toBe(1);
  await expect.element(page.getByRole('status', { name: 'Running' })).not.toBeInTheDocument();
});

test('an action that failed says so until the agent goes on', async () => {
  const chat = sampleChat();
  const failed = { ...liveAction, status: 'error', error: 'The page is gone.' } as const;
  const screen = await render(stage(chat, { isBusy: true, liveAction }));
  await screen.rerender(stage(chat, { isBusy: true, liveAction: failed }));
  await expect.element(page.getByText('Open the history (The page is gone.)')).toBeVisible();
  chat.answer('I try another way.');
  await screen.rerender(stage(chat, { isBusy: true, liveAction: failed }));
  await expect.element(page.getByText('Open the history')).not.toBeInTheDocument();
});

test.each([1440, 390])('everything suits screen readers and fits into %i pixels', async width => {
  await page.viewport(width, 900);
  const screen = await render(stage(sampleChat(), { onResubmit: () => {}, openGroups: ['0-0'] }));
  const violations = async () => {
    const { violations } = await axe.run();
    return violations.flatMap(({ id, nodes }) => nodes.map(node => `${id}: ${node.html}`));
  };
  document.title = 'Chat';
  expect(await violations()).toEqual([]);
  expect(container().scrollWidth).toBe(container().clientWidth);
  await screen.rerender(stage(discoveryChat(), { isBusy: true, openGroups: ['running-child-1'] }));
  expect(await violations()).toEqual([]);
});
