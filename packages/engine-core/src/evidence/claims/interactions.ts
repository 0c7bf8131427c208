// What the agent did with the app itself, and by which names.
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { LOST_MEANWHILE } from '../../errors/lostPage.ts';
import { wordsOnly } from '../../reading/words.ts';

/** They read what no outline shows. */
export const READERS = actionsOf('ask', 'script');
const OF_BROWSER = actionsOf('navigate', 'tab', 'resize');

/** What the agent did with the app itself, and not just with the browser. */
export const interactionsIn = (actions: readonly EvidenceAction[]): EvidenceAction[] =>
  actions.filter(
    ({ changes, error, toolName }) =>
      changes && (!error || error === LOST_MEANWHILE) && !OF_BROWSER.has(toolName),
  );

export const namesOf = ({ label = '', clickTarget }: EvidenceAction): string[] =>
  [label, clickTarget?.accessibleName ?? '', clickTarget?.text ?? '']
    .map(wordsOnly)
    .filter(name => name.length > 1 || /\p{Lo}/u.test(name));
