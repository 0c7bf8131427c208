// Passes that the run's own pages do not bear out. The agent hears of all doubts at once and may look again. If it insists,
// facts rule, values go to a judge who can tell notations apart, and words only object.
import { askToLookAgain } from '../askToLook.ts';
import type { Stage } from '../report.ts';
import { factAgainst } from './facts.ts';
import { doubtsIn } from './findDoubts.ts';
import { ownChangeBefore } from './ownChanges.ts';
import { valueInDoubt } from './values.ts';
import { wordsAgainst } from './words.ts';

export const askToMend: Stage = async report => {
  const doubts = await doubtsIn(
    report,
    (...grade) =>
      ownChangeBefore(...grade) ?? factAgainst(...grade) ?? wordsAgainst(...grade) ?? valueInDoubt(...grade),
  );
  return doubts.length > 0 && report.maySendBack('value_not_on_page')
    ? askToLookAgain('value_not_on_page', doubts)
    : undefined;
};
