// What the run itself has typed. It stands in its field whether or not the app has taken it, and where every run types the
// same, an earlier one may have left it.
import { resolveTokens } from '../../ground/textTokens.ts';
import { pinPresentInPage } from '../../reading/citations.ts';
import { readOutline } from '../../reading/outline.ts';
import { wordsOnly } from '../../reading/words.ts';
import { isReadable } from '../evidence/outlines.ts';
import type { Look, PlanRun, StepFacts } from '../planRun.ts';
import { deedsIn } from '../steps/deeds.ts';

export interface TypedText {
  text: string;
  /** Seen before it was typed. */
  before: readonly Look[];
}

/** Those that a text names, oldest first. Numbers stand everywhere. */
export function typedTextsIn(run: PlanRun, about: string): TypedText[] {
  const { tokenValues, looks } = run;
  return deedsIn(run)
    .map(({ written, looks: seen }) => ({
      text: resolveTokens(written.trim(), tokenValues),
      before: looks.slice(0, Math.max(0, seen - 1)),
    }))
    .filter(({ text }) => /\p{L}/u.test(text) && holds(about, text));
}

const holds = (text: string, part: string): boolean =>
  ` ${wordsOnly(text)} `.includes(` ${wordsOnly(part)} `);

const TOKENS = ['{{unique}}', '{{timestamp}}', '{{unique-email}}'];

/** What no other run types is this one's, wherever it stands. */
export const isTypedByAll = ({ tokenValues }: PlanRun, { text }: TypedText): boolean =>
  !TOKENS.some(token => text.includes(resolveTokens(token, tokenValues)));

/** Where an app says that it has such an entry already, it is wrong. */
export function newTextsIn(run: PlanRun): string[] {
  const typed = deedsIn(run).map(({ written }) => resolveTokens(written, run.tokenValues));
  const values = TOKENS.map(token => resolveTokens(token, run.tokenValues));
  return values.filter(value => typed.some(text => text.includes(value)));
}

const FIELDS = new Set(['textbox', 'searchbox', 'combobox']);

/** Whether no page shows that the app has taken it. */
export const isInFieldAlone = ({ looks }: StepFacts, { text }: TypedText): boolean =>
  looks.some(isReadable) &&
  !looks.some(({ outline }) => {
    const others = readOutline(outline).filter(({ role, value }) => !FIELDS.has(role) || !holds(value, text));
    return pinPresentInPage(others.map(node => node.text).join('\n'), text);
  });
