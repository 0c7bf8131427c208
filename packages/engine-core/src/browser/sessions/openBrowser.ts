import type { BrowserContext, BrowserContextOptions } from 'playwright-core';
import type { BrowserSessionConfig } from '../../contracts/browserService.ts';
import { withLimit } from '../limits.ts';
import { installPageTools } from '../pageTools.ts';
import type { HeldSession } from './heldSession.ts';
import { applySeedBrowserStorage } from './seedStorage.ts';
import { BrowserSession } from './session.ts';
import { settingsOf } from './settings.ts';
import { applyStealthInitScript } from './stealth.ts';

const PREPARE_LIMIT_MS = 30_000;
const CLOSE_LIMIT_MS = 10_000;

type SignInState = BrowserContextOptions['storageState'];

/** What a new browser context takes over from one that it replaces. */
export interface Inheritance {
  from: BrowserSession;
  /** Nothing when the old context could not tell any more. */
  signInState?: SignInState;
}

/** Opens a browser context with an empty page. */
export function openBrowser(
  held: HeldSession,
  config: BrowserSessionConfig,
  inheritance?: Inheritance,
): Promise<BrowserSession> {
  const open = async () => {
    const settings = settingsOf(config);
    const { projectId } = config;
    const context = await held.hooks.openContext(
      { sessionId: held.id, settings, projectId },
      inheritance?.signInState,
    );
    try {
      // An extension's profile outlasts its browser.
      const knowsSignIn = inheritance && (inheritance.signInState || settings.extensionPath);
      await withLimit(
        'new browser session',
        PREPARE_LIMIT_MS,
        prepare(held, context, knowsSignIn ? {} : config),
      );
    } catch (error) {
      void closeContext(context);
      throw error;
    }
    held.browser = new BrowserSession(held.id, context, settings, config, held.host, inheritance?.from);
    return held.browser;
  };
  const opening = open();
  held.opening = opening.catch(() => undefined);
  return opening;
}

async function prepare(
  held: HeldSession,
  context: BrowserContext,
  seeds: Pick<BrowserSessionConfig, 'seedCookies' | 'seedLocalStorage'>,
): Promise<void> {
  await Promise.all([installPageTools(context), applyStealthInitScript(context)]);
  const isEmpty = context.pages().length === 0;
  await Promise.all([
    applySeedBrowserStorage(context, seeds, (msg, data) => held.log(msg, data, 'warn')),
    isEmpty && context.newPage(),
  ]);
}

/** Closes the session's browser context, if it has one. Never throws. */
export async function closeBrowser(
  held: HeldSession,
  duration: 'for good' | 'for a while' = 'for good',
): Promise<void> {
  const { browser } = held;
  held.browser = undefined;
  if (!browser) return;
  await closeContext(browser.context);
  if (duration === 'for a while') return;
  const { id: sessionId, settings, config } = browser;
  await held.hooks
    .onSessionClosed({ sessionId, settings, projectId: config.projectId })
    .catch((error: Error) =>
      browser.log('clearing up after a session failed', { error: error.message }, 'warn'),
    );
}

/** Never throws. A context that cannot even close ends with its browser. */
export async function closeContext(context: BrowserContext): Promise<void> {
  await withLimit('closing', CLOSE_LIMIT_MS, context.close()).catch(() => {});
}
