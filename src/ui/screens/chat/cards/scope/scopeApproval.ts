// What the user approves on a scope card, and how the lead agent reads it.
import type { ScopeArea, ScopeMessageArgs } from '@zorvanta/engine-core';
import type { Account } from '../../../../parts/account/accounts.ts';
import type { AuthChoice } from '../../panels/suggestions.ts';
import { AUTH_AREA_PATTERN } from '../authAreas.ts';
import { isEmailAddress } from '../testEmail.ts';

/** Places of the areas that are ticked at first: those with a risk, or else all. */
export function defaultSelectedAreaIndices(areas: readonly ScopeArea[]): number[] {
  const places = areas.map((_, place) => place);
  const risky = places.filter(place => /^(?:high|medium)$/i.test(areas[place]!.risk));
  return risky.length > 0 ? risky : places;
}

/** Somebody signs in or registers there, and nobody has said with which account. */
export const asksForAuthMethod = (areas: readonly ScopeArea[], hasAccount: boolean): boolean =>
  !hasAccount && areas.some(({ name, reason }) => AUTH_AREA_PATTERN.test(`${name}\n${reason}`));

/**
 * What the card's message says when the user wants the areas at these places. An earlier choice goes: it may never have
 * reached the agent, which would keep to it.
 */
export function approvedScope(
  { adjustedAreas: _areas, unselectedAreas: _others, adjustedPlans: _plans, ...args }: ScopeMessageArgs,
  places: readonly number[],
): ScopeMessageArgs {
  const { areas, initial_plans: plans = [] } = args.data;
  const adjustedAreas = areas.filter((_, place) => places.includes(place));
  if (adjustedAreas.length === areas.length) return args;
  const names = new Set(adjustedAreas.map(({ name }) => name.toLowerCase()));
  const adjustedPlans = plans.filter(({ area }) => names.has(area.toLowerCase()));
  return {
    ...args,
    adjustedAreas,
    unselectedAreas: areas.filter((_, place) => !places.includes(place)),
    ...(adjustedPlans.length > 0 && { adjustedPlans }),
  };
}

export interface ScopeApproval {
  kept: readonly ScopeArea[];
  isWhole: boolean;
  accounts: readonly Account[];
  testEmail?: string;
  /** Only when the user was asked. */
  authMethod?: AuthChoice['authMethod'];
}

const AUTH_METHODS: Record<AuthChoice['authMethod'], string> = {
  creds:
    'Mode A — log in with the credentials I provided (login-only; if login fails, just report it, do NOT sign up).',
  autonomous:
    'Mode B — I CONSENT to let the agent create and use its OWN test account autonomously (canonical inbox). Sign up, verify, and proceed without my identity.',
  skip: 'SKIP — do not test sign up / log in; skip auth-gated areas and test the rest.',
};

/** For the agent, to whom a full stop is the end of the list. */
export const listOfAreas = (names: readonly (string | undefined)[]): string =>
  names.flatMap(name => name?.replace(/\.(?=\s|$)/g, '') || []).join(', ');

/** The first sentence is what the agent judges. */
export function approvalMessage({ kept, isWhole, accounts, testEmail, authMethod }: ScopeApproval): string {
  const names = listOfAreas(kept.map(({ name }) => name));
  const logins = accounts.map(({ name }) => name).join(', ');
  return [
    isWhole ? 'Approved. Testing all areas.' : `Approved. Test only these areas: ${names}.`,
    logins && `Credentials provided: ${logins}`,
    testEmail && `Test email: ${testEmail}`,
    authMethod && `Auth method: ${AUTH_METHODS[authMethod]}`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** The first login that is an address. */
export const testEmailIn = (logins: readonly string[]): string | undefined =>
  logins.map(login => login.trim().toLowerCase()).find(isEmailAddress);

/** An address that the agent already knows, as in "an account such as anna@shop.test". */
export const firstEmailIn = (text: string): string => /[\w.-]+@[\w.-]+\.\w+/.exec(text)?.[0] ?? '';
