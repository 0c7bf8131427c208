/*
 * Feeds `testHostileTexts` the text functions that intent and results rely on, one entry for each.
 * An entry turns a single text into a full call, either bare or behind a fixed beginning such as
 * "login".
 */
import { isLoginClassArea, isNothingBut, isSignupClassArea } from '../../accounts/signupArea.ts';
import { testHostileTexts } from '../../reading/hostileText.fixture.ts';
import { areaNamesMatch, hasAnyTokenMatch } from '../results/areaNames.ts';
import { reportedIssue } from '../results/child.fixture.ts';
import { dedupeReportedIssues } from '../results/issues.ts';
import { stableIssueIdFromText, toStableSurfaceId } from '../results/stableIds.ts';
import { repairIntentProducerControls } from './intentRepair.ts';

testHostileTexts({
  areaNamesMatch: text => areaNamesMatch(text, `${text}b`),
  hasAnyTokenMatch: text => hasAnyTokenMatch(text, ['Checkout', 'Login page']),
  dedupeReportedIssues: text => {
    // Three issues whose descriptions are alike up to the final letter, so that they get compared
    // over the full length of the text.
    const issues = ['b', 'c', 'd'].map(end => reportedIssue(end, { description: `${text}${end}` }));
    return dedupeReportedIssues(issues);
  },
  stableIssueIdFromText: text => stableIssueIdFromText('x', text),
  toStableSurfaceId,
  // The controls are empty, which leaves the task's wording as the sole input.
  repairIntentProducerControls: text => repairIntentProducerControls({}, { taskText: `log in ${text}` }),
  isSignupClassArea: text => isSignupClassArea({ area: text, focus: text }),
  isLoginClassArea: text => isLoginClassArea({ area: text }),
  isNothingBut: text => isNothingBut('login', `login ${text}`),
});
