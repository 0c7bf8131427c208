// Texts that a check wants to be gone, as in: "Milk" is no longer shown.
import { citationSubstantiates } from '../../reading/citations.ts';
import { PASSING_MESSAGE_ROLE, readOutline } from '../../reading/outline.ts';
import { unifyQuotes, wordsOnly } from '../../reading/words.ts';

/** Only where nothing limits the place: what has left the cart may stand among the latest products. */
const GONE =
  /"([^"]{2,80})"((?: \p{L}+){0,2}?) (?:(?:is|are) (?:no longer|not|never) (?:shown|visible|displayed|present|there|on the (?:page|screen))|(?:do|does) not appear|disappears?|(?:is|are|has|have) gone)(?: any ?more)?\.?$/iu;
const ROLE = /^(?:button|link|dialog|heading|checkbox|tab|row|option|textbox)$/;

export interface WantedGone {
  text: string;
  /** Only elements of this role are meant. */
  role?: string;
}

export function wantedGone(check: string): WantedGone | undefined {
  const [, text, kind = ''] = GONE.exec(unifyQuotes(check).trim()) ?? [];
  return text ? { text, role: kind.split(' ').find(word => ROLE.test(word)) } : undefined;
}

/** An element of its own, whatever its figures. A notice, a search box or a heading may name what has gone. */
export const isLeftOn = (outline: string, { text, role: wanted }: WantedGone): boolean =>
  readOutline(outline).some(
    ({ role, name, value }) =>
      !NAMES_ONLY.test(role) &&
      (!wanted || role === wanted) &&
      [name, value].some(shown => lettersOf(shown) === lettersOf(text) && isNamedBy(shown, text)),
  );
const NAMES_ONLY = new RegExp(
  `^(?:${PASSING_MESSAGE_ROLE}|textbox|searchbox|combobox|spinbutton|status|alert|log)$`,
);

const lettersOf = (text: string): string => wordsOnly(text.replace(/\d+/g, ' '));
const isNamedBy = (shown: string, text: string): boolean => citationSubstantiates(shown, text);

/** Anywhere, whatever else the place says. */
export const isNamedOn = (outline: string, text: string): boolean =>
  readOutline(outline).some(node => citationSubstantiates(node.text, text));
