// An account may have several passwords. One may be right at another address alone, or the app has lost the one that was set
// last: only people know. Who signs in on the way to something else has got there all the same.
import { credentialNameKey, referencedNameKeysLongestFirst } from '@zorvanta/shared-types';
import { computeLoginBlockEnd, hasPostLoginAction } from '../../accounts/authRecipe.ts';
import { isFurtherPassword, otherPasswordsOf } from '../../accounts/projectCredentials.ts';
import type { PlanRun } from '../planRun.ts';
import { signInOf } from '../steps/signInCapture.ts';
import type { Stage } from './report.ts';
import { runStatusOf } from './rulings.ts';

export const tellRefusedPassword: Stage = report => {
  const { run } = report;
  const { plan, accounts } = run;
  const { steps, account: taken, refused = '' } = signInOf(run);
  const signIn = computeLoginBlockEnd(steps);
  if (signIn === undefined || !otherPasswordsOf(taken, accounts).includes(refused)) return;
  const isTested = plan.authMode === 'under_test' || !hasPostLoginAction(plan.steps, signIn);
  if (!isTested || isMeant(run, taken, refused) || runStatusOf(report) === 'failed') return;
  const because = `The app has refused the password "${refused}" and taken "${taken}", another one of that account. If "${taken}" is the right one here, name it in the plan.`;
  report.rule(signIn + 1, { by: 'tellRefusedPassword', atMost: 'warning', because, headline: because });
};

/** A plan that names no password means the account's own one. */
function isMeant({ plan, accounts }: PlanRun, taken: string, refused: string): boolean {
  const named = referencedNameKeysLongestFirst(JSON.stringify(plan.steps), [taken, refused]);
  const isOwn = accounts.some(account => account.name === taken && !isFurtherPassword(account));
  return named.has(credentialNameKey(taken)) || (named.size === 0 && isOwn);
}
