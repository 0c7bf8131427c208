/*
 * Runs the transcript in a real browser and checks what a user would see: where it scrolls, what
 * is drawn, how messages are edited, how pictures open and what a screen reader gets. A test
 * records a chat with a fixture, draws it through the stage helper, and later adds messages to the
 * same recorder and draws again. Layout and scrolling settle after a render, so checks that depend
 * on them poll or use retrying expectations before plain ones read the page. Turns are told apart
 * by their data-turn attribute.
 */
import axe from 'axe-core';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { readTurns } from './chatTurns.ts';
import { type ChatRecorder, discoveryChat, longChat, sampleChat } from './recordedChat.fixture.ts';
import { TranscriptGallery } from './TranscriptGallery.tsx';
import { type StageProps, TranscriptStage } from './transcriptStage.fixture.tsx';

/**
 * One object for the first draw and the later ones, so that a redraw does not bring a changed
 * activity with it.
 */
const RUNNING = { isRunning: true, actions: {} };

/**
 * The messages are copied into a new array at each call, so a redraw passes a changed prop even if
 * the recorder keeps adding to one array. The fixed height matters too: the transcript fills its
 * parent, and without a limit there would be nothing to scroll.
 */
const stage = (chat: ChatRecorder, props: Partial<StageProps> = {}) => (
  <main style={{ display: 'flex', flexDirection: 'column', height: 800 }}>
    <h1 className="visually-hidden">Chat</h1>
    <TranscriptStage messages={[...chat.messages]} {...props} />
  </main>
);

/**
 * Looked up again at each call, so no test holds on to an element from an earlier draw.
 */
const container = () => page.getByRole('region', { name: 'Conversation' }).element();
const turns = () => [...document.querySelectorAll<HTMLElement>('[data-turn]')];
/**
 * Zero at the very end, and larger the further up the view is. With 5000 px of content, a view of
 * 800 and a scrollTop of 4200 it is 0; at 3300 it is 900.
 */
const distanceToEnd = () => container().scrollHeight - container().clientHeight - container().scrollTop;

test('a long chat opens at its end and draws what comes into view, wherever that is', async () => {
  const chat = longChat(300);
  await render(stage(chat));
  await expect.element(page.getByText('Question 299:', { exact: false })).toBeInViewport();
  expect(distanceToEnd()).toBeLessThan(1);
  // Of 300 turns fewer than 20 may carry data-turn after opening, which shows that the rest are
  // not drawn in full.
  expect(turns().length).toBeLessThan(20);
  // The middle, the start and a place near the end are reached by jumps, so the turns there had no
  // chance to be drawn on the way. A drawn turn must turn up 400 px down the page, the middle of
  // the 800 px stage.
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
  // Collects the index of the turn around each change. A change that has no turn around it would
  // leave undefined here and fail the comparison too.
  const changed = new Set<string | undefined>();
  const observer = new MutationObserver(mutations => {
    for (const { target } of mutations) {
      // A changed text reports the text node itself, which has no closest(), so the search starts
      // at its parent.
      const element = target instanceof Element ? target : target.parentElement;
      changed.add(element?.closest<HTMLElement>('[data-turn]')?.dataset.turn);
    }
  });
  // The observer is attached after the first draw and before the new answer, so it sees the redraw
  // alone.
  for (const turn of turns()) {
    observer.observe(turn, { subtree: true, childList: true, attributes: true, characterData: true });
  }
  chat.answer('The order history shows both orders.');
  await screen.rerender(stage(chat));
  await expect
    .element(page.getByRole('feed').getByText('The order history shows both orders.'))
    .toBeInViewport();
  // Dataset values are strings, hence '2' for the third turn. Had an older drawn turn been
  // touched, its index would stand here as well.
  expect([...changed]).toEqual(['2']);
});

test.each([
  { browser: 'the browser holds the text too', overflowAnchor: 'auto' },
  { browser: 'the browser fails to hold the text', overflowAnchor: 'none' },
])('whoever has scrolled up reads on undisturbed until they go back or write: $browser', async browser => {
  const chat = longChat(20);
  const screen = await render(stage(chat));
  // With 'none' the browser does not correct the scroll position when content changes, so the
  // transcript has to hold the text by itself. With 'auto' both may act, and the correction must
  // not be made twice.
  (container() as HTMLElement).style.overflowAnchor = browser.overflowAnchor;
  container().scrollTo({ top: container().scrollTop - 900, behavior: 'instant' });
  await expect.element(page.getByRole('button', { name: 'Go to the latest message' })).toBeVisible();
  // The turn in the middle of the view stands for what the user is reading. Its distance from the
  // top is measured before the answer arrives and again afterwards.
  const read = document.elementFromPoint(innerWidth / 2, 400)?.closest('[data-turn]') as Element;
  const { top } = read.getBoundingClientRect();
  chat.answer('Still working.');
  await screen.rerender(stage(chat));
  await expect.element(page.getByRole('feed').getByText('Still working.')).toBeInTheDocument();
  // Zero digits allow a difference of less than half a pixel, which leaves room for rounding.
  expect(read.getBoundingClientRect().top).toBeCloseTo(top, 0);

  // A message of the user's own brings the view back to the end without a click on the button,
  // unlike the agent's answer above.
  chat.user('Thanks, stop there.');
  await screen.rerender(stage(chat));
  await expect.element(page.getByText('Thanks, stop there.')).toBeInViewport();
});

test('a message is edited and sent again by keyboard', async () => {
  const resubmit = vi.fn();
  await render(stage(sampleChat(), { host: { resubmit } }));
  const editor = page.getByRole('textbox', { name: 'Edit message' });
  // The second edit button belongs to message m6, the one that the calls below expect.
  const edit = page.getByRole('button', { name: 'Edit message' }).nth(1);

  (edit.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(editor).toHaveFocus();
  // Shift+Enter makes a new line instead of sending. The blank at the end stays in the editor but
  // is cut off when the message is sent, as the two expected texts show.
  await userEvent.keyboard(' Twice.{Shift>}{Enter}{/Shift}And slowly. ');
  // A click beside it must not cost anybody their words.
  await userEvent.click(document.body, { position: { x: 5, y: 5 } });
  await expect.element(editor).toHaveValue('Now check the rest of the site. Twice.\nAnd slowly. ');
  await userEvent.click(editor);
  await userEvent.keyboard('{Enter}');
  expect(resubmit.mock.calls).toEqual([['m6', 'Now check the rest of the site. Twice.\nAnd slowly.']]);

  // An emptied message cannot be sent: Enter does nothing, and the count at the end still has only
  // the first call. Escape then closes the editor and gives the focus back to the button that
  // opened it.
  await edit.click();
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}{Enter}');
  await expect.element(page.getByRole('button', { name: 'Resubmit' })).toBeDisabled();
  await userEvent.keyboard('{Escape}');
  await expect.element(editor).not.toBeInTheDocument();
  await expect.element(edit).toHaveFocus();
  expect(resubmit).toHaveBeenCalledOnce();
});

test('Enter in an untouched editor closes it, and results go only when the user agrees', async () => {
  const resubmit = vi.fn();
  // What removedBy returns becomes the question that the user has to agree to before anything is
  // sent.
  await render(stage(sampleChat(), { host: { resubmit, removedBy: () => 'Removes 1 finding' } }));
  const editor = page.getByRole('textbox', { name: 'Edit message' });
  const edit = page.getByRole('button', { name: 'Edit message' }).nth(1);
  await edit.click();
  await userEvent.keyboard('{Enter}');
  await expect.element(editor).not.toBeInTheDocument();

  await edit.click();
  // Escape closes the editor but keeps the draft. Reopened, it still holds ' Twice.', so the Enter
  // that follows counts as a change and brings up the question instead of closing the editor.
  await userEvent.keyboard(' Twice.{Escape}');
  await edit.click();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Removes 1 finding.')).toBeVisible();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect.element(editor).toHaveValue('Now check the rest of the site. Twice.');
  // Cancelling returns to the editor with its words and sends nothing.
  expect(resubmit).not.toHaveBeenCalled();

  await userEvent.click(page.getByRole('button', { name: 'Resubmit' }));
  await page.getByRole('button', { name: 'Remove and send' }).click();
  expect(resubmit.mock.calls).toEqual([['m6', 'Now check the rest of the site. Twice.']]);
  await expect.element(editor).not.toBeInTheDocument();
});

test('an edited message keeps its words while the user looks something up far away', async () => {
  await render(stage(longChat(100), { host: { resubmit: () => {} } }));
  await page.getByRole('button', { name: 'Edit message' }).first().click();
  await userEvent.keyboard(' And the filters?');
  // Without the focus in it, the editor cannot stay merely because it is the active element.
  (document.activeElement as HTMLElement).blur();
  container().scrollTo({ top: 0, behavior: 'instant' });
  await expect.element(page.getByText('Question 0:', { exact: false })).toBeInViewport();
  container().scrollTo({ top: 4000, behavior: 'instant' });
  // Turn 0 was drawn a moment ago and has to go once it is far away. This proves that distant
  // turns are still dropped, so the textarea below survives because it is being edited.
  await expect.poll(() => document.querySelector('[data-turn="0"]')).toBeNull();
  expect(document.querySelector('textarea')?.value).toMatch(/And the filters\?$/);
});

test('screenshots load when they are looked at, and open where they were clicked', async () => {
  const chat = sampleChat();
  await render(stage(chat));
  await expect.poll(() => document.images.length).toBe(5); // the steps in view; the others are folded
  // The first group is folded and starts with no pictures on the page; it has to be opened before
  // its steps can be clicked.
  container().scrollTo({ top: 0, behavior: 'instant' });
  await page.getByRole('button', { name: '4 actions' }).click();
  await page.getByRole('button', { name: 'Enter the discount code' }).click();

  const gallery = page.getByRole('dialog');
  await expect.element(gallery.getByText('3 / 4')).toBeVisible();
  await expect.element(gallery.getByRole('img', { name: 'Enter the discount code' })).toBeVisible();
  // Two presses from picture 3 of 4 go past the last one, and the gallery must then show 'Open the
  // shop'.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}');
  await expect.element(gallery.getByRole('heading')).toHaveTextContent('Open the shop');
  await userEvent.keyboard('{Escape}');
  await expect.element(gallery).not.toBeInTheDocument();
});

test('a screenshot that was deleted is not awaited for ever', async () => {
  // The loader finishes without delivering a URL. That is how the gallery can tell a deleted
  // picture from one that is still on its way.
  const [turn] = readTurns(sampleChat().messages);
  await render(
    <TranscriptGallery
      turn={turn}
      screenshots={{}}
      onScreenshotsNeeded={async () => {}}
      onClose={() => {}}
    />,
  );
  await expect.element(page.getByText('This screenshot is no longer stored.')).toBeVisible();
});

test('a list that somebody has opened stays open when its agent ends, and the line of the others changes in place', async () => {
  const chat = discoveryChat();
  const screen = await render(stage(chat, { activity: RUNNING }));
  await page.getByRole('button', { name: '2 actions' }).last().click();
  await expect.element(page.getByText('Open the home page')).toBeVisible();
  // Messages without a child agent drop out through the empty array, and isFirst leaves one entry
  // for each agent, in order of appearance.
  const [discovery, signUp] = chat.messages.flatMap(({ childAgent }) => childAgent ?? []).filter(isFirst);
  // The element is kept from before the redraw. If the line were replaced instead of changed, this
  // one would still hold its old text and the check below would fail.
  const line = page.getByRole('listitem').first().element();
  // One agent goes on while the other ends in the same redraw, so both effects are tested against
  // each other.
  chat.step('click_at', 'Open the menu', discovery);
  chat.complete(signUp, 'success');
  await screen.rerender(stage(chat, { activity: RUNNING }));
  await expect.element(page.getByText('Open the menu')).toBeVisible();
  expect(line.textContent).toBe('Open the menu');
  await expect.element(page.getByText('Open the home page')).toBeVisible();
});

/**
 * A filter that keeps the first object with a given id: the ids a, b, a leave a and b.
 */
const isFirst = ({ id }: { id: string }, place: number, all: { id: string }[]) =>
  all.findIndex(other => other.id === id) === place;

test('only the last turn offers to run again', async () => {
  const chat = sampleChat();
  const resume = vi.fn();
  chat.end('engine_lost', 'The connection broke.');
  const screen = await render(stage(chat, { host: { resume } }));
  await page.getByRole('button', { name: 'Run again' }).click();
  expect(resume).toHaveBeenCalledWith('again');
  // The user's message opens a new turn. The broken one keeps its explanation but loses its
  // button, since it is no longer the last.
  chat.user('Go on');
  await screen.rerender(stage(chat, { host: { resume } }));
  await expect.element(page.getByText('Connection lost', { exact: false })).toBeVisible();
  expect(page.getByRole('button', { name: 'Run again' }).elements()).toEqual([]);
});

test('after a refused key there is a way to enter another one', async () => {
  const chat = sampleChat();
  const setUpAccess = vi.fn();
  chat.end('error', 'Incorrect API key provided: sk-1');
  await render(stage(chat, { host: { resume: vi.fn(), setUpAccess } }));
  await page.getByRole('button', { name: 'Setup Access' }).click();
  expect(setUpAccess).toHaveBeenCalled();
});

test('the chat follows new messages after the window was zoomed', async () => {
  const chat = longChat(20);
  const screen = await render(stage(chat));
  await expect.poll(distanceToEnd).toBeLessThan(2);
  // A step of zoom makes the view smaller and moves it up, both at once.
  document.querySelector('main')!.style.height = '700px';
  // This movement comes from the layout and not from the user, so it must not count as scrolling
  // away. The transcript has to return to the end and follow the next answer.
  container().scrollBy({ top: -60, behavior: 'instant' });
  await expect.poll(distanceToEnd).toBeLessThan(2);
  chat.answer('One more thing.');
  await screen.rerender(stage(chat));
  await expect.element(page.getByRole('feed').getByText('One more thing.')).toBeInViewport();
});

test('the browser’s search finds what stands far from the view', async () => {
  await render(stage(longChat(300)));
  // Undrawn turns stand in the page as hidden="until-found", which keeps their text open to the
  // browser's search. Their words arrive only after the view has settled, hence the poll.
  await expect.poll(() => document.querySelectorAll('[hidden="until-found"]').length).toBeGreaterThan(250);
  // What Ctrl+F does, as far as a page can do it.
  expect((window as unknown as { find: (text: string) => boolean }).find('Question 7: does')).toBe(true);
  await expect.element(page.getByText('Question 7: does', { exact: false })).toBeInViewport();
  // Finding the text is not enough: the turn must then be drawn in full in place of its stand-by
  // text.
  await expect.poll(() => document.querySelector('[data-turn="7"]')).toBeTruthy();
});

test.each([1440, 390])('everything suits screen readers and fits into %i pixels', async width => {
  await page.viewport(width, 900);
  const chat = sampleChat();
  chat.end('max_iterations');
  // Handlers are given so that the buttons which depend on them are on the page when it is
  // checked.
  const host = { resubmit: () => {}, resume: () => {} };
  const screen = await render(stage(chat, { host }));
  const violations = async () => {
    // Half faded in, no text has enough contrast.
    const fades = document.getAnimations().filter(motion => motion instanceof CSSTransition);
    // A transition that is cancelled rejects its finished promise. With allSettled that does not
    // fail the test.
    await Promise.allSettled(fades.map(fade => fade.finished));
    const { violations } = await axe.run();
    // Each violation becomes a rule name with the element's HTML, so a failed comparison with the
    // empty list shows at once what is wrong and where.
    return violations.flatMap(({ id, nodes }) => nodes.map(node => `${id}: ${node.html}`));
  };
  document.title = 'Chat';
  await page.getByRole('button', { name: '4 actions' }).click();
  expect(await violations()).toEqual([]);
  // Equal widths mean that nothing sticks out sideways, with an opened group as well.
  expect(container().scrollWidth).toBe(container().clientWidth);
  await screen.rerender(stage(discoveryChat(), { activity: RUNNING }));
  await page.getByRole('button', { name: '2 actions' }).first().click();
  expect(await violations()).toEqual([]);
});
