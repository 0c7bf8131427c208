// What the browser recorded, in lines that a model can read and quote: each is one fact.
import type { EvidenceAction } from '../../contracts/loop.ts';
import { clipped, wordsOnly } from '../../reading/words.ts';
import { getTransientDomAnnotationLines } from '../../trace/transientAnnotations.ts';
import { describeChanges } from './changes.ts';
import { tellingWords } from './sharedWords.ts';

export interface ToldFact {
  /** As the judge reads it. */
  line: string;
  /** As the agent is told it, without the lines around. */
  told: string;
}

/** The list mark and the depth of a line say nothing by themselves. */
export const bare = (line: string): string => line.trim().replace(/^- /, '');

/** Without a word that could be quoted. */
const LEFT_OUT: ToldFact = { line: '[…]', told: '' };

/** Something to quote when the action that a claim speaks of never took place. */
const NO_OTHERS: ToldFact = {
  line: 'These are all actions. Nothing else was clicked, entered or opened.',
  told: 'you have clicked, entered and opened nothing else than what your actions say',
};

const MOST_ACTIONS = 30;
const MOST_EFFECTS = 12;
export const LONGEST_FACT = 300;

/** Looking, scrolling and waiting are no deeds. */
export function tellActions(actions: readonly EvidenceAction[]): ToldFact[] {
  const deeds = actions.filter(({ changes, error }) => changes || error);
  const latest = deeds.slice(-MOST_ACTIONS).flatMap((action, index) => {
    const deed = nameAction(action);
    const told = new Set(tellEffects(action).map(effect => onOneLine(effect.replace(ICONS, ''))));
    const effects = [...told].filter(effect => !isBlank(effect)).slice(0, MOST_EFFECTS);
    return [
      { line: `${index + 1}. ${deed}`, told: deed },
      ...effects.map(effect => ({ line: `   - ${effect}`, told: `${deed}: ${effect}` })),
    ];
  });
  return deeds.length > MOST_ACTIONS ? [LEFT_OUT, ...latest] : [...latest, NO_OTHERS];
}

function nameAction({
  toolName,
  label,
  clickTarget,
  typed,
  pressedEnter,
  intent,
  url,
}: EvidenceAction): string {
  const name = label || clickTarget?.accessibleName || clickTarget?.text;
  const aim = toolName === 'navigate' ? url : name ? `"${name}"` : intent && `(${intent})`;
  const input = [typed && `with "${typed}"`, pressedEnter && 'and Enter'];
  return onOneLine(
    [toolName.replace(/_at$/, '').replaceAll('_', ' '), aim, ...input].filter(Boolean).join(' '),
  );
}

/** Fonts draw icons for these letters. Nobody can read or quote them. */
const ICONS = /\p{Co}/gu;
const isBlank = (effect: string): boolean => /^(?:\w+ )?"\s*" (?:dis)?appeared$/.test(effect);

function tellEffects({ changes = [], pageSnapshot, events = {}, error }: EvidenceAction): string[] {
  const { recentWrites = [], failedRequests = [], pageErrors = [] } = events;
  return [
    ...(error ? [`the action failed: ${error}`] : []),
    ...recentWrites.map(({ method, url, status }) => `${method} ${url} was answered with status ${status}`),
    ...failedRequests.map(({ method, url, error: why }) => `${method} ${url} failed: ${why}`),
    ...pageErrors.map(({ message }) => `the page threw an error: ${message}`),
    // What was there before the action and went is a change like any other.
    ...getTransientDomAnnotationLines(pageSnapshot).filter(line => !line.includes('now gone')),
    ...changes.map(change => describeChanges([change])),
  ];
}

const onOneLine = (text: string): string => clipped(text.replace(/\s+/g, ' '), LONGEST_FACT);

const PASSING_STATES = / \[(?:ref=[^\]]*|active|cursor=\w+)\]/g;
/** They hold others, or nothing at all. */
const BARE_LINE = /^\s*- (?:generic|text)(?: "\s*")?:?$/;
const LONGEST_PAGE = 16_000;
const LINES_AROUND = 4;

/** Of a long page it takes what the claim speaks of, and then as much as there is room for. */
export function tellPage(outline: string, claim: string): ToldFact[] {
  const facts = outline.split('\n').flatMap(whole => {
    const line = whole.replace(PASSING_STATES, '').replace(ICONS, '').slice(0, LONGEST_FACT).trimEnd();
    return line && !BARE_LINE.test(line) ? [{ line, told: `the page shows ${bare(line)}` }] : [];
  });
  const said = new Set(wordsOnly(claim).split(' '));
  const meant = facts.map(({ line }) => tellingWords(line).some(word => said.has(word)));
  const isNear = (index: number) =>
    meant.slice(Math.max(0, index - LINES_AROUND), index + LINES_AROUND + 1).includes(true);
  const order = [...facts.keys()];
  const byWeight = [...order.filter(isNear), ...order.filter(index => !isNear(index))];
  let length = 0;
  const kept = new Set(
    byWeight.filter(index => {
      length += facts[index]!.line.trim().length;
      return length <= LONGEST_PAGE;
    }),
  );
  return order.flatMap(index => {
    if (kept.has(index)) return [facts[index]!];
    return index === 0 || kept.has(index - 1) ? [LEFT_OUT] : [];
  });
}
