/*
 * Drives the button by mouse and keyboard, checking that choosing a mode never starts a run and
 * that the menu closes after each choice.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { RunAllSplitButton } from './RunAllSplitButton.tsx';

const menu = () => page.getByRole('menu');

test('chooses the mode under the pointer and by keyboard, and runs with one click', async () => {
  const onModeChange = vi.fn();
  const onRun = vi.fn();
  await render(
    <RunAllSplitButton label="Run all" mode="sequential" onModeChange={onModeChange} onRun={onRun} />,
  );

  await page.getByTestId('run-all-btn').hover();
  await page.getByTestId('run-mode-parallel').click();
  expect(onModeChange).toHaveBeenLastCalledWith('parallel');
  await expect.element(menu()).not.toBeInTheDocument();

  // Choosing has put the focus on the chevron, so Enter opens the menu at Sequential. The first
  // arrow goes to Parallel, the second wraps round to Sequential: (1 + 1) % 2 = 0.
  await userEvent.keyboard('{Enter}{ArrowDown}{ArrowDown}{Enter}');
  expect(onModeChange).toHaveBeenLastCalledWith('sequential');
  await userEvent.keyboard('{Enter}{Escape}');
  await expect.element(menu()).not.toBeInTheDocument();

  expect(onRun).not.toHaveBeenCalled();
  await page.getByTestId('run-all-btn').click();
  expect(onRun).toHaveBeenCalledOnce();
});

test('opens no menu while it is disabled', async () => {
  await render(
    <RunAllSplitButton label="Run all" mode="parallel" onModeChange={() => {}} onRun={() => {}} disabled />,
  );
  // Forced, because the hover would otherwise wait for a disabled button to become ready.
  await userEvent.hover(page.getByText('Run all'), { force: true });
  expect(menu().query()).toBeNull();
});
