// What the project keeps of each turn, for later turns and chats.
import type {
  AreaCoverage,
  ChatSession,
  IssueSeverity,
  JournalEntry,
  JournalFindings,
  JournalStep,
  PlanStep,
} from '@zorvanta/shared-types';
import type { FindingsSuggestion, FindingsVerdict } from '../../contracts/checkpoints.ts';
import { messageOf } from '../../errors/errorText.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { deriveSmartActions } from './smartActions.ts';

/**
 * Each of these limits cuts only after blank texts are gone, so blanks use up no place. What comes
 * first stays.
 */
const MAX_SCENARIOS = 20;
const MAX_JOURNAL_STEPS = 40;
const MAX_STEP_CRITERIA = 10;
const MAX_PROPOSALS = 3;

/** When work on a task begins: another chat may go on with what breaks off. Never fails. */
export async function noteTask(runtime: LeadAgent, session: ChatSession): Promise<void> {
  if (!isTask(runtime.turn)) return;
  try {
    // This entry has the same `id` as the one written at the end of the turn, since both take
    // `journalId`. The description is made inside the `try`, so that an error in it is logged too.
    await runtime.baseDeps.journalRepo?.append(session.projectId, describeTurn(runtime, session));
  } catch (error) {
    runtime.log('error', 'QAModel', 'Task was not noted', { error: messageOf(error) });
  }
}

/** Nobody means "save that plan" by "what we did yesterday", nor a question. */
function isTask({ lane, asked, asksForRuns, retested }: CoordinatorTurn): boolean {
  // A request for runs counts as a task even if the last message concerns records. Without any
  // message the comparison with `true` lets the turn count as well.
  const isWork = lane === 'coordinator' || lane === 'explorer_direct';
  return isWork && !retested && (asksForRuns || asked.at(-1)?.concernsRecords !== true);
}

/** Once at the end of a turn. Never fails: the user has long been answered. */
export async function writeJournalEntry(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { journalRepo } = runtime.baseDeps;
  // Checked before the smart actions are derived, so that no work goes into an entry that has
  // nowhere to go.
  if (!session.projectId || !journalRepo) return;
  const { lane } = runtime.turn;
  const { turnIndex } = runtime.chat;
  try {
    const entry = describeTurn(runtime, session);
    // Works on the entry from which typed secrets are already removed. If this rejected, the
    // append below would be skipped, so a failing model has to end in an empty list here.
    const smartActions = await deriveSmartActions(runtime, entry);
    await journalRepo.append(session.projectId, {
      ...entry,
      ...(smartActions.length > 0 && { smartActions }),
    });
    runtime.log('info', 'QAModel', 'Journal entry written', {
      turnIndex,
      lane,
      areas: entry.coverage.map(({ area }) => area),
      proposals: entry.proposals.length,
      smartActions: smartActions.length,
      appMapDelta: entry.appMapDelta,
    });
  } catch (error) {
    runtime.log('error', 'QAModel', 'Journal write failed', { turnIndex, lane, error: messageOf(error) });
  }
}

function describeTurn(runtime: LeadAgent, { id, projectId }: ChatSession): JournalEntry {
  const { turn, chat } = runtime;
  const { goal, lane, childStates, appMapDelta, proposals, findings } = turn;
  // Children without a result add no coverage. The delta and the proposals are copied, so that the
  // entry does not share those containers with the running turn.
  const entry: JournalEntry = {
    id: turn.journalId,
    projectId,
    sessionId: id,
    turnIndex: chat.turnIndex,
    timestamp: Date.now(),
    goal: goal.trim(),
    lane,
    coverage: [...childStates.values()].flatMap(({ result }) => result?.coverage ?? []),
    entityStatesReached: [],
    skipped: [],
    appMapDelta: { ...appMapDelta },
    proposals: [...proposals],
    ...(findings && findingsHaveSignal(findings) && { findings }),
    isTask: isTask(turn),
  };
  // Comes last, when all fields are filled, because both the smart actions and the repository work
  // from what is returned here. If hunter-22 was typed as the secret "Admin", the goal "Test the
  // cart as hunter-22" becomes "Test the cart as [project credential "Admin"]".
  return mapTexts(entry, text => withoutTypedSecrets(runtime, text));
}

/** A verdict alone tells later readers nothing. */
const findingsHaveSignal = ({
  summary,
  scenarios,
  issues,
  rationale,
  steps = [],
}: JournalFindings): boolean =>
  Boolean(summary || scenarios.length || issues.length || rationale || steps.length);

// ---- The findings of a turn

interface TurnFindings {
  summary?: string;
  verdict?: FindingsVerdict['recommendation'];
  rationale?: string;
  areas?: readonly string[];
  issues?: readonly { title: string; severity?: IssueSeverity }[];
  draftSteps?: readonly (PlanStep & { area?: string })[];
  coverage?: readonly AreaCoverage[];
}

/**
 * The defaults stand in for `undefined` only. In the result `verdict`, `rationale` and `steps` are
 * left out when empty, while `scenarios`, `issues` and `areas` are there even as empty lists.
 */
export function buildJournalFindings({
  summary = '',
  verdict,
  rationale = '',
  areas = [],
  issues = [],
  draftSteps = [],
  coverage = [],
}: TurnFindings): JournalFindings {
  const tested = coverage.flatMap(entry => entry.tested ?? []);
  // Setup steps only prepare a test, so they are no scenarios. They still go into `steps`, as a
  // later run needs them.
  const tried = draftSteps.filter(({ type }) => type !== 'setup').map(({ text }) => text);
  const steps = buildJournalSteps(draftSteps);
  // Tested coverage goes first and so survives the limit: 15 tested and 10 tried texts, all
  // different, give the 15 and the first 5 of the others. An issue with a blank title is dropped,
  // and one without a severity counts as medium.
  return {
    summary: summary.trim(),
    ...(verdict && { verdict: verdict === 'ship_with_known_risks' ? 'conditional_ship' : verdict }),
    ...(rationale.trim() && { rationale: rationale.trim() }),
    scenarios: distinctTexts([...tested, ...tried]).slice(0, MAX_SCENARIOS),
    issues: issues.flatMap(({ title, severity = 'medium' }) =>
      title.trim() ? [{ title: title.trim(), severity }] : [],
    ),
    areas: areas.map(area => area.trim()).filter(Boolean),
    ...(steps.length > 0 && { steps }),
  };
}

/** With all that a later chat needs to run them again. */
const buildJournalSteps = (draftSteps: readonly (PlanStep & { area?: string })[]): JournalStep[] =>
  draftSteps
    .filter(({ text }) => text.trim())
    .slice(0, MAX_JOURNAL_STEPS)
    .map(({ type, text, area, criteria = [] }) => {
      // A check is strict unless it says otherwise. An empty `expectedValue` is kept, since only
      // `undefined` means that none was given, whereas an empty `grounding` or `factKind` is
      // dropped.
      const checks = criteria
        .filter(({ check }) => check.trim())
        .slice(0, MAX_STEP_CRITERIA)
        .map(({ check, strict = true, expectedValue, grounding, factKind }) => ({
          check: check.trim(),
          strict,
          ...(expectedValue !== undefined && { expectedValue }),
          ...(grounding && { grounding }),
          ...(factKind && { factKind }),
        }));
      // If all checks of a step were blank, the step itself stays, without `criteria`.
      return {
        type,
        text: text.trim(),
        ...(area?.trim() && { area: area.trim() }),
        ...(checks.length > 0 && { criteria: checks }),
      };
    });

/** What agents could test next. Questions to the user are none. */
export const extractTestProposals = (suggestions: readonly FindingsSuggestion[] = []): string[] =>
  distinctTexts(suggestions.filter(({ type }) => type !== 'ask').map(({ text }) => text)).slice(
    0,
    MAX_PROPOSALS,
  );

/**
 * Trims before comparing and keeps the first of equals in its place. Case matters: " Cart",
 * "Cart", "" and "cart" give "Cart" and "cart".
 */
const distinctTexts = (texts: readonly string[]): string[] => [
  ...new Set(texts.map(text => text.trim()).filter(Boolean)),
];
