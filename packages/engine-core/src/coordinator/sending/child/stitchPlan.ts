// An agent had to stop, and another one went on with its work: what remains of both is one plan.
import type { PlanStep } from '@zorvanta/shared-types';
import type { ChildState } from '../../../contracts/coordinator.ts';
import type { DraftTestCase, ExplorerResult } from '../../../contracts/explorer.ts';

/** With all that was said in between behind its task. */
export const hasGoneOnFrom = ({ label, intent }: ChildState, earlier: ChildState): boolean =>
  label === earlier.label && intent?.taskText.startsWith(`${earlier.intent?.taskText}\n\n`) === true;

/** The later agent's result, whose plan and deeds begin where the first agent began. */
export function withEarlierSteps(earlier: ExplorerResult | undefined, last: ExplorerResult): ExplorerResult {
  const { deeds = [], moves = [] } = last;
  const join = (before: readonly string[] = [], own: readonly string[]) => [...new Set([...before, ...own])];
  const later = earlier?.deeds
    ? {
        ...last,
        deeds: join(earlier.deeds, deeds),
        moves: join(earlier.moves, moves),
        own: { deeds, moves },
      }
    : last;
  const [draft, next] = [earlier?.draftTestCase, later.draftTestCase];
  // The agent was asked for the whole plan. What leads to the beginning shows that it wrote it.
  if (!draft?.steps.length || next?.steps[0]?.type === 'setup') return later;
  const awaitsMail = earlier?.userPause?.kind === 'email_wait' || earlier?.isMailDue;
  const steps = awaitsMail ? draft.steps.filter(({ text }) => !isPlannedVerification(text)) : draft.steps;
  const reported = next?.steps ?? [];
  const isVerified = awaitsMail && reported.length === 0 && later.status === 'completed';
  const added = isVerified ? VERIFICATION : withoutRetold(steps, reported);
  const isMailDue =
    awaitsMail && later.status !== 'completed' && !added.some(({ text }) => isPlannedVerification(text));
  const draftTestCase: DraftTestCase = {
    ...draft,
    title: draft.title || next?.title,
    steps: [...steps, ...added],
  };
  return { ...later, draftTestCase, ...(isMailDue && { isMailDue }) };
}

/** Without what was done before it took over. */
export function withOwnDeeds(child: ChildState): ChildState {
  const { result } = child;
  return result?.own ? { ...child, result: { ...result, ...result.own } } : child;
}

/** The agent may begin with what it was told was done. Later on the same step has to be done once more. */
function withoutRetold(done: readonly PlanStep[], next: readonly PlanStep[]): PlanStep[] {
  const known = done.map(stepKey);
  const keys = next.map(stepKey);
  const retold = known.includes(keys[0]!) ? keys.indexOf(known.at(-1)!) + 1 : 0;
  return next.filter((_, index) => index >= retold || !known.includes(keys[index]!));
}

const VERIFICATION: PlanStep[] = [
  {
    type: 'action',
    text: 'Complete email verification using the code or link from the confirmation email in the testing inbox.',
  },
  { type: 'verify', text: 'The page confirms the email address was verified (success message shown).' },
];

/** Equal for steps that differ in case and marks only. */
const stepKey = ({ text }: PlanStep): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}{}@]+/gu, ' ')
    .trim() || text;

// ---- Steps that the first agent had only planned

/** Words that follow each other within one sentence, each at most so many characters behind the one before it. */
const inSentence = (first: string, ...others: [distance: number, word: string][]): RegExp =>
  new RegExp(
    `\\b(?:${first})\\b${others.map(([distance, word]) => `[^.]{0,${distance}}\\b(?:${word})\\b`).join('')}`,
    'i',
  );

const [OPEN, ENTER] = ['open|click|follow|visit', 'enter|type|input|paste|submit'];
const [LINK, CODE] = ['link|url', 'code|otp|pin'];
const CONFIRMATION = 'verification|confirmation|confirm';
const PLANNED_VERIFICATION = [
  inSentence(OPEN, [80, CONFIRMATION], [40, LINK]),
  inSentence(OPEN, [40, LINK], [60, CONFIRMATION]),
  inSentence(ENTER, [60, 'verification|confirmation|otp|one[- ]?time'], [30, CODE]),
  inSentence(ENTER, [30, CODE], [60, CONFIRMATION]),
];

const isPlannedVerification = (text: string): boolean =>
  PLANNED_VERIFICATION.some(pattern => pattern.test(text));
