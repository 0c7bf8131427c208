/*
 * Renders the component in a browser and checks what a reader gets from awkward texts. Each test
 * passes raw Markdown and then looks at the resulting elements, the computed styles or the calls
 * that reached a mock. No network or real clipboard is involved.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Markdown } from './Markdown.tsx';

const HOSTILE = `
<img src="https://evil.example/a.png"> <iframe src="https://evil.example"></iframe>

![diagram](https://evil.example/b.png?secret=1) [run](javascript:alert(1)) [here](/projects) [mail](mailto:a@b.example)

[^1]

[^1]: A note with ![c](https://evil.example/c.png)
`;

test('nothing in a text loads, runs or leads anywhere by itself', async () => {
  const { container } = await render(<Markdown text={HOSTILE} onOpenLink={() => {}} />);
  // A span with the link role stands for an openable address, so the selector covers that too. The
  // callback is given here, which means the links are dropped for their addresses: none begins
  // with http or https.
  expect(container.querySelectorAll('img, iframe, script, [src], [href], [role=link]')).toHaveLength(0);
  // An image leaves its alt text and a refused link its words, so the paragraph still reads as a
  // sentence.
  await expect.element(page.getByText('diagram run here mail')).toBeVisible();
});

test('web addresses open through the caller, by mouse and by keyboard', async () => {
  const onOpenLink = vi.fn();
  await render(<Markdown text="See [the cart](https://shop.example/cart)." onOpenLink={onOpenLink} />);
  await page.getByRole('link', { name: 'the cart' }).click();
  // The click has left the focus on the link, so Enter reaches its key handler and makes the
  // second call.
  await userEvent.keyboard('{Enter}');
  expect(onOpenLink.mock.calls).toEqual([['https://shop.example/cart'], ['https://shop.example/cart']]);
});

test('a text made to freeze the window shows as it is', async () => {
  // 40,001 characters that isTooHeavy must catch; parsed as Markdown, the asterisks could not be
  // relied on to survive unchanged.
  const text = `${'*'.repeat(20_000)}a${'*'.repeat(20_000)}`;
  const { container } = await render(<Markdown text={text} />);
  expect(container.textContent).toBe(text);
});

test('long code folds, and is copied whole', async () => {
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  const code = Array.from({ length: 400 }, (_, line) => `line ${line}`).join('\n');
  const { container } = await render(<Markdown text={`\`\`\`\n${code}\n\`\`\``} />);
  expect(container.offsetHeight).toBeLessThan(500);
  (page.getByRole('button', { name: 'Copy' }).element() as HTMLElement).click();
  // The code is gathered from the syntax tree, not from the visible lines, and the tree ends a
  // fenced block with a line break.
  expect(copied).toHaveBeenCalledWith(`${code}\n`);
  await page.getByRole('button', { name: 'Show all 400 lines' }).click();
  expect(container.offsetHeight).toBeGreaterThan(5000);
});

test('each part of a text reads in its own direction', async () => {
  const { container } = await render(
    <Markdown text={'The page says:\n\nالدفع لا يعمل\n\n- [ ] يظهر السعر\n\n```\nالسعر = 5\n```'} />,
  );
  // The list takes its direction from its first strong letter. The code begins with Arabic as well
  // but must stay left to right.
  const directions = ['p:first-child', 'p + p', 'ul', 'pre'].map(
    part => getComputedStyle(container.querySelector(`div > ${part}`) as Element).direction,
  );
  expect(directions).toEqual(['ltr', 'rtl', 'rtl', 'ltr']);
});
