// Notices that an agent which was to test sign-in, sign-up or a password reset began its work already signed in.
import type { AuthSurfaceKind, RevealedFact } from '@zorvanta/shared-types';
import { actionsOf } from '../contracts/actionKinds.ts';
import type { ClickTarget } from '../contracts/browserService.ts';

type AuthEntrance = Extract<AuthSurfaceKind, 'login' | 'signup' | 'password_reset'>;

/** The first pattern that matches decides. */
const ENTRANCE_PATTERNS: [AuthEntrance, RegExp][] = [
  ['login', /\b(?:log|sign)[\s_-]?in\b/i],
  ['signup', /\b(?:sign[\s_-]?up|register|registration|create[\s_-]?account)\b/i],
  ['password_reset', /\b(?:password[\s_-]?reset|(?:reset|forgot)[\s_-]?password)\b/i],
];
const SIGNED_IN_SCREEN = /\b(?:(?:sign|log)[\s-]?out|dashboard|account\s+settings|my\s+account|profile)\b/i;

const WRITING_ACTIONS = actionsOf('write', 'secret');
const SIGN_IN_BUTTON = /\b(?:(?:log|sign)[\s-]?in|sign[\s-]?up|register|continue with)\b/i;

export function detectWrongStartStateForAuthSurface({
  scope,
  currentUrl,
  screenContent,
  signInAttempted,
}: {
  /** Addresses and paths that the agent may open. */
  scope: unknown;
  currentUrl?: unknown;
  screenContent?: unknown;
  /** Set from the first action on for which `isSignInAttempt` held: being signed in is then its success. */
  signInAttempted?: boolean;
}): RevealedFact | null {
  const authSurfaceKind = authSurfaceFromScope(scope);
  if (signInAttempted || !authSurfaceKind) return null;
  if (typeof screenContent !== 'string' || !SIGNED_IN_SCREEN.test(screenContent)) return null;
  const url = typeof currentUrl === 'string' ? currentUrl.trim() : '';
  return {
    kind: 'wrong_start_state',
    provenance: 'runtime_observed',
    confidence: 'high',
    source: 'authStartStateDetector',
    message: 'The auth surface appears to have opened in an already-authenticated state.',
    data: {
      expectedStartState: 'logged_out',
      observedStartState: 'logged_in',
      authMode: 'under_test',
      authSurfaceKind,
      ...(url && { url }),
    },
  };
}

/**
 * Whether the agent may be signed in because of this action: it wrote into a form, or pressed a button that signs
 * in at once. Links do not count: one that leads a signed-in visitor past the login page shows the wrong start.
 */
export function isSignInAttempt(
  actionName: string,
  clickTarget?: Pick<ClickTarget, 'tag' | 'accessibleName'>,
): boolean {
  if (WRITING_ACTIONS.has(actionName)) return true;
  return (
    clickTarget !== undefined && clickTarget.tag !== 'a' && SIGN_IN_BUTTON.test(clickTarget.accessibleName)
  );
}

/** Which entrance the agent's scope is about; the first entry that names one decides. */
export function authSurfaceFromScope(scope: unknown): AuthEntrance | null {
  for (const entry of Array.isArray(scope) ? scope : []) {
    const path = pathOf(entry);
    const entrance = ENTRANCE_PATTERNS.find(([, pattern]) => pattern.test(path));
    if (entrance) return entrance[0];
  }
  return null;
}

function pathOf(entry: unknown): string {
  const address = typeof entry === 'string' ? entry.trim() : '';
  if (URL.canParse(address)) return new URL(address).pathname;
  return address.startsWith('/') ? address : '';
}
