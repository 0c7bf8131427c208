// "The server answers with HTTP 500", which none of the requests and no page bears out.
import { actionsOf, INPUTS } from '../../../contracts/actionKinds.ts';
import type { EvidenceAction } from '../../../contracts/loop.ts';
import { matcherOf } from '../../../reading/negation.ts';
import { isWishedAt } from '../../../reading/wishes.ts';
import { quotesIn } from '../../../reading/words.ts';
import { READERS } from '../interactions.ts';
import type { Rule } from '../rule.ts';
import { sharesWord } from '../sharedWords.ts';

const STATUS = /(?<![\d.,])[45]\d\d(?![\d.,]*\d)/g;
const ABOUT_STATUS =
  /\b(?:GET|POST|PUT|PATCH|DELETE|answer(?:s|ed)?|returns?|returned|fails? with|https?|status|error|code|server|response|request|internal|antwort\w*|fehler\w*|anfrage|erreur|serveur|réponse|requête|servidor|respuesta|código|petici[óo]n)\b/iu;
const SERVER_FAILED = matcherOf(
  'server errors?|requests? (?:fails?|failed)|failed requests?|serverfehler|anfrage schlägt fehl|erreur (?:du )?serveur|error del servidor',
);

const statusesIn = (claim: string): string[] =>
  [...claim.matchAll(STATUS)].flatMap(({ 0: status, index }) => {
    const near = claim.slice(Math.max(0, index - 30), index + 30);
    return ABOUT_STATUS.test(near) && !isWishedAt(claim, index, index + status.length) ? status : [];
  });

/** Pages send these in the background, and nobody misses them. */
const NOISE =
  /track|pixel|beacon|analytic|collect|telemetr|metric|\/(?:stats?|logs?)\b|\.(?:gif|png|jpe?g|ico|svg|woff2?)\b/i;

/** What the claim names, and what a click or a form sent, is none. */
const isNoise = (text: string, claim: string, toolName: string): boolean =>
  NOISE.test(text) &&
  !SENDERS.has(toolName) &&
  !sharesWord(claim, text.replace(/\W+/g, ' ')) &&
  !(text.match(/[\w-]+\.\w{2,5}\b/g) ?? []).some(file => claim.includes(file));
const SENDERS = actionsOf(...INPUTS);

/** The answers of the server that matter to people, as far as the browser tells of them. */
export const failuresIn = (actions: readonly EvidenceAction[], claim: string): string[] =>
  actions.flatMap(({ toolName, events, error = '' }) => [
    error,
    ...(events?.recentWrites ?? []).flatMap(({ url, status }) =>
      isNoise(url, claim, toolName) ? [] : `${status}`,
    ),
    ...(events?.consoleErrors ?? []).flatMap(({ text }) =>
      isNoise(text, claim, toolName) ? [] : text.replace(/https?:\S+/g, ''),
    ),
  ]);

/** What scripts and requests of the page complained of, where only developers look. */
export const scriptErrorsIn = (actions: readonly EvidenceAction[]): string[] =>
  actions.flatMap(({ events: { pageErrors = [], consoleErrors = [] } = {} }) => [
    ...pageErrors.map(({ message }) => message),
    ...consoleErrors.map(({ text }) => text),
  ]);

/** Whether an action got the very answer or error of which the claim tells, or a page shows it. */
export const confirmsFailure = (
  claim: string,
  actions: readonly EvidenceAction[],
  pageTexts = '',
): boolean => {
  const told = [...failuresIn(actions, claim), pageTexts].join('\n');
  const errors = scriptErrorsIn(actions);
  return (
    statusesIn(claim).some(status => new RegExp(`(?<!\\d)${status}(?!\\d)`).test(told)) ||
    quotesIn(claim).some(({ quote }) => / /.test(quote) && errors.some(error => error.includes(quote)))
  );
};

/** An answer of the server that none of the actions got and no page tells of. */
export const findUnseenFailure: Rule = (claim, { actions, outlines }) => {
  const statuses = statusesIn(claim);
  const hasAsked = actions.some(({ toolName }) => READERS.has(toolName));
  const events = actions.flatMap(action => action.events ?? []);
  const wereAccepted =
    events.length > 0 &&
    events.every(
      ({ recentWrites = [], failedRequests = [], consoleErrors = [], pageErrors = [] }) =>
        failedRequests.length + consoleErrors.length + pageErrors.length === 0 &&
        recentWrites.every(({ status }) => status > 0 && status < 400),
    ) &&
    !SERVER_FAILED.test(outlines);
  const isRefuted =
    statuses.length > 0
      ? !confirmsFailure(claim, actions, outlines)
      : wereAccepted && SERVER_FAILED.test(claim);
  if (hasAsked || !isRefuted) return undefined;
  const failure = statuses.length > 0 ? `an answer with status ${statuses.join(' or ')}` : 'one';
  return {
    reason: 'failure_unconfirmed',
    isAbsence: true,
    instruction: `The issue is about a failed request, but no action of this run had ${failure} in its events, and no page shows that. Report what the page really did.`,
  };
};
