/*
 * Hands `testHostileTexts` a table of functions that read free wording, each under its own name.
 * Every entry takes one text and puts it where such wording goes, with fixed values for the other
 * arguments.
 */
import { isLoginClassArea, isNothingBut, isSignupClassArea } from '../accounts/signupArea.ts';
import { dedupeReportedIssues } from '../issues/sameIssues.ts';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { areaNamesMatch, hasAnyTokenMatch } from './project/areaNames.ts';
import { stableIssueIdFromText, toStableSurfaceId } from './project/stableIds.ts';
import { reportedIssue } from './sending/child/child.fixture.ts';

testHostileTexts({
  areaNamesMatch: text => areaNamesMatch(text, `${text}b`),
  hasAnyTokenMatch: text => hasAnyTokenMatch(text, ['Checkout', 'Login page']),
  dedupeReportedIssues: text => {
    // The three descriptions share the whole text and differ in their last letter: "x" gives "xb",
    // "xc" and "xd".
    const issues = ['b', 'c', 'd'].map(end => reportedIssue(end, { description: `${text}${end}` }));
    return dedupeReportedIssues(issues);
  },
  stableIssueIdFromText: text => stableIssueIdFromText('x', text),
  toStableSurfaceId,
  isSignupClassArea: text => isSignupClassArea({ area: text, focus: text }),
  isLoginClassArea: text => isLoginClassArea({ area: text }),
  isNothingBut: text => isNothingBut('login', `login ${text}`),
});
