// What an action did to the page, in words.
import type { PageChange } from '../../contracts/browserService.ts';

const MOST_TOLD = 6;
const LONGEST_TOLD = 100;

/** The first of them. Whoever reads no word of the others takes it that nothing else has changed. */
export function firstChanges(changes: readonly PageChange[], most: number): PageChange[] {
  const listed = changes.filter(({ what }) => what !== 'more');
  const missing = Math.max(0, listed.length - most) + countUnlisted(changes);
  const more = { what: 'more', role: 'page', name: '', after: `${missing}` } as const;
  return [...listed.slice(0, most), ...(missing > 0 ? [more] : [])];
}

export const countUnlisted = (changes: readonly PageChange[]): number =>
  changes.reduce((sum, { what, after }) => (what === 'more' ? sum + Number(after) : sum), 0);

export function describeChanges(changes: readonly PageChange[]): string {
  const told = [...new Set(changes.map(describeChange))];
  const more = told.length > MOST_TOLD ? [`${told.length - MOST_TOLD} more changes`] : [];
  return [...told.slice(0, MOST_TOLD), ...more].join('; ');
}

function describeChange({ what, role, name, before = '', after = '' }: PageChange): string {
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
      return `the browser went to ${name}`;
    case 'dialog':
      return `the browser showed a dialog (${role}) with the text ${thing}`;
    case 'download':
      return `the file ${thing} was downloaded`;
    case 'more':
      return `${after} more changes`;
  }
}
