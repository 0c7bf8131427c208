import type { ExtensionManifest } from '../../contracts/services.ts';
import { readEnv } from '../../env.ts';
import { section } from '../section.ts';

/** Set while a wallet is installed and used to unlock it in later sessions, so it must not change in between. */
const defaultExtensionPassword = (): string => readEnv('ZORVANTA_DEFAULT_EXTENSION_PASSWORD') || 'Rosebush7?';

/** Empty without an extension. */
export function getExtensionPromptSection(manifest: ExtensionManifest | null | undefined): string {
  if (!manifest) return '';
  const { name = 'the extension', manifest_version: version, description } = manifest;
  const password = defaultExtensionPassword();
  return section(
    'CHROME EXTENSION TESTING',
    `Extension under test: "${name}"${version ? ` (Manifest V${version})` : ''}`,
    !!description && `Description: ${description}`,
    '',
    TWO_TABS,
    '',
    TASK_FIRST,
    '',
    'Extension workflow (only when the task needs the extension):',
    `1. Look at tab 1 first. A wallet dashboard or a balance: it is unlocked, go on. An unlock screen: see below. An onboarding screen: set it up only with credentials from PROJECT MEMORY, and set "${password}" where a new password is asked for. Press the final button too; when it becomes disabled or the page stops changing, onboarding is done.`,
    '2. `navigate` to the target URL.',
    `3. In a wallet selection dialog (such as "Connect Solana wallet" or "Select wallet") always choose ${name}: no other wallet is installed.`,
    '4. After any click that could start a wallet action (connect, sign, approve, confirm a transaction), call `switch_tab` with "tab1" at once: approvals appear only there. If nothing is pending, wait a few seconds and switch again. After approving, switch to "tab2".',
    '',
    'Unlock screen:',
    `- An unlock or login screen of the extension (e.g. "Enter password") means that it was set up in an earlier session. Unlock it with "${password}". Never use stored project credentials there: they may belong to the website. Never click "Forgot password" or "Import wallet".`,
    '',
    'State persistence:',
    "- The browser profile keeps the extension's sign-in, wallet and settings for later sessions. Never re-import, reset or lock the wallet.",
    `- Test plans that you write therefore hold no onboarding steps, even if you have just performed them. Use conditional steps instead: "If ${name} is locked, unlock it with ${password}" and "If the wallet is not connected to the site, connect it via ${name}."`,
    '- Never write a password, seed phrase or PIN into a summary. Say only that the default password was used.',
    '',
    'Error handling:',
    '- If the extension fails to load or shows errors, call `exploration_blocked` at once. Never install, download or configure extensions: the system pre-loads them.',
  );
}

const TWO_TABS = `TWO-TAB MODE
- Tab 1 is the extension, tab 2 the main site. You start on tab 1.
- \`navigate\` always opens URLs in tab 2 and switches to it. Never \`navigate\` to chrome-extension:// addresses.
- \`switch_tab\` with "tab1" shows the extension's popup, with "tab2" the site.`;

const TASK_FIRST = `TASK-FIRST PRIORITY
- A website task (layout, navigation, forms, visual checks, content) that mentions no wallet connection, signing or transactions: navigate to the target URL IMMEDIATELY. Skip the extension and connect no wallet.
- A task that explicitly needs the wallet (connect, sign, approve, swap tokens): get the extension ready on tab 1 first, then navigate.
- When in doubt, start with the target URL.`;

export function getNoExtensionGuardPrompt(): string {
  return `No browser extension is loaded. You cannot connect wallets, sign transactions or use extension popups. If the task needs an extension, call \`exploration_blocked\` at once and explain that no extension is configured for this project.

`;
}
