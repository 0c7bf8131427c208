import { expect, test } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../tests/stand/browserService.ts';

const { openSession } = openAgentBrowser();

test('an agent opens a page, clicks a button by its reference, and sees what came of it', async () => {
  const { act } = openSession();
  const opened = await act('navigate', { url: '/obstacles/table?rows=3' });
  const clicked = await act('click_at', { ref: refOf(opened, 'button "Mark BW-2002 as paid"') });
  expect(clicked.metadata?.effectObserved).toBe(true);
});
