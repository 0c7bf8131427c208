// What the browser recorded, in lines that a model can read and quote: each is one fact.
import { actionsOf, mobileActionsOf } from '../../contracts/actionKinds.ts';
import type { ClickTarget, PageChange, PageEvents } from '../../contracts/browserService.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { clipped, wordsOnly } from '../../reading/words.ts';
import { describeChange, firstInWords } from './changes.ts';
import { contentWords } from './sharedWords.ts';

export interface EvidenceLine {
  /** As the judge reads it. */
  line: string;
  /** As the agent is told it, without the lines around. */
  told: string;
}

/** The list mark and the depth of a line say nothing by themselves. */
export const bare = (line: string): string => line.trim().replace(/^- /, '');

/** Without a word that could be quoted. */
const LEFT_OUT: EvidenceLine = { line: '[…]', told: '' };

/** Something to quote when the action that a claim speaks of never took place. */
const NO_OTHERS: EvidenceLine = {
  line: 'These are all actions. Nothing else was clicked, entered or opened.',
  told: 'you have clicked, entered and opened nothing else than what your actions say',
};

const MOST_EFFECTS = 12;
export const LONGEST_FACT = 300;
/** Their effects are told whole; of earlier ones only those that the claim speaks of. */
const LATEST = 30;
const LONGEST_EARLIER = 8000;

/**
 * All actions with their effects. Looking, scrolling and waiting say nothing for or against a claim. The first of `all` may
 * itself go on with earlier work.
 */
export function actionLines(
  all: readonly EvidenceAction[],
  claim: string,
  isContinuation = false,
): EvidenceLine[] {
  const deeds = deedsIn(all).map((deed, index) => {
    const name = nameAction(deed.action);
    const effects = firstInWords(effectsInWords(deed), MOST_EFFECTS);
    return {
      named: { line: `${index + 1}. ${name}`, told: name },
      effects: effects.map(effect => ({ line: `   - ${effect}`, told: `${name}: ${effect}` })),
    };
  });
  const earlier = deeds.slice(0, -LATEST).flatMap(({ effects }) => effects.map(({ line }) => line));
  const meant = new Set(pickLines(earlier, claim, LONGEST_EARLIER));
  const told = deeds.flatMap(({ named, effects }, index) => [
    named,
    ...(index < deeds.length - LATEST ? effects.filter(({ line }) => meant.has(line)) : effects),
  ]);
  return isContinuation ? [LEFT_OUT, ...told] : [...told, NO_OTHERS];
}

interface Deed {
  action: EvidenceAction;
  /** Of the looks up to the next deed, too: a server may take its time to refuse. */
  events: PageEvents[];
}

function deedsIn(all: readonly EvidenceAction[]): Deed[] {
  const deeds: Deed[] = [];
  for (const action of all) {
    if (action.changes || action.error || action.note) deeds.push({ action, events: [] });
    if (action.events) deeds.at(-1)?.events.push(action.events);
  }
  return deeds;
}

const DRAGS = actionsOf('drag');

function nameAction({
  toolName,
  label,
  clickTarget,
  typed,
  credential,
  pressedEnter,
  keys,
  heldKeys,
  intent,
  url,
  requestedUrl,
}: EvidenceAction): string {
  const name = label || clickTarget?.accessibleName || clickTarget?.text;
  // Where nothing was hit that has a name, only the agent's own word is left, and it may have missed.
  const place = nameAddress(url, requestedUrl);
  const aim = toolName === 'navigate' ? place : name ? `"${name}"` : intent && `(meant: ${intent})`;
  const input = [
    clickTarget?.beside && `beside "${clickTarget.beside}"`,
    typed && `with "${typed}"`,
    credential && `of "${credential}"`,
    pressedEnter && 'and Enter',
    heldKeys && `with ${heldKeys.join(' and ')} held`,
    // Nothing else says where to.
    name && DRAGS.has(toolName) && intent && `(${intent})`,
  ];
  return onOneLine(
    [toolName.replace(/_at$/, '').replaceAll('_', ' '), keys?.join('+'), aim, ...input]
      .filter(Boolean)
      .join(' '),
  );
}

/** Who reads only where an address has led takes it that nobody has opened the one that a plan names. */
function nameAddress(url: string | undefined, requested: string | undefined): string | undefined {
  if (!requested || URL.parse(requested, url)?.href === url) return url;
  return url ? `${requested}, after which the browser stood at ${url}` : requested;
}

/** Fonts draw icons for these letters. Nobody can read or quote them. */
const ICONS = /\p{Co}/gu;
const withoutIcons = (text: string): string => text.replace(ICONS, '').trim();
const isBlank = ({ what, name }: PageChange): boolean =>
  (what === 'came' || what === 'gone') && !withoutIcons(name);

/** A phone compares its pictures, point by point. A browser's page only has not reacted at once. */
const TAPS = mobileActionsOf('click');
const UNMOVED = 'nothing changed, not even looks';

function effectsInWords({ action, events }: Deed): string[] {
  const { toolName, changes = [], error, loss, note, clickTarget, effectObserved } = action;
  const isUnmoved = TAPS.has(toolName) && effectObserved === false && changes.length === 0;
  const effects = [
    ...(loss ? [loss.told] : []),
    ...(error ? [`the action failed: ${error}`] : []),
    ...readinessInWords(clickTarget),
    ...(note ? [note] : []),
    ...(isUnmoved ? [UNMOVED] : []),
    ...events.flatMap(eventsInWords),
  ];
  const told = changesInWords(changes.filter(change => !isBlank(change)));
  return [...effects.map(onOneLine), ...told].map(withoutIcons);
}

/** Why a control could not do anything. The message with which a browser holds a form back is in no outline. */
function readinessInWords({ disabled, form }: Partial<ClickTarget> = {}): string[] {
  const fields = form?.unmetRequiredFields.flatMap(({ label, name, isHidden }) =>
    isHidden ? [] : label || name || 'a required one',
  );
  const unmet = fields?.length ? `, as these fields were not filled in properly: ${fields.join(', ')}` : '';
  return [
    ...(disabled ? [`the control was disabled${unmet}`] : []),
    ...(form?.isHeldBack ? [`the browser held the form back and told people so${unmet}`] : []),
  ];
}

/** What a page only reads is in no list of requests: of its refusal the console alone tells. */
const REFUSED_READ = /^Failed to load resource: .*?status of (\d{3}).*?(https?:\S+)/;

function eventsInWords({
  recentWrites = [],
  failedRequests = [],
  pageErrors = [],
  consoleErrors = [],
}: PageEvents): string[] {
  const refusedReads = consoleErrors.flatMap(({ text }) => {
    const [, status, url = ''] = REFUSED_READ.exec(text) ?? [];
    return status && !recentWrites.some(write => write.url === url) ? { url, status } : [];
  });
  return [
    ...recentWrites.map(({ method, url, status }) => `${method} ${url} was answered with status ${status}`),
    ...refusedReads.map(({ url, status }) => `the request of ${url} was answered with status ${status}`),
    ...failedRequests.map(({ method, url, error }) => `${method} ${url} failed: ${error}`),
    ...pageErrors.map(({ message }) => `the page threw an error: ${message}`),
  ];
}

/** A menu that opens brings a dozen entries, which are one effect. */
const FEWEST_FOLDED = 4;
const LONGEST_FOLDED = 1000;
const LONGEST_NAME = 100;

function changesInWords(changes: readonly PageChange[]): string[] {
  const groups = Map.groupBy(changes, change =>
    change.what === 'came' || change.what === 'gone' ? `${change.what} ${change.role}` : change,
  );
  return [...groups.values()].flatMap(group => {
    if (group.length < FEWEST_FOLDED) {
      const told = Map.groupBy(group, change => onOneLine(describeChange(change)));
      // Whether an entry is new, only their number tells where an earlier one reads the same.
      return [...told].map(([each, { length }]) => (length > 1 ? `${length} × ${each}` : each));
    }
    const [{ what, role }] = group as [PageChange];
    const names = group.map(({ name }) => `"${withoutIcons(name).slice(0, LONGEST_NAME)}"`).join(', ');
    const told = `${group.length} × ${role} ${what === 'came' ? 'appeared' : 'disappeared'}: ${names}`;
    return clipped(told.replace(/\s+/g, ' '), LONGEST_FOLDED);
  });
}

const onOneLine = (text: string): string => clipped(text.replace(/\s+/g, ' '), LONGEST_FACT);

const PASSING_STATES = / \[(?:ref=[^\]]*|active|cursor=\w+)\]/g;
/** They hold others, or nothing at all. */
const BARE_LINE = /^\s*- (?:generic|text)(?: "\s*")?:?$/;
const depthOf = (line: string): number => line.length - line.trimStart().length;

/** What a page says, without what differs from look to look. What stood in a box that is left out moves up. */
export function linesOfPage(outline: string): string[] {
  const enclosing: number[] = [];
  return outline.split('\n').flatMap(whole => {
    const line = whole.replace(PASSING_STATES, '').replace(ICONS, '').trimEnd();
    if (!line) return [];
    while (depthOf(line) <= (enclosing.at(-1) ?? -1)) enclosing.pop();
    if (BARE_LINE.test(line)) return [];
    const indent = '  '.repeat(enclosing.length);
    enclosing.push(depthOf(line));
    return [`${indent}${line.trimStart()}`.slice(0, LONGEST_FACT)];
  });
}

const LONGEST_PAGE = 16_000;

export const pageLines = (outline: string, claim: string): EvidenceLine[] =>
  pickLines(linesOfPage(outline), claim, LONGEST_PAGE).map(line =>
    line === LEFT_OUT.line ? LEFT_OUT : { line, told: `the page shows ${bare(line)}` },
  );

const LINES_AROUND = 4;

/** Of a long page it takes what the text speaks of, the rarest words first, and then as much as there is room for. */
export function pickLines(lines: readonly string[], about: string, longest: number): string[] {
  const weights = weigh(lines, about, longest);
  const weightNear = (index: number) => Math.max(...around(weights, index)) / 2;
  const ranks = weights.map((weight, index) => Math.max(weight, weightNear(index)));
  let length = 0;
  const kept = new Set(
    [...lines.keys()]
      .sort((one, other) => ranks[other]! - ranks[one]!)
      .filter(index => {
        length += lines[index]!.trim().length;
        return length <= longest;
      }),
  );
  return lines.flatMap((line, index) => {
    if (kept.has(index)) return [line];
    return index === 0 || kept.has(index - 1) ? [LEFT_OUT.line] : [];
  });
}

const around = <Each>(each: readonly Each[], index: number): Each[] =>
  each.slice(Math.max(0, index - LINES_AROUND), index + LINES_AROUND + 1);

/**
 * "Invoice" is in every row of a list of invoices, and the number in one. Where "active" alone fills the room, it speaks for
 * the lines around as well: who read only the active members would take it that the filter for them works.
 */
function weigh(lines: readonly string[], about: string, longest: number): number[] {
  const wanted = new Set([...contentWords(about), ...(about.match(/\d{2,}/g) ?? [])]);
  const held = lines.map(line => [...new Set(wordsOnly(line).split(' '))].filter(word => wanted.has(word)));
  const counts = new Map<string, number>();
  const lengths = new Map<string, number>();
  for (const [index, words] of held.entries()) {
    for (const word of words) {
      counts.set(word, (counts.get(word) ?? 0) + 1);
      lengths.set(word, (lengths.get(word) ?? 0) + lines[index]!.trim().length);
    }
  }
  const crowded = held.map(words => words.filter(word => lengths.get(word)! > longest));
  return held.map((words, index) => {
    // Nobody can read a table without its head.
    if (lines[index]!.includes('columnheader')) return 1;
    const said = new Set([...words, ...around(crowded, index).flat()]);
    return [...said].reduce((sum, word) => sum + 1 / counts.get(word)!, 0);
  });
}
