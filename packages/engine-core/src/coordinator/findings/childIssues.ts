// Defects and doubts that a child's result shows although the child filed no issue about them.
import type { IssueRecord } from '@zorvanta/shared-types';
import type { FindingsIssue } from '../../contracts/checkpoints.ts';
import { type ExplorerResult, MEANT, type VerificationConflict } from '../../contracts/explorer.ts';
import { stripWaitToolCoaching } from '../../errors/waitToolCoaching.ts';
import { issueCombinedText } from '../../issues/sameIssues.ts';
import { inSentences, withoutNumbers } from '../../reading/words.ts';
import { areaNamesMatch, wordsOfName } from '../project/areaNames.ts';
import { stableIssueIdFromText } from '../project/stableIds.ts';
import { decisiveChildren, type EndedChild } from '../sending/child/testedAreas.ts';

/** Those that the child's own issues do not mention. */
export const brokenControls = (
  taskTitle: string,
  {
    issues,
    observedControlMalfunctions = [],
  }: Pick<ExplorerResult, 'issues' | 'observedControlMalfunctions'>,
): (Pick<FindingsIssue, 'title' | 'severity' | 'description'> & { control: string })[] => {
  const filed = issues.map(issue => wordsOfName(issueCombinedText(issue)).join(' '));
  return observedControlMalfunctions
    .filter(({ control }) => !filed.some(text => mentionsControl(text, control)))
    .map(({ control, expectedOutcome, observedOutcome, attempts }) => ({
      title: `"${control}" does not work as it should (${taskTitle})`,
      severity: 'high',
      control,
      description: [
        `Control: ${control}`,
        `Expected: ${expectedOutcome}`,
        `Observed: ${observedOutcome}`,
        ...(attempts ? [`Attempts: ${attempts}`] : []),
      ].join('\n'),
    }));
};

const ROLES = new Set(
  'button link field icon menu control input tab checkbox dropdown knopf schaltfläche feld bouton lien champ botón enlace campo кнопка ссылка поле ボタン リンク 按钮 链接'.split(
    ' ',
  ),
);

/** "Pay button" is also the button "Pay". One word alone may mean something else: "Cart" is a button and a page. */
function mentionsControl(text: string, control: string): boolean {
  const words = wordsOfName(control);
  const name = words.filter(word => !ROLES.has(word));
  const names =
    name.length > 1
      ? [name.join(' ')]
      : [...ROLES].flatMap(role => [`${name.join('')} ${role}`, `${role} ${name.join('')}`]);
  return name.length > 0 && names.some(each => ` ${text} `.includes(` ${each} `));
}

/** What has to be used to see the defect: the last control that its agent had used there and tells of, if any. */
export const controlBehind = ({
  title,
  description,
  reproSteps,
  evidence,
}: IssueRecord): string | undefined =>
  evidence?.used?.findLast(name => areaNamesMatch(name, [title, description, ...reproSteps].join(' ')));

/** Who did it may have called the control by a word more, and the sum on its button may be another one by now. */
export function hasUsed(deeds: readonly string[], control: string): boolean {
  const words = wordsOfName(withoutNumbers(control));
  const name = words.filter(word => !ROLES.has(word));
  // What its agent only meant is no use: "Close the hint beside Pay" pays nothing.
  const certain = deeds.flatMap(deed => deed.split(MEANT, 1));
  const told = certain.map(deed => wordsOfName(withoutNumbers(deed)));
  return told.some(deed => (name.length > 0 ? name : words).every(word => deed.includes(word)));
}

const areaOf = ({ label, id }: Pick<EndedChild, 'id' | 'label'>): string =>
  label.trim() || id || 'Requested area';

/** Children that were stopped because they went in circles, and so left their area open without saying so. */
export function loopBlockRiskIssues(children: Iterable<EndedChild>): FindingsIssue[] {
  const ended = decisiveChildren(children);
  const blocked = ended.filter(({ result }) => result?.status === 'blocked' && result.blockKind === 'loop');
  const isAll = blocked.length === ended.length;
  return blocked
    .filter(({ result }) => result!.issues.length === 0)
    .map(child => {
      const area = areaOf(child);
      const summary =
        child.result!.summary.trim() || 'The agent got stuck before it could test this to its end.';
      return {
        id: `loopdetector_${child.id || area.toLowerCase().replace(/\s+/g, '_')}`,
        title: `${area} was not tested to its end`,
        severity: isAll ? 'high' : 'medium',
        description: inSentences(['The agent went in circles, and was stopped', summary]),
        repro_steps: [summary],
        hasScreenshot: false,
        source: 'LoopDetector',
        risk_path: isAll ? 'all_children_blocked' : 'partial_child_blocked',
      };
    });
}

export const verificationConflictIssues = (children: Iterable<EndedChild>): FindingsIssue[] =>
  [...children].flatMap(child => {
    const conflict = child.result?.verificationConflict;
    return conflict ? [buildVerificationConflictIssue(areaOf(child), child.id, conflict)] : [];
  });

/** The child called its work done although a check speaks against it. */
function buildVerificationConflictIssue(
  areaName: string,
  childId: string,
  { check, error, source }: VerificationConflict,
): FindingsIssue {
  const area = areaName.trim() || 'Requested area';
  const fact = stripWaitToolCoaching(error);
  if (source === 'completion_ungrounded') {
    return {
      // What became of an earlier agent's doubt says nothing about this one's.
      id: stableIssueIdFromText('completion_ungrounded', `${childId} ${area} ${check}`),
      title: `Nobody has seen what was reported of ${area}`,
      severity: 'high',
      description: inSentences([`The agent called its work done, but no page has shown ${check}`, fact]),
      repro_steps: [`Look for ${check} in the app`],
      hasScreenshot: false,
      source: 'CompletionEvidenceFloor',
      risk_path: 'completion_ungrounded',
    };
  }
  return {
    id: `verification_unsatisfied_${childId || area.toLowerCase().replace(/\s+/g, '_')}`,
    title: `A check of ${area} failed, and nobody has cleared that up`,
    severity: 'high',
    description: inSentences([
      `The check "${check}" did not pass, and the agent called its work done all the same`,
      fact,
    ]),
    repro_steps: [`Check by hand: ${check}`],
    hasScreenshot: false,
    source: 'VerificationGate',
    risk_path: 'verification_unsatisfied',
  };
}
