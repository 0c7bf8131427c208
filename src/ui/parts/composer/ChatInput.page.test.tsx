/*
 * Tests the message box in a browser, from typed keys and dispatched paste, drop and change events
 * to the calls of its callbacks. The tests render through one helper, which keeps the text in a
 * small owner and gives mocks for sending and stopping. Where a message has to wait for files, the
 * test holds the attach promise open, asks for sending meanwhile and only then settles it: that
 * order is what it checks.
 */
import { useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ChatInput, type ChatInputProps } from './ChatInput.tsx';

const FILES = [
  { id: 'pf_1', name: 'Login.csv' },
  { id: 'pf_2', name: 'catalog.json' },
  { id: 'pf_3', name: 'invoice.pdf' },
];

/**
 * The input is controlled, so typed text would not stay without state around it. `props.value`
 * only seeds that state.
 */
function Owner(props: Omit<ChatInputProps, 'onChange'>) {
  const [text, setText] = useState(props.value);
  return <ChatInput {...props} value={text} onChange={setText} />;
}

/**
 * Files under way are kept in a store outside the component, by draft id, so a fresh id keeps one
 * test's files out of the next. The given props come last in the element and replace the defaults.
 */
async function show(props: Partial<Omit<ChatInputProps, 'draftId'>> = {}) {
  const onSubmit = vi.fn();
  const onStop = vi.fn(async () => {});
  const draftId = crypto.randomUUID();
  const page = await render(
    <Owner draftId={draftId} value="" onSubmit={onSubmit} onStop={onStop} {...props} />,
  );
  return { page, onSubmit, onStop, box: page.getByRole('textbox') };
}

test('Enter sends, Shift+Enter begins a line, and blanks are nothing to send', async () => {
  const { box, onSubmit } = await show();
  // A lone space is blank after trimming, so nothing is sent, but it stays in the text and leads
  // the value expected below.
  await userEvent.type(box, ' {Enter}');
  expect(onSubmit).not.toHaveBeenCalled();
  await userEvent.type(box, 'one{Shift>}{Enter}{/Shift}two{Enter}');
  expect(onSubmit).toHaveBeenCalledOnce();
  await expect.element(box).toHaveValue(' one\ntwo');
});

test('a file is named by the keyboard alone, and Enter then does not send', async () => {
  const { page, box, onSubmit } = await show({ projectFiles: FILES, value: 'Upload ' });
  // A doubled brace types one, so this enters `{{log`, which is found in Login.csv and
  // catalog.json whatever the case.
  await userEvent.type(box, '{{{{log');
  await expect.element(page.getByRole('option')).toHaveLength(2);
  // The first match is highlighted at the start; one step down reaches catalog.json.
  await userEvent.keyboard('{ArrowDown}{Enter} now');
  await expect.element(box).toHaveValue('Upload {{catalog.json}} now');
  await expect.element(page.getByTitle('Project file catalog.json')).toBeVisible();
  expect(onSubmit).not.toHaveBeenCalled();

  // The caret has left the open tag, so Enter only closes the picker: no file is put in, no line
  // begun and nothing sent.
  await userEvent.keyboard(' {{{{log{Home}{Enter}');
  await expect.element(box).toHaveValue('Upload {{catalog.json}} now {{log');
});

test('while the agent works, Stop only stops and Send only sends', async () => {
  const { page, box, onSubmit, onStop } = await show({ isStreaming: true, value: 'half a thought' });
  await userEvent.click(page.getByRole('button', { name: 'Stop' }));
  expect([onStop.mock.calls.length, onSubmit.mock.calls.length]).toEqual([1, 0]);
  await expect.element(box).toHaveFocus();
  await userEvent.click(page.getByRole('button', { name: 'Send' }));
  expect([onStop.mock.calls.length, onSubmit.mock.calls.length]).toEqual([1, 1]);
});

/**
 * A DataTransfer of the browser gives a real FileList, which a file input accepts too.
 */
function carrying(file: File): DataTransfer {
  const transfer = new DataTransfer();
  transfer.items.add(file);
  return transfer;
}

test.each([
  {
    way: 'pasted',
    attach: (box: Element, file: File) =>
      box.dispatchEvent(new ClipboardEvent('paste', { clipboardData: carrying(file), bubbles: true })),
  },
  {
    way: 'dropped beside the message box',
    // The drop does not touch the composer: it bubbles from the body to the window, where the
    // listener is.
    attach: (_box: Element, file: File) =>
      document.body.dispatchEvent(
        new DragEvent('drop', { dataTransfer: carrying(file), bubbles: true, cancelable: true }),
      ),
  },
  {
    way: 'chosen',
    attach: (box: Element, file: File) => {
      const input = box.parentElement!.querySelector<HTMLInputElement>('input[type=file]')!;
      input.files = carrying(file).files;
      // Setting `files` by script fires no event, so the change is announced by hand.
      input.dispatchEvent(new Event('change', { bubbles: true }));
    },
  },
])('a file that is $way goes with the message, which waits for it', async ({ attach }) => {
  const { promise: attached, resolve: finish } = Promise.withResolvers<boolean>();
  const onAttachFiles = vi.fn(() => attached);
  const { page, box, onSubmit } = await show({ onAttachFiles, value: 'See the picture' });
  attach(box.element(), new File(['x'], 'screen.png'));
  await expect.element(page.getByText('screen.png', { exact: true })).toBeVisible();
  expect(onAttachFiles).toHaveBeenCalledWith([expect.objectContaining({ name: 'screen.png' })]);

  // The wish to send is kept while the promise is open, and carried out when it resolves to true.
  await userEvent.type(box, '{Enter}');
  expect(onSubmit).not.toHaveBeenCalled();
  finish(true);
  await expect.poll(() => onSubmit.mock.calls.length).toBe(1);
});

test.each([
  {
    way: 'and the user was told',
    fail: (_reject: () => void, resolve: (isAttached: boolean) => void) => resolve(false),
  },
  { way: 'for a reason of its own', fail: (reject: () => void) => reject() },
])('a message does not leave without a file that could not be attached, $way', async ({ fail }) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { promise: attached, resolve, reject } = Promise.withResolvers<boolean>();
  const { page, box, onSubmit } = await show({ onAttachFiles: () => attached, value: 'See the picture' });
  box
    .element()
    .dispatchEvent(
      new ClipboardEvent('paste', { clipboardData: carrying(new File(['x'], 'a.png')), bubbles: true }),
    );
  await userEvent.type(box, '{Enter}');
  fail(reject, resolve);
  // While the wish to send stands, the button is disabled under another name, so an enabled Send
  // shows that the failure has withdrawn it.
  await expect.element(page.getByRole('button', { name: 'Send', exact: true })).toBeEnabled();
  expect(onSubmit).not.toHaveBeenCalled();
});

test('of two pictures with the same name, the message waits for both', async () => {
  const ends: ((isAttached: boolean) => void)[] = [];
  const onAttachFiles = () => new Promise<boolean>(resolve => ends.push(resolve));
  const { page, box, onSubmit } = await show({ onAttachFiles, value: 'See the pictures' });
  const paste = () =>
    box
      .element()
      .dispatchEvent(
        new ClipboardEvent('paste', { clipboardData: carrying(new File(['x'], 'a.png')), bubbles: true }),
      );
  paste();
  paste();
  await userEvent.type(box, '{Enter}');
  // Batches are told apart by identity and not by name, so the first end takes away just one of
  // the two chips.
  ends[0]!(true);
  await expect.element(page.getByText('a.png')).toHaveLength(1);
  expect(onSubmit).not.toHaveBeenCalled();
  // The user need not wait here.
  await page.unmount();
  // The draft's state outlives the component, so the last file still sends the message.
  ends[1]!(true);
  await expect.poll(() => onSubmit.mock.calls.length).toBe(1);
});

test('pictures of the clipboard, which browsers all call alike, get names of their own', async () => {
  // Only Date is faked; real timers go on running. Months count from 0, so this is 2 January,
  // 09:05:07.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 2, 9, 5, 7) });
  onTestFinished(() => void vi.useRealTimers());
  const onAttachFiles = vi.fn(async (_files: File[]) => true);
  const { box } = await show({ onAttachFiles });
  const picture = new File(['x'], 'image.png', { type: 'image/png' });
  const paste = () =>
    box
      .element()
      .dispatchEvent(new ClipboardEvent('paste', { clipboardData: carrying(picture), bubbles: true }));
  paste();
  vi.setSystemTime(new Date(2027, 0, 2, 9, 5, 9));
  paste();
  // Each call has one argument, an array of files; flattening by two levels leaves the files.
  const pasted = onAttachFiles.mock.calls.flat(2);
  expect(pasted.map(({ name }) => name)).toEqual([
    'pasted-2027-01-02-09-05-07.png',
    'pasted-2027-01-02-09-05-09.png',
  ]);
  expect([pasted[0]?.type, await pasted[0]?.text()]).toEqual(['image/png', 'x']);
});

test('where nothing can be sent, Enter begins a line', async () => {
  const { box, onSubmit } = await show({ blockedReason: 'Nobody is here yet' });
  await userEvent.type(box, 'cart{Enter}search');
  await expect.element(box).toHaveValue('cart\nsearch');
  expect(onSubmit).not.toHaveBeenCalled();
});
