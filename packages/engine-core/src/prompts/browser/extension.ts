/*
 * Builds the prompt section for a browser session with an extension loaded, written with a crypto
 * wallet in mind. It fills the extension's name, its description and the unlock password into
 * fixed rules about which tab to work in, when to unlock and what to leave untouched.
 */
import type { ExtensionManifest } from '../../contracts/files.ts';
import { readEnv } from '../../ground/env.ts';
import { section } from '../section.ts';

/** Set while a wallet is installed and used to unlock it in later sessions, so it must not change in between. */
const defaultExtensionPassword = (): string => readEnv('ZORVANTA_DEFAULT_EXTENSION_PASSWORD') || 'Rosebush7?';

/** Empty without an extension. */
export function getExtensionPromptSection(manifest: ExtensionManifest | null | undefined): string {
  // The empty string lets a caller append the result without a check of its own.
  if (!manifest) return '';
  // The default name stands in only for undefined, and it recurs in the wallet and plan rules
  // below.
  const { name = 'the extension', description } = manifest;
  // Read once for each call, so the three places that quote it agree.
  const password = defaultExtensionPassword();
  return section(
    'BROWSER EXTENSION',
    `${name} is installed${description ? `: ${description}` : '.'}`,
    '- tab1 is the extension, where you start. tab2 is the app: `navigate` opens addresses there. Never open chrome-extension:// addresses yourself.',
    '- If the task needs no wallet, go to the app at once and connect none. Otherwise get the extension ready first.',
    `- An unlock screen takes "${password}", no credential of the project. Setting it up: only with credentials from PROJECT MEMORY, and "${password}" as the new password. Never reset it, lock it, import a wallet or click "Forgot password": its state is kept for later sessions.`,
    `- When the app offers several wallets, choose ${name}. Its requests (connect, sign, confirm) appear only on tab1, so go there right after the click that causes one, and back to tab2 when it is approved.`,
    `- Plans do not set the extension up. They say "If ${name} is locked, unlock it with ${password}" and "If the wallet is not connected, connect it". Summaries name no password or seed phrase.`,
    '- If the extension does not load, call `exploration_blocked`. Never install anything.',
  );
}
