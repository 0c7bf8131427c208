/*
 * Drives the model picker in a browser, from a saved Gemini name to an OpenAI model name typed by
 * hand. A small host component keeps the chosen id in state and prints it, so that the test can
 * read what the picker hands out.
 */
import { appStore, type LlmAccessState, llmAccessAtom } from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ModelPicker } from './ModelPicker.tsx';

function Picker() {
  const [value, setValue] = useState('google:gemini-3-flash-preview');
  return (
    <StoreProvider store={appStore}>
      <ModelPicker value={value} onChange={setValue} />
      <output>{value}</output>
    </StoreProvider>
  );
}

test('the name of a model on a server of the user’s own is taken as it is typed', async () => {
  // Without a desktop API the OpenAI-compatible entry would not be offered for a Google model, and
  // the click on it below would find nothing.
  vi.stubGlobal('desktopAPI', {});
  const providerKeys = { google: false, anthropic: false, openai: true };
  appStore.set(llmAccessAtom, { mode: 'byok', providerKeys } as LlmAccessState);
  await render(<Picker />);
  await expect.element(page.getByText('Until then, gpt-5.4 answers.', { exact: false })).toBeVisible();
  // Older projects hold a name that is no longer in the list.
  await expect.element(page.getByTestId('model-picker-select')).toHaveTextContent('gemini-3-flash-preview');
  await page.getByTestId('model-picker-select').click();
  await page.getByText('OpenAI-compatible (BYOK)').click();
  const name = page.getByLabelText('OpenAI model name');
  // The emptied field leaves the id "openai:", which must still count as OpenAI, or the field
  // would be gone before the typing starts.
  await userEvent.fill(name, '');
  // The name has a colon of its own, and each keystroke goes through the id and back:
  // "openai:own/model:" has to return as "own/model:" for the rest to fit on.
  await userEvent.type(name, 'own/model:7b');
  await expect.element(page.getByRole('status')).toHaveTextContent('openai:own/model:7b');
  await expect.element(page.getByTestId('model-picker-select')).toHaveTextContent('OpenAI-compatible (BYOK)');
});
