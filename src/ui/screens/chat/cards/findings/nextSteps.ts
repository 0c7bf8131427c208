// What the user could do after a test, each with the text that asks the lead agent for it.
import {
  areaNamesMatch,
  cardsOf,
  type FindingsMessageArgs,
  OFFERED_TESTS,
  type ScopeArea,
} from '@zorvanta/engine-core';
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { AUTH_AREA_PATTERN } from '../authAreas.ts';

interface NextStep {
  label: string;
  description?: string;
  /** Absent when the user has to name a test account first. */
  request?: string;
}

interface TestCircumstances {
  /** Found in this chat, and not tested in it. */
  otherAreas: readonly ScopeArea[];
  wasMobile: boolean;
  hasAuthSurface: boolean;
  hasAccount: boolean;
  wasSignedIn: boolean;
}

const MAX_PROPOSALS = 3;
/**
 * The lookahead lets "phone number" and "phone field" pass as ordinary form talk, so "check it on
 * a phone" matches and "check the phone number" does not.
 */
const MOBILE_MENTION =
  /\bmobile\b|responsive|\b390\b|\b(?:smart)?phones?(?! (?:number|field))\b|\bhandy\b|téléphone|móvil|телефон|スマホ|スマートフォン|手机|手機/i;

export function buildNextSteps(
  { suggestions = [] }: FindingsMessageArgs['data'],
  { otherAreas, wasMobile, hasAuthSurface, hasAccount, wasSignedIn }: TestCircumstances,
): NextStep[] {
  // The filter runs before the limit, so a dropped suggestion takes none of the three places.
  const proposals = suggestions
    .filter(({ type, text }) => type === 'test' && text.trim() && !onlyNames(text, otherAreas))
    .slice(0, MAX_PROPOSALS)
    .map(({ text }) => ({ label: text.trim(), request: text.trim() }));
  // Looks at all suggestions, also those that were filtered out or cut off above, so the phone
  // view is not offered beside one that already speaks of it.
  const isMobileProposed = suggestions.some(
    ({ text, viewport }) => (viewport && viewport.width <= NARROW) || MOBILE_MENTION.test(text),
  );
  // The order here is the order of the offers, at most six: the areas left, three proposals, the
  // phone view and one about signing in. An offer whose condition fails stands as `false` until
  // the last line drops it.
  const steps: (NextStep | false)[] = [
    otherAreas.length > 0 && {
      label: `Test other areas: ${otherAreas.map(({ name }) => name).join(', ')}`,
      request: ['Test the following areas next:', ...otherAreas.map(areaLine)].join('\n'),
    },
    ...proposals,
    !wasMobile && !isMobileProposed && { label: OFFERED_TESTS.phoneView, request: OFFERED_TESTS.phoneView },
    hasAuthSurface && !wasSignedIn && (hasAccount ? SAVED_LOGIN : OWN_ACCOUNT),
  ];
  return steps.filter(step => step !== false);
}

/**
 * The `g` flag is needed, as `replace` would otherwise take out the first match only.
 */
const AROUND_NAMES = /\b(?:test|the|areas?|pages?|and|also|next|now)\b|[^\p{L}\p{N}]+/giu;

/** "Test the Search area" says no more than the offer to test all areas that are left. */
function onlyNames(proposal: string, areas: readonly ScopeArea[]): boolean {
  const names = areas.map(({ name }) => name.trim().toLowerCase());
  // Names go first, since a name may itself hold a filler word such as "page". With an area
  // "Search", "Test the Search area" shrinks to nothing and is dropped, while "Test the Search
  // filters" leaves "filters" and stays.
  const rest = names.reduce((text, name) => text.replace(name, ' '), proposal.toLowerCase());
  return !rest.replace(AROUND_NAMES, '');
}

const areaLine = ({ name, url }: ScopeArea): string => `- the "${name}" area${url && ` at ${url}`}`;

const SAVED_LOGIN: NextStep = {
  label: OFFERED_TESTS.savedLogin,
  description: 'The agent signs in with the stored project credentials and re-tests the authenticated flows.',
  request: OFFERED_TESTS.savedLogin,
};

const OWN_ACCOUNT: NextStep = {
  label: OFFERED_TESTS.ownAccount,
  description: 'Provide your own login; the agent re-tests the signed-in flows with it.',
};

/**
 * Makes the request that `OWN_ACCOUNT` lacks, once an account has been named.
 */
export const authRetestRequest = (account: string): string => `${OFFERED_TESTS.ownAccount}: ${account}`;

/**
 * Inclusive, and used both for the viewport of a suggestion and for the screen width of the
 * session.
 */
const NARROW = 480;

/** Of the test whose findings stand in `card`. */
export function readCircumstances(
  card: ChatMessage,
  messages: readonly ChatMessage[],
  session: ChatSession | null,
  hasStoredAccount: boolean,
): TestCircumstances {
  const { title, data } = card.actionArgs as unknown as FindingsMessageArgs;
  // What was said after the card must not count, or an old card would change its offers with each
  // later message.
  const before = messages.slice(
    0,
    messages.findIndex(({ id }) => id === card.id),
  );
  const { text: request = '' } = before.findLast(({ role }) => role === 'user') ?? {};
  const { platform, screenWidth } = session?.config ?? {};
  // One sign of a phone is enough for `wasMobile`. For the next two, what the card itself says
  // wins, even a `false`; the pattern and the stored account are asked only where it says nothing.
  return {
    otherAreas: untestedAreas([...before, card]),
    wasMobile:
      platform === 'mobile' ||
      (screenWidth !== undefined && screenWidth <= NARROW) ||
      data.tested_areas.some(({ layout }) => layout === 'mobile') ||
      /\bmobile\b|390/i.test(request),
    hasAuthSurface: data.has_auth_surface ?? AUTH_AREA_PATTERN.test(`${title}\n${request}`),
    hasAccount: data.hasExistingCredentials ?? hasStoredAccount,
    wasSignedIn: data.was_signed_in === true,
  };
}

function untestedAreas(messages: readonly ChatMessage[]): ScopeArea[] {
  // An area whose test ended with some other status still counts as open, and is offered again.
  const tested = cardsOf(messages, 'findings')
    .flatMap(({ data }) => data.tested_areas)
    .filter(({ status }) => status === 'clean' || status === 'issues_found');
  const known = new Map<string, ScopeArea>();
  for (const area of cardsOf(messages, 'scope').flatMap(({ data }) => data.areas)) {
    // The first card to name an area decides its spelling and address. " Search" and "search"
    // share one key, and blank names are left out.
    const key = area.name.trim().toLowerCase();
    if (key && !known.has(key)) known.set(key, area);
  }
  return [...known.values()].filter(({ name }) => !tested.some(area => areaNamesMatch(area.name, name)));
}
