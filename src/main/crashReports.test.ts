/*
 * Checks that `scrubEvent` deletes the private keys from `extra` and from the `data` of
 * breadcrumbs, keeps everything else, and copes with events that lack these parts.
 */
import { expect, it } from 'vitest';
import { scrubEvent } from './crashReports.ts';

it('takes what users wrote and their keys out of a crash report', () => {
  const event = {
    message: 'kept',
    extra: {
      messageText: 1,
      message_text: 1,
      toolArgs: 1,
      tool_args: 1,
      prompt: 1,
      apiKey: 1,
      api_key: 1,
      tool: 'x',
    },
    breadcrumbs: [{ data: { body: 1, request_body: 1, response_body: 1, url: 'x' } }, {}],
  };
  expect(scrubEvent(event)).toEqual({
    message: 'kept',
    extra: { tool: 'x' },
    breadcrumbs: [{ data: { url: 'x' } }, {}],
  });
  expect(scrubEvent({})).toEqual({});
});
