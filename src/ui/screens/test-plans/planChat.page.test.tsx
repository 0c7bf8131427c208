import { chatRepo, openPlanChat } from '@zorvanta/platform';
import { beforeAll, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { button, openPlan, startPlansStage } from './plansStage.fixture.tsx';

beforeAll(startPlansStage);

test('a chat that cannot be read does not pass for an empty one', async () => {
  const { router, path, stored } = await openPlan('Long discussed', [
    { type: 'action', text: 'Open the cart' },
  ]);
  const { id: sessionId } = await openPlanChat((await stored())!);
  await router.navigate('/');
  const message = { id: 'asked', sessionId, role: 'user', text: 'Which cart?', timestamp: 1 } as const;
  await chatRepo.addMessage(message);
  const reading = vi.spyOn(chatRepo, 'listMessages').mockRejectedValue(new Error('The disk is gone'));
  await router.navigate(path);
  await expect.element(page.getByText('What was said here before could not be read.')).toBeVisible();
  reading.mockRestore();
  await button('Try again').click();
  await expect.element(page.getByText('Which cart?')).toBeVisible();
  await expect.element(button('Try again')).not.toBeInTheDocument();
});
