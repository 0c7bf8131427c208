/*
 * Runs prepareProfile on a fresh, a damaged and a filled profile, then reads the written file back
 * to see that the settings are added and what was there is kept.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { prepareProfile } from './preferences.ts';

let profile: string;
beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'zorvanta-profile-'));
});
afterEach(() => rmSync(profile, { recursive: true }));

// In the last case "autofill" holds both kinds: profile_enabled turns from true to false, while
// version 156 beside it must survive, so the merge has to reach into nested objects.
test.each([
  ['a new profile', undefined, {}],
  ['what Chromium has damaged', '{"profile": {"na', {}],
  [
    "Chromium's own settings",
    '{"zoom": 2, "autofill": {"profile_enabled": true, "version": 156}}',
    { zoom: 2, autofill: { version: 156 } },
  ],
])('the settings are added to %s', (_, content, kept) => {
  const file = join(profile, 'Default', 'Preferences');
  if (content) {
    mkdirSync(join(profile, 'Default'));
    writeFileSync(file, content);
  }
  prepareProfile(profile);
  const settings = JSON.parse(readFileSync(file, 'utf8'));
  expect(settings).toMatchObject(kept);
  expect(settings).toMatchObject({
    credentials_enable_service: false,
    autofill: { profile_enabled: false },
    download: { prompt_for_download: true },
  });
});
