/*
 * Tests two drop targets at once, the window and an area inside it, with drag events dispatched by
 * hand, the next element entered before the last one is left. The page prints both return values
 * as text, window first, so that the state can be read from it.
 */
import { useRef } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { useFileDrop } from './useFileDrop.ts';

const [onWindow, onArea] = [vi.fn(), vi.fn()];

function Page() {
  const area = useRef<HTMLDivElement>(null);
  const isOver = [useFileDrop(onWindow, true), useFileDrop(onArea, true, area)];
  return (
    <main>
      <p>Beside {isOver.join()}</p>
      <div ref={area}>
        <p>Inside</p>
      </div>
    </main>
  );
}

test('a file goes to the area that it was dropped on, and nowhere else', async () => {
  const page = await render(<Page />);
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(['a'], 'a.txt'));
  const drag = (type: string, text: RegExp) =>
    page
      .getByText(text)
      .element()
      .dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));

  drag('dragenter', /Beside/);
  await expect.element(page.getByText('Beside true,false')).toBeVisible();
  // The area stops its own events, so the window learns of the move only from the dragleave that
  // follows.
  drag('dragenter', /Inside/);
  drag('dragleave', /Beside/);
  await expect.element(page.getByText('Beside false,true')).toBeVisible();
  drag('drop', /Inside/);
  await expect.element(page.getByText('Beside false,false')).toBeVisible();
  expect([onWindow.mock.calls.length, onArea.mock.calls.length]).toEqual([0, 1]);
  drag('drop', /Beside/);
  expect([onWindow.mock.calls.length, onArea.mock.calls.length]).toEqual([1, 1]);
});
