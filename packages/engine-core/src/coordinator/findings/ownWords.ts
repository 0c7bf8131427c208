// What agents tell in words alone: a fault that nobody filed, or that nobody has tested what the user asked for. Neither
// may end under "no blockers found".
import {
  type IssueRecord,
  LAYOUT_SIZES,
  type LayoutPreset,
  type SessionConfig,
} from '@zorvanta/shared-types';
import type { FindingsIssue, FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { readReports, type ToldFault, type ToldInWords } from '../../evidence/claims/faultsInWords.ts';
import { asCalledRight } from '../../issues/oneDefect.ts';
import { inSentences } from '../../reading/words.ts';
import { buildAttachmentParts } from '../../runtime/attachments.ts';
import { isTextPart } from '../../trace/parts.ts';
import { verdictOf } from '../chat/runsInWords.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';
import { isNoGap } from '../scoping/leftOut.ts';
import { hasTested, recordedDeeds } from '../sending/child/testedAreas.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { whyNotTested } from './notTested.ts';
import { type EarlierTest, messagesOfWork, runsToldBefore } from './sameWork.ts';

type Fault = Pick<ToldFault, 'says' | 'severity'> & { child: ChildState };

export interface OwnWords extends Pick<ToldInWords, 'missing'> {
  /** Faults that its agent has not filed, and the issue of an earlier one that is about the same. */
  faults: (Fault & { known?: FindingsIssue })[];
  /** Told as well, and the user has dismissed it. */
  dismissed: (Fault & { issue: IssueRecord })[];
  /** The model gave no answer, so nobody knows. */
  isUnread?: true;
}

interface Work {
  /** Absent where nobody wants to know whether all of it was tested. */
  request?: string;
  children: readonly ChildState[];
  notTested: FindingsVerdict['not_tested'];
  /** By earlier agents, and somebody may have tested it since, under another name. */
  leftOver: FindingsVerdict['not_tested'];
  issues: readonly FindingsIssue[];
  /** By agents of earlier turns. */
  before: readonly EarlierTest[];
  /** Issues that the user has dismissed. */
  calledRight: readonly IssueRecord[];
  /** Of the chat. */
  config: SessionConfig;
}

export async function readOwnWords(
  runtime: LeadAgent,
  { request, children, notTested, leftOver, issues, before, calledRight, config }: Work,
): Promise<OwnWords> {
  const speakers = children.filter(({ run, result }) => run || isInOwnWords(result));
  const areasLeft = leftOver.map(({ area }) => area);
  const unread = { faults: [], dismissed: [], missing: areasLeft };
  if (speakers.length === 0) return unread;
  // Also beside filed issues: the user may dismiss them all.
  const isClear = speakers.every(({ run, result }) => run || result?.isSummaryClear);
  const left = notTested.filter(({ reason }) => !isNoGap(reason));
  const gaps = left.map(({ area, reason }) => `Not tested: ${area}. ${reason}`);
  const earlier = before.map(test => describeEarlier(test, runtime.turn, config));
  const tell = (child: ChildState) => reportOf(child, whenTested(runtime.turn, child.startTime));
  const reports = speakers.map(tell);
  // Or "run my plans" would be called untested from the next card on.
  const runsBefore = runsToldBefore(runtime.turn).filter(hasTested);
  // A later agent may have come by such a page, and met what had stopped the first one there.
  const undone = leftOver.map(
    ({ area, reason }) => `Before these reports: ${area} was not tested. ${reason}`,
  );
  const others = [...runsBefore.map(tell), ...earlier.map(({ report }) => report), ...gaps, ...undone];
  const work = [
    ...[...speakers.filter(hasTested), ...runsBefore].map(child => ({
      by:
        child.label +
        (child.run ? '' : sizeOf(config, child.intent?.area.layout)) +
        whenTested(runtime.turn, child.startTime),
      deeds: recordedDeeds(child),
    })),
    ...earlier,
  ];
  // An agent that was stopped has no report, but whoever meets a defect has tested what it is about.
  const reported = new Set(speakers.flatMap(({ result }) => result?.issues.map(({ id }) => id) ?? []));
  const met = issues.filter(
    ({ id, source, carriedForward }) => !source && !carriedForward && !reported.has(id),
  );
  const found = {
    by: 'Another agent',
    deeds: met.map(({ title }) => `tested and found: ${title}`),
  };
  try {
    const told = await readReports(
      {
        issues: [...issues, ...calledRight.map(asCalledRight)],
        ...{ reports, others, leftOver: areasLeft, isClear, request },
        notes: [...runtime.turn.notes, ...remarksIn(runtime.turn)],
        // Where nobody has tested anything the card says so by itself.
        ...(work.length > 0 && {
          work: met.length > 0 ? [...work, found] : work,
          files: await readFiles(runtime),
        }),
      },
      {
        model: runtime.model,
        maxRetries: 1,
        abortSignal: runtime.turn.signal,
        meter: runtime.sessionAuxMeter(),
      },
    );
    if (told) {
      const dismissed = new Map<IssueRecord, Fault>();
      const faults = told.faults.flatMap(({ says, severity, report, issues: about }) => {
        const fault = { says: says.replace(NAME_OF_LIST, ''), severity, child: speakers[report]! };
        for (const issue of about.flatMap(place => calledRight[place - issues.length] ?? []))
          dismissed.set(issue, fault);
        const earlier = about.flatMap(place => issues[place] ?? []).filter(isOfBefore);
        return about.length > 0 ? earlier.map(known => ({ ...fault, known })) : fault;
      });
      return { ...told, faults, dismissed: [...dismissed].map(([issue, fault]) => ({ ...fault, issue })) };
    }
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', "The agents' own words were not read", details);
  }
  return { ...unread, isUnread: true };
}

/** "We test the payment ourselves" asks for nothing, and so is no part of the request. */
const remarksIn = (turn: CoordinatorTurn): string[] =>
  messagesOfWork(turn).flatMap(({ role, text, timestamp }) =>
    role === 'user' && text && !turn.asked.some(({ at }) => at === timestamp) ? text : [],
  );

const isOfBefore = ({ carriedForward, since }: FindingsIssue): boolean =>
  carriedForward === true || since !== undefined;

/** What the user has added since may want the same otherwise. It stands last, as long lines are cut. */
function whenTested({ asked }: CoordinatorTurn, time: number): string {
  const added = asked.filter(({ at }) => at > time).map(({ text }) => text);
  return added.length > 0 ? `, before the user added "${added.join('" and "')}"` : '';
}

function describeEarlier({ area, shownAt }: EarlierTest, turn: CoordinatorTurn, config: SessionConfig) {
  const { name, layout, coverage_tested = [], deeds = coverage_tested } = area;
  const by = name + sizeOf(config, layout) + whenTested(turn, shownAt);
  return { by, deeds, report: `${by}. Tested: ${coverage_tested.join('; ') || 'see its deeds'}.` };
}

/** "Test the cases in the attached list" asks for all of them. Files of other tasks say nothing of this one. */
async function readFiles(runtime: LeadAgent): Promise<string[]> {
  const { chat, turn } = runtime;
  const wishes = turn.messages.filter(({ timestamp }) => turn.asked.some(({ at }) => at === timestamp));
  const attached = [...wishes.flatMap(({ attachments = [] }) => attachments), ...turn.attachments];
  const ids = new Set(attached.map(({ id }) => id));
  const files = [...chat.attachments, ...chat.earlierAttachments].filter(({ id }) => ids.has(id));
  const parts = await buildAttachmentParts(runtime, files);
  return parts.filter(isTextPart).map(({ text }) => withoutTypedSecrets(runtime, text));
}

/** Whoever wants a phone's view tested, or Safari, gets no proof from another one. */
function sizeOf(
  { platform, screenWidth, screenHeight }: SessionConfig,
  layout: LayoutPreset | undefined,
): string {
  const { width, height } = layout ? LAYOUT_SIZES[layout] : { width: screenWidth, height: screenHeight };
  return platform === 'mobile' ? '' : `, at ${width}x${height} in Chromium`;
}

/** Of an agent that broke off, the runtime speaks. */
const isInOwnWords = (result: ChildState['result']): boolean =>
  result?.status === 'completed' || result?.status === 'blocked';

/** As `reportOf` puts them before its lists. */
const NAME_OF_LIST = /^(?:Tested|Left out): /;

function reportOf(child: ChildState, when: string): string {
  const { label, run, result } = child;
  if (run)
    return `${label}${when}: ran a saved plan, with the verdict "${verdictOf(run)}". ${run.summary ?? ''}`;
  const { coverage = [], summary, own } = result!;
  const parts = {
    Tested: coverage.flatMap(({ area, tested }) => tested.map(each => `${area}: ${each}`)),
    'Left out': coverage.flatMap(({ notTested = [] }) => notTested),
  };
  const lists = Object.entries(parts).map(
    ([name, items]) => items.length > 0 && `${name}: ${items.join('; ')}`,
  );
  // It may call tested what it never came to.
  const isUndone = !hasTested(child) && `This agent has not done its work: ${whyNotTested(child)}`;
  // It says "an order can be placed", and the one before it had only asked for a card.
  const isIdle = own && !own.deeds?.length && !own.moves?.length && DONE_BEFORE;
  return inSentences([`${label}${when}`, isUndone, isIdle, summary, ...lists]);
}

const DONE_BEFORE = 'All of its deeds were done before the user had answered a question about them';
