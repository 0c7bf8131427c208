/*
 * Checks that session and proxy variables pass the filter unchanged while secrets fall out.
 */
import { expect, it } from 'vitest';
import { browserEnvironment } from './browserEnvironment.ts';

it("a browser gets the user's session and network, and nobody's keys", () => {
  const needed = { PATH: '/bin', HOME: '/home/me', WAYLAND_DISPLAY: 'w', LC_ALL: 'de', HTTPS_PROXY: 'p' };
  // HOME_PASSWORD begins like HOME and falls out only because the patterns match whole names.
  const keys = { OPENAI_API_KEY: 'k', AWS_SECRET_ACCESS_KEY: 'k', GITHUB_TOKEN: 'k', HOME_PASSWORD: 'k' };
  expect(browserEnvironment({ ...keys, ...needed, DISPLAY: undefined })).toEqual(needed);
});
