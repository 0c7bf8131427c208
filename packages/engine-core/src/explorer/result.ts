// What an Explorer hands back, whoever or whatever ended its turn.
import type { RevealedFact, TraceEntry } from '@zorvanta/shared-types';
import { type ExplorerResult, LOOKED_AT, SIGNED_IN, VIEWED_AT } from '../contracts/explorer.ts';
import type { RunLoopResult, ToolCall } from '../contracts/loop.ts';
import { accountAfter } from '../issues/seenAs.ts';
import { textArgument } from '../runtime/toolAnswer.ts';
import { extractVisitedUrlsFromTrace, normalizeObservedUrl } from '../scope/scopeGrounding.ts';
import { isMobileAction } from '../tools/mobileTools.ts';
import { isFunctionCallPart, isTextPart } from '../trace/parts.ts';
import { buildInterruptedDiscoveryAreas } from './discoveredAreas.ts';
import { buildInterruptedDraftTestCase } from './interruptedDraft.ts';
import { extractLoggedObservations } from './observationCoverage.ts';
import type { Explorer } from './types.ts';

/** The first of them may be all that was done for a part of the request. */
const MOST_DEEDS = 200;

/** The turn's outcome with everything that the runtime knows besides. Never throws. */
export function getResult(runtime: Explorer): ExplorerResult {
  // Starts from the stored outcome, or builds one if the turn has none, and then adds what the
  // runtime gathered on its own. The additions are spread after the result and so win over fields
  // of the same name.
  const { turn } = runtime;
  const result = turn.lastResult ?? resultWithoutOutcome(runtime);
  const revealedFacts = mergeFacts(result.revealedFacts ?? [], runtime.turnFacts.getRuntimeRevealedFacts());
  // `??` keeps a list that the result brought along, even an empty one. Only an absent list is
  // built from the trace.
  const visitedUrls = result.visitedUrls ?? listVisitedUrls(runtime);
  const hasLoadedFirst = turn.startPage?.isLoaded;
  // The look is put last because the cut keeps the end of the list: with 200 deeds and one look,
  // the oldest deed goes and the look stays.
  const looks = turn.isLookEnough ? [lookOf({ visitedUrls, hasLoadedFirst })] : [];
  const deeds = [...runtime.deeds, ...looks].slice(-MOST_DEEDS);
  const moves = [...runtime.moves].slice(-MOST_DEEDS);
  const account = accountAfter(runtime);
  return {
    ...result,
    ...(deeds.length > 0 && { deeds }),
    observationCount: extractLoggedObservations(runtime).length,
    ...(revealedFacts.length > 0 && { revealedFacts }),
    ...(visitedUrls.length > 0 && { visitedUrls }),
    ...(hasLoadedFirst && { hasLoadedFirst }),
    ...(moves.length > 0 && { moves }),
    ...(account !== undefined && { account }),
    ...(turn.notices.length > 0 && { notices: turn.notices }),
  };
}

/** The page on which an earlier agent had stopped is none that this one has looked at, unless it stayed there. */
export function lookOf({
  visitedUrls = [],
  hasLoadedFirst,
}: Pick<ExplorerResult, 'visitedUrls' | 'hasLoadedFirst'>): string {
  // The first address is dropped when it was not loaded for this agent, so /cart and /search give
  // "/search". If nothing is left, all addresses are named, which covers an agent that stayed
  // where it began. An empty list joins to an empty text and gives "the app".
  const opened = hasLoadedFirst ? visitedUrls : visitedUrls.slice(1);
  // A phone has no addresses.
  return LOOKED_AT + ((opened.length > 0 ? opened : visitedUrls).join(', ') || 'the app');
}

/** What the turn has brought so far, which no kind of end may lose. */
export function partialFindings(runtime: Explorer): Pick<ExplorerResult, 'issues' | 'discoveredAreas'> {
  // This is the turn's own array and not a copy, so an issue added later also appears in a result
  // that was built earlier.
  const issues = runtime.turn.reportedIssues;
  // An empty list leaves the key out, so that spreading these findings does not put an empty list
  // into the result.
  const discoveredAreas = runtime.baseDeps.isDiscoveryRun ? buildInterruptedDiscoveryAreas(runtime) : [];
  return { issues, ...(discoveredAreas.length > 0 && { discoveredAreas }) };
}

/**
 * Called when no gate or loop stored an outcome. It tells a stop by the user from every other end,
 * and keeps the findings in each case.
 */
function resultWithoutOutcome(runtime: Explorer): ExplorerResult {
  // While the explorer still runs, the stop reason is not asked for, and the result falls through
  // to the last return.
  const stopReason = runtime.isRunning ? undefined : runtime.runState.getStopReason();
  const findings = partialFindings(runtime);
  if (stopReason === 'user_followup') {
    return { status: 'interrupted', summary: 'Stopped for another message', ...findings };
  }
  if (stopReason === 'user_stopped')
    return { status: 'interrupted', summary: 'Stopped by user', ...findings };
  return { status: 'error', summary: 'The test ended without a result.', ...findings };
}

/**
 * Puts the start page first, which lookOf relies on when it drops the first address. Without a
 * usable start address only the visits from the trace are listed.
 */
export function listVisitedUrls({ turn, conversationTrace }: Explorer): string[] {
  const start = turn.startPage?.url ?? '';
  const startPage = normalizeObservedUrl(start);
  const visited = extractVisitedUrlsFromTrace(conversationTrace);
  // Later visits to the start page are removed so that it is listed once. The comparison uses the
  // normalized form, but the list keeps the addresses as they were recorded.
  return startPage ? [start, ...visited.filter(url => normalizeObservedUrl(url) !== startPage)] : visited;
}

/**
 * Reported facts come first and are all kept. An observed fact is added only if no reported one
 * has the same key, and duplicates among the observed ones are not removed.
 */
function mergeFacts(reported: RevealedFact[], observed: RevealedFact[]): RevealedFact[] {
  // The defaults make a fact without a source or data equal to one whose source is empty or whose
  // data is an empty object.
  const keyOf = ({ kind, provenance, source = '', data = {} }: RevealedFact) =>
    [kind, provenance, source, JSON.stringify(data)].join('|');
  const known = new Set(reported.map(keyOf));
  return [...reported, ...observed.filter(fact => !known.has(keyOf(fact)))];
}

// ---- The loop ended, and nobody said how

const MAX_SUMMARY_CHARS = 2000;

/** Without a report this is no verdict, and so it carries no `reportedStatus`. */
export function buildPostLoopFallbackResult(
  runtime: Explorer,
  { blocked, blockedReason, blockKind }: Pick<RunLoopResult, 'blocked' | 'blockedReason' | 'blockKind'>,
): ExplorerResult {
  // Everything below works on the entries of this turn, except the findings and the draft plan,
  // which are built from the runtime itself.
  const trace = entriesOfTurn(runtime.conversationTrace);
  const lastWords = lastModelText(trace).slice(0, MAX_SUMMARY_CHARS);
  const findings = partialFindings(runtime);
  if (!blocked) {
    return {
      status: 'completed',
      summary: lastWords || 'The agent ended its work without a report.',
      ...findings,
    };
  }
  const attemptedActions = extractLoopAttemptedActions(trace);
  // A discovery run has its areas from partialFindings and gets no plan.
  const draftTestCase = runtime.baseDeps.isDiscoveryRun ? undefined : buildInterruptedDraftTestCase(runtime);
  const agentInteractionBlock = runtime.turn._loopBlockInteractionBlock;
  // For the summary the reason for the block comes before the model's last words. `||` skips empty
  // texts, so the fixed sentence appears only when both are missing or blank.
  return {
    status: 'blocked',
    summary: blockedReason || lastWords || 'The agent got stuck before it could report.',
    ...findings,
    ...(blockKind && { blockKind }),
    ...(attemptedActions.length > 0 && { attemptedActions }),
    ...(draftTestCase && { draftTestCase }),
    ...(agentInteractionBlock && { agentInteractionBlock }),
  };
}

/** The conversation since the user's latest request: what was said before it tells nothing about this turn. */
function entriesOfTurn(trace: readonly TraceEntry[]): readonly TraceEntry[] {
  // findLastIndex gives -1 when no entry is marked. Raised to 0, it keeps the whole trace, where
  // slice(-1) would keep only the last entry.
  const start = trace.findLastIndex(({ _userTurnAt }) => _userTurnAt !== undefined);
  return trace.slice(Math.max(start, 0));
}

/**
 * Goes from the newest entry back to the first model entry with text that is not blank. Within
 * that entry the first such part counts. toReversed makes a copy, so the trace keeps its order.
 */
function lastModelText(trace: readonly TraceEntry[]): string {
  for (const { role, parts } of trace.toReversed()) {
    const text = role === 'model' && parts.find(part => isTextPart(part) && part.text.trim() !== '');
    // The part has already passed isTextPart in the search. The second check is there to give it
    // the right type.
    if (text && isTextPart(text)) return text.text.trim();
  }
  return '';
}

// ---- The last actions, for people to read

const MAX_ATTEMPTED_ACTIONS = 8;

/**
 * Merges equal neighbours first and cuts to eight afterwards, so a long run of one action does not
 * push the others out. The sequence A, B, A stays three lines.
 */
export function extractLoopAttemptedActions(trace: readonly TraceEntry[]): string[] {
  const attempts: { text: string; isRepeated: boolean }[] = [];
  for (const { role, parts } of trace) {
    if (role !== 'model') continue;
    for (const { functionCall } of parts.filter(isFunctionCallPart)) {
      const text = formatLoopAttempt(functionCall.name, functionCall.args);
      const previous = attempts.at(-1);
      // The texts are compared and not the arguments, so two clicks on the same label count as
      // equal even if their refs differ. Two attempts and five read the same, as only the fact of
      // a repeat is kept.
      if (previous?.text === text) previous.isRepeated = true;
      else attempts.push({ text, isRepeated: false });
    }
  }
  return attempts
    .slice(-MAX_ATTEMPTED_ACTIONS)
    .map(({ text, isRepeated }) => (isRepeated ? `${text} (repeated)` : text));
}

/**
 * Words two tools in its own way and leaves the rest to formatLoopAttempt. A width of 390 and a
 * height of 844 end the text with "390x844".
 */
export function formatMove({ name, args }: ToolCall): string {
  if (name === 'switch_layout') return `${VIEWED_AT}${args.width}x${args.height}`;
  if (name === 'navigate') return `open or reload ${textArgument(args.url)}`;
  return formatLoopAttempt(name, args);
}

export const formatWait = (seconds: number): string => `wait ${seconds} seconds`;

export function formatLoopAttempt(toolName: string, input: Record<string, unknown>): string {
  // Arguments come from the model and may have any type. textArgument turns them into text that
  // can be tested for being empty, so each case below has a fallback.
  const [url, label, credentialName, direction] = ['url', 'label', 'credentialName', 'direction'].map(name =>
    textArgument(input[name]),
  );
  // Which sends a form like its button.
  const sent = input.pressEnter || input.submit ? ' and press Enter' : '';
  switch (toolName) {
    case 'navigate':
      return url ? `navigate(${url})` : toolName;
    case 'click_at':
    case 'click':
    case 'double_click_at':
    case 'right_click_at':
    case 'drag_and_drop':
    case 'hover_at': {
      // The label is what a person can recognise, so it comes before the refs. The fixed words
      // stand in when the call names no target at all.
      const target = label || textArgument(input.ref) || textArgument(input.elementRef);
      return `${toolName} ${target || 'on menu/page control'}`;
    }
    case 'type_text_at':
    case 'set_focused_input_value':
      // Names the field and not what was typed into it. The label "Email" with `pressEnter` gives
      // "type into Email and press Enter".
      return label ? `type into ${label}${sent}` : toolName;
    case 'key_combination':
      return Array.isArray(input.keys) ? `press ${input.keys.join('+')}` : toolName;
    case 'type_project_credential_at':
    case 'mobile_type_credential':
      // Only the name of the credential is shown.
      return credentialName ? `${SIGNED_IN}(${credentialName})` : toolName;
    case 'scroll_document':
    case 'scroll_to_bottom':
    case 'scroll_to_top':
      return `scroll(${direction || toolName})`;
    default:
      // Tools of the browser without a case of their own are shown by name, even if they carry a
      // label or an intent. Only those for a phone go on to the lines below.
      if (!isMobileAction(toolName)) return toolName;
      if (label)
        return toolName === 'mobile_type_text' ? `type into ${label}${sent}` : `${toolName} ${label}`;
      // A point says nothing to people, and every tap would look like the one before.
      return textArgument(input.intent) || toolName;
  }
}
