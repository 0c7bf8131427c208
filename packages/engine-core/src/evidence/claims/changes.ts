// What an action did to the page, in words.
import type { PageChange } from '../../contracts/browserService.ts';

const LONGEST_TOLD = 100;

/**
 * One shared object, because firstOf finds an earlier marker by identity. A copy would stay in the
 * list and be told twice.
 */
const MORE: PageChange = { what: 'more', role: 'page', name: '' };

/**
 * Cutting three changes to two gives three entries, the two and MORE. Cutting that result to two
 * again leaves it the same.
 */
export const firstChanges = (changes: readonly PageChange[], most: number): PageChange[] =>
  firstOf(changes, most, MORE);

/**
 * Repeats go before the count, so "a", "a", "b" with room for two needs no marker.
 */
export const firstInWords = (told: readonly string[], most: number): string[] =>
  firstOf([...new Set(told)], most, describeChange(MORE));

/** Whoever reads no word of the others takes it that nothing else has changed. */
const firstOf = <Change>(all: readonly Change[], most: number, more: Change): Change[] =>
  all.length > most ? [...all.slice(0, most).filter(each => each !== more), more] : [...all];

export function describeChange({ what, role, name, before = '', after = '' }: PageChange): string {
  // A missing before or after is told as "", so a filled empty field went from "" to its value.
  const [thing, old, now] = [name, before, after].map(text => `"${text.slice(0, LONGEST_TOLD)}"`);
  const kind = ['text', 'generic', 'paragraph'].includes(role) ? '' : `${role} `;
  switch (what) {
    case 'came':
      return `${kind}${thing} appeared`;
    case 'gone':
      return `${kind}${thing} disappeared`;
    case 'text':
      return `${old} became ${now}`;
    case 'value':
      return `the field ${thing} went from ${old} to ${now}`;
    case 'state':
      return `${kind}${thing} is now ${after}`;
    case 'order':
      return `the order is now ${thing}`;
    case 'address':
      // Unlike the quoted texts, the address is told whole, however long.
      return `the browser went to ${name}`;
    case 'dialog':
      return `the browser showed a dialog (${role}) with the text ${thing}`;
    case 'download':
      return `the file ${thing} was downloaded`;
    case 'more':
      return 'more changes, not listed';
  }
}
