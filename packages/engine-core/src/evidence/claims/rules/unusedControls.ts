// Controls that a claim calls dead, although the agent has not used them, or used them before they could work.
import { actionsOf } from '../../../contracts/actionKinds.ts';
import type { EvidenceAction } from '../../../contracts/loop.ts';
import { quotesIn, wordsOnly } from '../../../reading/words.ts';
import { denialOf } from '../denials.ts';
import { FILL_IN, isNamed, namesOf } from '../interactions.ts';
import { CONTROL_ROLES } from '../pageBlocks.ts';
import type { Page, Refutation, Rule } from '../rule.ts';

const SENDS =
  /submit|\bsen[dt]|\bsav(?:e|ing)|click|press|abschick|absend|senden|speicher|klick|drück|envo[iy]|soum|enregistr|cliqu|enviar|envi[ao]|guard|\bclic|puls/iu;
/** Nobody can say which control these have used. */
const UNNAMED = actionsOf('key', 'script');

/** "Nothing happens on 'Export'", which nobody has ever used. */
export const findUnusedControl: Rule = (claim, { actions, interactions, page }) => {
  const control = unusedControl(claim, interactions, page) ?? pretendedControl(claim, interactions);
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
  return findUnsentForm(claim, interactions);
};

/** "The form is sent and nothing comes", and the agent has only filled it in. */
function findUnsentForm(claim: string, interactions: readonly EvidenceAction[]): Refutation | undefined {
  const denial = denialOf(claim);
  const isUnsent =
    interactions.length > 0 &&
    interactions.every(({ toolName, pressedEnter }) => FILL_IN.has(toolName) && !pressedEnter);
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
function pretendedControl(claim: string, interactions: readonly EvidenceAction[]): string | undefined {
  if (interactions.some(({ toolName }) => UNNAMED.has(toolName))) return undefined;
  // What has been there for longer may have been used for longer, too.
  const changes = interactions.flatMap(interaction => interaction.changes ?? []);
  const controls = new Set(changes.flatMap(({ role, name }) => (CONTROL_ROLES.has(role) ? name : [])));
  return [...claim.matchAll(USED)]
    .flatMap(([, name = '']) => (controls.has(name) ? name : []))
    .find(
      name => !interactions.some(interaction => interaction.typed === name || isNamed(interaction, name)),
    );
}

/** The control that a denial names, if the agent has used none that could be meant. */
function unusedControl(
  claim: string,
  interactions: readonly EvidenceAction[],
  page: Page,
): string | undefined {
  if (denialOf(claim) !== 'effect' || interactions.some(({ toolName }) => UNNAMED.has(toolName)))
    return undefined;
  if (interactions.some(interaction => isNamed(interaction, claim))) return undefined;
  const quotes = quotesIn(claim)
    .map(({ quote }) => quote)
    .filter(quote => !interactions.some(({ typed }) => typed === quote))
    .map(wordsOnly);
  return page.find(({ role, name }) => CONTROL_ROLES.has(role) && name && quotes.includes(wordsOnly(name)))
    ?.name;
}

// ---- Controls that could not work ----

/** Then the page itself keeps people away from the control, which is a fault of its own. */
const SAYS_COVERED = /cover|overla|behind|obscur|block|verdeck|überdeck|recouv|cach|tapa|cubr/iu;
const SAYS_DISABLED =
  /disabled|cannot be (?:used|clicked|pressed)|gr[ae]yed|inactive|not enabled|never enabled|deaktiviert|ausgegraut|gesperrt|inaktiv|désactiv|grisé|inactif|desactivad|deshabilitad|inactiv/iu;

/** A control that the claim calls disabled, and that is. */
export const confirmsDisabled = (claim: string, page: Page): boolean =>
  SAYS_DISABLED.test(claim) &&
  page.some(
    ({ name, states }) =>
      name !== '' &&
      states.some(state => /disabled$/.test(state)) &&
      ` ${wordsOnly(claim)} `.includes(` ${wordsOnly(name)} `),
  );

/** A disabled control, or a form that the browser kept back with a message that no outline shows. */
export const findUnreadyControl: Rule = (claim, { interactions }) => {
  const denial = denialOf(claim);
  const clicks = interactions.filter(({ clickTarget }) => clickTarget);
  const named = clicks.findLast(click => isNamed(click, claim));
  const interaction = named ?? (denial === 'other' ? undefined : clicks.at(-1));
  if (!denial || !interaction) return undefined;
  const target = interaction.clickTarget;
  const unmet = target?.form?.unmetRequiredFields.filter(field => !field.isHidden) ?? [];
  const labels = unmet
    .map(({ label, name }) => label || name)
    .filter(Boolean)
    .join(', ');
  if (target?.form?.isHeldBack) {
    return {
      reason: 'form_not_sent',
      ...(named && { isRecorded: true as const }),
      instruction: `The browser did not send the form, because these fields are not filled in properly: ${labels || 'required ones'}. It tells people so with a message of its own next to the field, which you cannot see. This is no defect. Fill in the fields and use the control then, and report only what is wrong after that.`,
    };
  }
  if (!target?.disabled || (unmet.length === 0 && SAYS_DISABLED.test(claim))) return undefined;
  return {
    reason: 'disabled_control_prerequisite',
    ...(named && { isRecorded: true as const }),
    instruction: `The control was disabled, so that it does nothing is right. ${labels ? `These fields are not filled in properly: ${labels}. Fill them in and use the control then.` : 'Find out what it needs. If it stays disabled with all that it needs, report just that.'}`,
  };
};
