// Chromium's own settings for the window. They lie in its profile, since it has no switches for them.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { PAGE_ORIGIN } from '@zorvanta/shared/settings';

interface Preferences {
  autofill?: object;
  download?: object;
  download_bubble?: object;
  profile?: { content_settings?: { exceptions?: Record<string, Record<string, object>> } };
}

const ALLOWED = 1;

/** To be called before Chromium starts: it reads its settings once, and writes them whenever one changes. */
export function prepareProfile(profile: string): void {
  const folder = join(profile, 'Default');
  const file = join(folder, 'Preferences');
  const current = readPreferences(file);
  const wanted = {
    ...current,
    // What the user types here are keys and test accounts: Chromium must neither keep them nor offer to.
    credentials_enable_service: false,
    credentials_enable_autosignin: false,
    autofill: { ...current.autofill, profile_enabled: false, credit_card_enabled: false },
    // A file that the user saves goes where they say, not into the folder for downloads.
    download: { ...current.download, prompt_for_download: true },
    // A browser's list of downloads would cover a corner of the application.
    download_bubble: { ...current.download_bubble, partial_view_enabled: false },
    profile: withPermissions(current.profile),
  };
  if (isDeepStrictEqual(current, wanted)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(wanted), { mode: 0o600 });
}

/**
 * Lasting storage: it can hold the only copy of the user's work, and Chromium may clear it otherwise when the disk is
 * nearly full. What the debugging protocol grants does not reach the part that decides about it. Notifications: the
 * application asks for itself whether they are wanted, and a question of the browser would name an address that nobody
 * knows.
 */
const PERMISSIONS = ['durable_storage', 'notifications'];

function withPermissions(profile: Preferences['profile']): Preferences['profile'] {
  const settings = profile?.content_settings;
  const exceptions = { ...settings?.exceptions };
  const site = `${PAGE_ORIGIN}:443,*`;
  for (const name of PERMISSIONS) {
    const known = exceptions[name];
    exceptions[name] = { ...known, [site]: { ...known?.[site], setting: ALLOWED } };
  }
  return { ...profile, content_settings: { ...settings, exceptions } };
}

/** Without a sound file Chromium begins anew, and so does this. */
function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) ?? {};
  } catch {
    return {};
  }
}
