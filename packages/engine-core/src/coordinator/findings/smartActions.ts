// Proposals for the next test, shown when a new chat begins. Each rests on a fact of its journal entry, and code checks
// that it does: models make up numbers and names.
import { type JournalEntry, SMART_ACTION_KINDS, type SmartAction } from '@zorvanta/shared-types';
import { z } from 'zod';
import { messageOf } from '../../errors/errorText.ts';
import { askForAnswer } from '../../llm/askForAnswer.ts';
import type { LeadAgent } from '../lead.ts';

/**
 * The prompt asks for "one to four" in words of its own, so whoever changes this number has to
 * change that text too. The label limit below is written into the prompt from its constant.
 */
const MAX_ACTIONS = 4;
const MAX_LABEL_WORDS = 6;
/** Shorter facts, such as a name of four letters, stand in every sentence. */
const MIN_CITATION_LEN = 6;
const DAY_MS = 86_400_000;

const candidate_schema = z.object({
  label: z.string(),
  why: z.string(),
  prompt: z.string(),
  kind: z.enum(SMART_ACTION_KINDS),
  groundedIn: z.string(),
});
const answer_schema = z.object({ actions: z.array(candidate_schema) });
type Candidate = z.infer<typeof candidate_schema>;

/** None when there is nothing to go by, or the model fails: the entry is worth keeping all the same. */
export async function deriveSmartActions(runtime: LeadAgent, entry: JournalEntry): Promise<SmartAction[]> {
  // Asked before the prompt is built: an entry with nothing to go by, or a turn that is already
  // aborted, costs no model call.
  if (!entryHasDerivationSignal(entry) || runtime.turn.signal.aborted) return [];
  try {
    const answer = await askForAnswer({
      model: runtime.model,
      prompt: buildSmartActionPrompt(entry),
      schema: answer_schema,
      maxOutputTokens: 700,
      timeoutMs: 10_000,
      abortSignal: runtime.turn.signal,
      meter: runtime.sessionAuxMeter(),
    });
    // No usable list counts as an empty one, so the log below still tells of zero generated. It
    // counts what was written before the filter, and next to the kinds kept this shows how much
    // was thrown away.
    const written = Array.isArray(answer?.actions) ? answer.actions : [];
    const kept = validateAndFilterSmartActions(written, entry);
    runtime.log('info', 'QAModel', 'Smart actions derived', {
      entryId: entry.id,
      generated: written.length,
      kept: kept.map(({ kind }) => kind),
    });
    return kept;
  } catch (error) {
    const details = { entryId: entry.id, error: messageOf(error) };
    runtime.log('warn', 'QAModel', 'Smart action derivation failed', details);
    return [];
  }
}

/**
 * A goal, a verdict, areas or coverage are not enough by themselves, although the prompt lists
 * them where they exist.
 */
function entryHasDerivationSignal({ findings, proposals }: JournalEntry): boolean {
  const { summary, scenarios = [], issues = [], rationale } = findings ?? {};
  return Boolean(summary || scenarios.length || issues.length || rationale || proposals.length);
}

// ---- The question

const TASK = `You propose what to test next in an app. Below are the facts of an earlier test; somebody who comes back to the project reads your proposals.
Write one to four in the language of the goal, best about issues that may be mended by now and about what was not tested:
- "label": up to ${MAX_LABEL_WORDS} words that begin with a verb and say what one gains, not how it is done
- "why": what it rests on, in one short line without a time, because it may be read weeks later
- "prompt": one sentence that the user could send as it is
- "kind": "reverify_finding" (look at a reported issue again), "cover_gap" (test what was left out), "next_test" (a proposal from below) or "rerun" (repeat what was tested)
- "groundedIn": the one fact it rests on, copied letter by letter. Without such a fact there is no proposal.
Add no prices, names, numbers or addresses of your own.`;

function buildSmartActionPrompt({ timestamp, goal, findings, coverage, proposals }: JournalEntry): string {
  // A section without any text loses its title as well, so the model sees no empty heading that it
  // might fill by itself.
  const list = (title: string, texts: readonly (string | undefined)[]) => {
    const lines = texts.flatMap(text => (text ? [`- ${oneLine(text)}`] : []));
    return lines.length > 0 ? [`${title}:`, ...lines] : [];
  };
  const { summary, verdict, rationale, scenarios = [], issues = [], areas = [] } = findings ?? {};
  // With the summary "Login works." and the rationale "Login works. One plan failed." only the
  // rationale is listed, because it holds the summary already.
  const isToldTwice = summary !== undefined && rationale?.includes(summary);
  return [
    TASK,
    '',
    'FACTS:',
    `When: ${relativeAge(timestamp)}`,
    ...list('Goal', [goal]),
    ...list('Result', [isToldTwice ? '' : summary, verdict, rationale]),
    ...list('Tested', [...new Set([...scenarios, ...coverage.flatMap(({ tested }) => tested)])]),
    ...list(
      'Reported issues',
      issues.map(({ severity, title }) => `[${severity}] ${title}`),
    ),
    ...list('Areas', areas),
    ...list(
      'Not tested',
      coverage.flatMap(({ notTested = [] }) => notTested),
    ),
    ...list('Proposals', proposals),
  ].join('\n');
}

function relativeAge(timestamp: number): string {
  // Counts full spans of 24 hours, not calendar days: a test from 23:00 is still "today" at 08:00
  // the next morning. A timestamp ahead of the clock gives 0 instead of a negative number.
  const days = Math.max(0, Math.floor((Date.now() - timestamp) / DAY_MS));
  return ['today', 'yesterday'][days] ?? `${days} days ago`;
}

/**
 * Keeps each fact on one line of the prompt. Because citation() uses it too, a fact stored with
 * line breaks still matches what the model copies from that one line.
 */
const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();

// ---- The answer

/** Takes proposals as the model wrote them. */
function validateAndFilterSmartActions(written: readonly unknown[], entry: JournalEntry): SmartAction[] {
  // Short facts have to go here, since isGrounded measures only the citation and also accepts one
  // that contains a fact.
  const facts = collectEntryFacts(entry).map(citation).filter(isCitable);
  const kept = new Map<string, SmartAction>();
  for (const each of written) {
    // Parsed one by one and without throwing, so a malformed proposal is dropped alone.
    const { data } = candidate_schema.safeParse(each);
    const action = data && toAction(data, entry);
    if (!action || !isGrounded(data.groundedIn, facts)) continue;
    // The same prompt under two kinds counts as two proposals. Of real duplicates the first stays,
    // and the map keeps the order in which the model wrote them.
    const key = `${action.kind} ${action.prompt.toLowerCase()}`;
    if (!kept.has(key)) kept.set(key, action);
  }
  // Cut only after the checks, so that a rejected proposal takes no place from a good one.
  return [...kept.values()].slice(0, MAX_ACTIONS);
}

function toAction(
  { kind, groundedIn, ...written }: Candidate,
  { id: entryId, findings }: JournalEntry,
): SmartAction | undefined {
  const [label, why, prompt] = [written.label, written.why, written.prompt].map(oneLine);
  // Text of nothing but white space has been trimmed to nothing by now, and drops the whole
  // proposal.
  if (!label || !why || !prompt) return undefined;
  const words = label.split(' ');
  const isLong = words.length > MAX_LABEL_WORDS;
  // "Check that the new login form works" has seven words and becomes "Check that the new login
  // form...".
  const short = isLong ? `${words.slice(0, MAX_LABEL_WORDS).join(' ')}...` : label;
  // The title comes from the entry and not from the model, so it is spelled as the issue is. The
  // first issue that matches counts.
  const issue = findings?.issues.find(({ title }) => isGrounded(groundedIn, [citation(title)]))?.title;
  return { label: short, why, prompt, entryId, kind, ...(kind === 'reverify_finding' && issue && { issue }) };
}

/**
 * Much the same as the prompt lists, plus the area names of the coverage. The verdict and the age
 * are left out, so a proposal that cites only "3 days ago" rests on nothing.
 */
function collectEntryFacts({ goal, findings, coverage, proposals }: JournalEntry): string[] {
  const { summary = '', rationale = '', scenarios = [], issues = [], areas = [] } = findings ?? {};
  const covered = coverage.flatMap(({ area, tested, notTested = [] }) => [area, ...tested, ...notTested]);
  const titles = issues.map(({ title }) => title);
  return [goal, summary, rationale, ...scenarios, ...titles, ...areas, ...covered, ...proposals];
}

/** A part of a fact will do, and so will a sentence that holds one. */
function isGrounded(groundedIn: string, facts: readonly string[]): boolean {
  const cited = citation(groundedIn);
  // The second direction is needed for issues, which the prompt lists with their severity: "[high]
  // Save does nothing" is cut to "high] save does nothing", which is part of no title but holds
  // one.
  return isCitable(cited) && facts.some(fact => fact.includes(cited) || cited.includes(fact));
}

/**
 * Meant for text that has been through citation(): "Cart." with its quotes and full stop is down
 * to four letters by then, and too short.
 */
export const isCitable = (text: string): boolean => text.length >= MIN_CITATION_LEN;

/** Models put quotes around what they cite, and a full stop behind it. */
export const citation = (text: string): string =>
  oneLine(text)
    .toLowerCase()
    .replace(/^["'`([{]+|["'`)\]}.,;:!?]+$/g, '');
