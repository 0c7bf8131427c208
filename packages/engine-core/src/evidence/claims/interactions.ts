// Which of the agent's actions a claim is about.
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { quotesIn, wordsOnly } from '../../reading/words.ts';
import { holdsWord } from './sharedWords.ts';

/** They read what no outline shows. */
export const READERS = actionsOf('ask', 'script');
export const FILL_IN = actionsOf('write', 'secret');
const OF_BROWSER = actionsOf('navigate', 'tab', 'resize');

/** What the agent did with the app itself, and not just with the browser. */
export const interactionsIn = (actions: readonly EvidenceAction[]): EvidenceAction[] =>
  actions.filter(({ changes, error, toolName }) => changes && !error && !OF_BROWSER.has(toolName));

/**
 * The last use of each control that the claim names; without any, the last action. Names in quotation marks count first:
 * others may only tell where it happened.
 */
export function interactionsMeant(claim: string, all: readonly EvidenceAction[]): EvidenceAction[] {
  const hovers = HOVERS.test(claim) ? all.filter(({ toolName }) => toolName === 'hover_at') : [];
  // "Undo (Ctrl+Z)" is the name of a button.
  const isByKeys = ENTER.test(claim) || SHORTCUT.test(claim.replace(/"[^"\n]*"|\([^)\n]*\)/g, ''));
  const entered = isByKeys ? all.filter(isKeyPress) : [];
  const used = hovers.length > 0 ? hovers : entered;
  const interactions = used.length > 0 ? used : all;
  const quotes = quotesIn(claim).map(({ quote }) => quote);
  const quoted = interactions.filter(interaction => quotes.some(quote => isNamed(interaction, quote)));
  const named =
    quoted.length > 0 ? quoted : interactions.filter(interaction => isNamed(interaction, claim, 2));
  // A field or list that is only named was filled in on the way there.
  const clicks = named.filter(({ toolName, clickTarget }) =>
    clickTarget ? !/select|textarea/.test(clickTarget.tag) : toolName === 'hover_at',
  );
  const latest = new Map(clicks.map(interaction => [namesOf(interaction)[0], interaction]));
  return latest.size > 0 ? [...latest.values()] : interactions.slice(-1);
}

const isKeyPress = ({ toolName, pressedEnter }: EvidenceAction): boolean =>
  pressedEnter === true || toolName === 'key_combination';

const ENTER = /\benter key\b|press\p{L}* (?:the )?enter\b|eingabetaste|touche entrée|tecla intro|\bEnter\b/u;
const SHORTCUT = /(?<!\p{L})(?:ctrl|control|cmd|command|alt|shift|strg)\s?\+/iu;
const HOVERS = /\bhover|mouse over|mauszeiger|überfahr|survol|pasar el/iu;

export function isNamed(interaction: EvidenceAction, text: string, fewestWords = 3): boolean {
  const said = wordsOnly(text);
  return namesOf(interaction).some(name => {
    if (` ${said} `.includes(` ${name} `)) return true;
    // "The star next to the mail from Eva" is called "Star mail from Eva".
    const words = name.split(' ');
    return words.length >= fewestWords && words.every(word => holdsWord(said.split(' '), word));
  });
}

export const namesOf = ({ label = '', clickTarget }: EvidenceAction): string[] =>
  [label, clickTarget?.accessibleName ?? '', clickTarget?.text ?? '']
    .map(wordsOnly)
    .filter(name => name.length > 1 || /\p{Lo}/u.test(name));

export function describeInteraction({ toolName, label, clickTarget }: EvidenceAction): string {
  const name = label || clickTarget?.accessibleName || clickTarget?.text;
  const how = FILL_IN.has(toolName) ? 'Typing into' : 'The use of';
  return name ? `${how} "${name}"` : 'Your last action';
}
