// What an agent says that it did has to be among its actions, and some actions explain by themselves why nothing came.
import type { EvidenceAction } from '../../contracts/loop.ts';
import { matcherOf } from '../../reading/negation.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { isWishedAt } from '../../reading/wishes.ts';
import { quotesIn, wordsOnly } from '../../reading/words.ts';
import { interactionsIn, isNamed, namesOf } from './deedsMeant.ts';
import { denialOf } from './denials.ts';
import type { Refutation } from './judgeClaim.ts';
import { CONTROLS } from './pageBlocks.ts';

const SENDS =
  /submit|\bsen[dt]|\bsav(?:e|ing)|click|press|abschick|absend|senden|speicher|klick|drück|envo[iy]|soum|enregistr|cliqu|enviar|envi[ao]|guard|\bclic|puls/iu;
const TYPING: ReadonlySet<string> = new Set([
  'type_text_at',
  'type_project_credential_at',
  'set_focused_input_value',
]);
/** Nobody can say which control these have used. */
const UNNAMED: ReadonlySet<string> = new Set(['key_combination', 'run_js']);

/** "Nothing happens on 'Export'", which nobody has ever used. */
export function findUndone(
  claim: string,
  actions: readonly EvidenceAction[],
  page: readonly OutlineNode[],
): Refutation | undefined {
  const deeds = interactionsIn(actions);
  const control = unusedControl(claim, deeds, page) ?? pretendedControl(claim, deeds);
  const failed =
    control && actions.findLast(action => action.error && namesOf(action).includes(wordsOnly(control)));
  if (failed && !SAYS_COVERED.test(claim)) {
    return {
      reason: 'click_missed',
      instruction: `Your click never reached "${control}", so it says nothing about that control: "${failed.error}" Use it properly first. If the page leaves no way to do so, report that instead.`,
    };
  }
  if (control) {
    return {
      reason: 'not_done',
      instruction: `You have not used "${control}" in this run, so nobody knows what it does. Use it, and report what the page does then.`,
    };
  }
  const isUnsent =
    deeds.length > 0 && deeds.every(({ toolName, pressedEnter }) => TYPING.has(toolName) && !pressedEnter);
  const denial = denialOf(claim);
  if (!isUnsent || !denial || denial === 'other' || !SENDS.test(claim)) return undefined;
  return {
    reason: 'not_done',
    instruction:
      'You have filled in fields, but sent nothing in this run. Use the control that sends the form, and report what the page does then.',
  };
}

const USED =
  /(?:a click|clicking|choosing|selecting|selected|chose|clicked|pressed|gewählt|geklickt|gedrückt|choisi|cliqué sur|sélectionné|seleccioné|elegí|pulsé)\s(?:on\s)?"([^"\n]+)"/giu;

/** "I chose 'Tuesday'", and it was "Thursday". */
function pretendedControl(claim: string, deeds: readonly EvidenceAction[]): string | undefined {
  if (deeds.some(({ toolName }) => UNNAMED.has(toolName))) return undefined;
  // What has been there for longer may have been used for longer, too.
  const changes = deeds.flatMap(deed => deed.changes ?? []);
  const controls = new Set(changes.flatMap(({ role, name }) => (CONTROLS.has(role) ? name : [])));
  return [...claim.matchAll(USED)]
    .flatMap(([, name = '']) => (controls.has(name) ? name : []))
    .find(name => !deeds.some(deed => deed.typed === name || isNamed(deed, name)));
}

/** The control that a denial names, if the agent has used none that could be meant. */
function unusedControl(
  claim: string,
  deeds: readonly EvidenceAction[],
  page: readonly OutlineNode[],
): string | undefined {
  if (denialOf(claim) !== 'effect' || deeds.some(({ toolName }) => UNNAMED.has(toolName))) return undefined;
  if (deeds.some(deed => isNamed(deed, claim))) return undefined;
  const quotes = quotesIn(claim)
    .map(({ quote }) => quote)
    .filter(quote => !deeds.some(({ typed }) => typed === quote))
    .map(wordsOnly);
  return page.find(({ role, name }) => CONTROLS.has(role) && name && quotes.includes(wordsOnly(name)))?.name;
}

// ---- Controls that could not work ----

/** Then the page itself keeps people away from the control, which is a fault of its own. */
const SAYS_COVERED = /cover|overla|behind|obscur|block|verdeck|überdeck|recouv|cach|tapa|cubr/iu;
const SAYS_DISABLED =
  /disabled|cannot be (?:used|clicked|pressed)|gr[ae]yed|inactive|not enabled|never enabled|deaktiviert|ausgegraut|gesperrt|inaktiv|désactiv|grisé|inactif|desactivad|deshabilitad|inactiv/iu;

/** A control that the claim calls disabled, and that is. */
export const confirmsDisabled = (claim: string, page: readonly OutlineNode[]): boolean =>
  SAYS_DISABLED.test(claim) &&
  page.some(
    ({ name, states }) =>
      name !== '' && states.includes('disabled') && ` ${wordsOnly(claim)} `.includes(` ${wordsOnly(name)} `),
  );

/** A disabled control, or a form that the browser kept back with a message that no outline shows. */
export function findPrerequisite(claim: string, actions: readonly EvidenceAction[]): Refutation | undefined {
  const deeds = interactionsIn(actions);
  const denial = denialOf(claim);
  const clicks = deeds.filter(({ clickTarget }) => clickTarget);
  const deed =
    clicks.findLast(click => isNamed(click, claim)) ?? (denial === 'other' ? undefined : clicks.at(-1));
  if (!denial || !deed) return undefined;
  const target = deed.clickTarget;
  const unmet = target?.form?.unmetRequiredFields.filter(field => !field.isHidden) ?? [];
  const labels = unmet
    .map(({ label, name }) => label || name)
    .filter(Boolean)
    .join(', ');
  if (target?.form?.isHeldBack) {
    return {
      reason: 'form_not_sent',
      instruction: `The browser did not send the form, because these fields are not filled in properly: ${labels || 'required ones'}. It tells people so with a message of its own next to the field, which you cannot see. This is no defect. Fill in the fields and use the control then, and report only what is wrong after that.`,
    };
  }
  if (!target?.disabled || (unmet.length === 0 && SAYS_DISABLED.test(claim))) return undefined;
  return {
    reason: 'disabled_control_prerequisite',
    instruction: `The control was disabled, so that it does nothing is right. ${labels ? `These fields are not filled in properly: ${labels}. Fill them in and use the control then.` : 'Find out what it needs. If it stays disabled with all that it needs, report just that.'}`,
  };
}

// ---- Requests that failed ----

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

/** Unless the claim is about just that file. */
const isNoise = (text: string, claim: string): boolean =>
  NOISE.test(text) && !(text.match(/[\w-]+\.\w{2,5}\b/g) ?? []).some(file => claim.includes(file));

/** The answers of the server that matter to people, as far as the browser tells of them. */
const failuresIn = (actions: readonly EvidenceAction[], claim: string): string[] =>
  actions.flatMap(({ events, error = '' }) => [
    error,
    ...(events?.recentWrites ?? []).flatMap(({ url, status }) => (isNoise(url, claim) ? [] : `${status}`)),
    ...(events?.consoleErrors ?? []).flatMap(({ text }) =>
      isNoise(text, claim) ? [] : text.replace(/https?:\S+/g, ''),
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
export function findUnseenFailure(
  claim: string,
  actions: readonly EvidenceAction[],
  pageTexts: string,
): Refutation | undefined {
  const statuses = statusesIn(claim);
  const hasAsked = actions.some(({ toolName }) => toolName === 'run_js' || toolName === 'http_request');
  const events = actions.flatMap(action => action.events ?? []);
  const wereAccepted =
    events.length > 0 &&
    events.every(
      ({ recentWrites = [], failedRequests = [], consoleErrors = [], pageErrors = [] }) =>
        failedRequests.length + consoleErrors.length + pageErrors.length === 0 &&
        recentWrites.every(({ status }) => status > 0 && status < 400),
    ) &&
    !SERVER_FAILED.test(pageTexts);
  const isRefuted =
    statuses.length > 0
      ? !confirmsFailure(claim, actions, pageTexts)
      : wereAccepted && SERVER_FAILED.test(claim);
  if (hasAsked || !isRefuted) return undefined;
  const failure = statuses.length > 0 ? `an answer with status ${statuses.join(' or ')}` : 'one';
  return {
    reason: 'failure_unconfirmed',
    instruction: `The issue is about a failed request, but no action of this run had ${failure} in its events, and no page shows that. Report what the page really did.`,
  };
}
