// What the user could do next, offered on every findings card. The model that writes it has never seen the app, so each
// proposal has to cite what the test has shown.
import type { ChatSession } from '@zorvanta/shared-types';
import { z } from 'zod';
import {
  type FindingsMessageArgs,
  type FindingsSuggestion,
  SUGGESTION_TYPES,
  type TestedArea,
} from '../../contracts/checkpoints.ts';
import { messageOf } from '../../errors/errorText.ts';
import { askForAnswer } from '../../llm/askForAnswer.ts';
import { withoutCount } from '../../reading/words.ts';
import { cardsOf } from '../chat/cards.ts';
import { BROWSER_CAPABILITY_BRIEF, MOBILE_CAPABILITY_BRIEF } from '../conversation/prompt/capabilities.ts';
import type { LeadAgent } from '../lead.ts';
import { SMOKE_PREFIX } from '../project/areaNames.ts';
import type { TestRecord } from '../turn.ts';
import { extractTestProposals } from './journal.ts';
import { describeProject } from './projectContext.ts';
import { citation, isCitable } from './smartActions.ts';

/**
 * Holds for the whole card, the given suggestions included, and not just for those that the model
 * adds.
 */
const MAX_SUGGESTIONS = 3;

/** Once the user sees what was found: nobody waits for what to do next. Never fails. */
export async function completeCard(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn, baseDeps, sessionId } = runtime;
  if (!turn.cardToComplete) return;
  const { id, given, record } = turn.cardToComplete;
  const suggestions = await completeSuggestions(runtime, session, given, record);
  // Comparing lengths is enough: given suggestions stay in front and new ones are only appended,
  // so an equal length means that nothing has changed. After an abort the card stays as it was.
  if (turn.signal.aborted || suggestions.length === given.length) return;
  // Set before the card is stored, so the turn knows the new proposals even when storing them
  // fails.
  turn.proposals = extractTestProposals(suggestions);
  try {
    const message = await baseDeps.chatRepo.changeMessage(sessionId, id, stored => {
      // Works on the message as it is stored at that moment and replaces nothing but the
      // suggestions; the other arguments and the rest of the data are carried over.
      const { data, ...decisions } = stored.actionArgs as unknown as FindingsMessageArgs;
      return { ...stored, actionArgs: { ...decisions, data: { ...data, suggestions } } };
    });
    if (message) runtime.emit('message:added', { sessionId, message });
  } catch (error) {
    runtime.log('warn', 'CoordinatorRuntime', 'Suggestions not stored', { error: messageOf(error) });
  }
}

/** The given ones, and as long as there is room a test that agents can run as it stands. Never fails. */
async function completeSuggestions(
  runtime: LeadAgent,
  session: ChatSession,
  given: readonly FindingsSuggestion[],
  record: TestRecord,
): Promise<FindingsSuggestion[]> {
  // A copy, because the push below would otherwise change the list that belongs to the waiting
  // card.
  const suggestions = [...given];
  // The model is asked only if there is room and the given suggestions hold no test proposal yet.
  if (given.length < MAX_SUGGESTIONS && extractTestProposals(given).length === 0) {
    const proposed = await proposeFollowUps(runtime, session, record);
    // The fallback needs no model, so a failed call or an answer without a usable proposal still
    // yields a test. One given and three proposed make four, of which the last is cut off below.
    suggestions.push(...(proposed.length > 0 ? proposed : [goDeeper(record.areas)]));
  }
  return suggestions.slice(0, MAX_SUGGESTIONS);
}

function goDeeper(areas: readonly TestedArea[]): FindingsSuggestion {
  // The smoke plan of a discovery is no area that anybody could go deeper into.
  const tested = areas.filter(
    ({ name, status }) => !name.startsWith(SMOKE_PREFIX) && (status === 'clean' || status === 'issues_found'),
  );
  // Whoever only signs in for the others writes no plan.
  const seen = tested.findLast(({ draft_steps = [] }) => draft_steps.length > 0) ?? tested.at(-1);
  const missed = areas.at(-1)?.name;
  // When no area was tested to an end, the last one is proposed again: a record with nothing but a
  // blocked "Checkout" gives: Test "Checkout" again. Only without such a name does the general
  // wording below apply.
  if (!seen && missed) return { type: 'test', text: `Test "${missed}" again` };
  const area = seen ? `"${withoutCount(seen.name)}"` : 'what was tested';
  return { type: 'test', text: `Go deeper into ${area}: try unusual input and another order of steps` };
}

// ---- The question

const proposal_schema = z.object({
  type: z.enum(SUGGESTION_TYPES),
  text: z.string(),
  citation: z.string(),
});
const answer_schema = z.object({ suggestions: z.array(proposal_schema) });

const MAX_STEPS = 15;

async function proposeFollowUps(
  runtime: LeadAgent,
  session: ChatSession,
  record: TestRecord,
): Promise<FindingsSuggestion[]> {
  const { turn, model } = runtime;
  // Areas of the earlier findings cards among the turn's messages count as well as those of this
  // test. The names go to the project description, and later decide whether a proposal is news.
  const alreadyTestedAreas = [
    ...cardsOf(turn.messages, 'findings').flatMap(({ data }) => data.tested_areas),
    ...record.areas,
  ].map(({ name }) => name);
  const isMobile = session.config.platform === 'mobile';
  try {
    // Inside the try, so that a failure here also ends in an empty list and leads to the fallback
    // of the caller.
    const context = await describeProject(runtime, session, [...new Set(alreadyTestedAreas)]);
    // Steps that were drafted but not tried are no evidence, and must not be shown to the model as
    // steps of the test.
    const steps = record.areas
      .flatMap(({ draft_steps = [], is_untried }) => (is_untried ? [] : draft_steps))
      .map(({ text }) => text);
    const issues = record.issues.map(({ title }) => title);
    const tested = record.coverage.map(entry => `${entry.area}: ${entry.tested.join('; ')}`);
    // The same gap may be told by the record, its coverage and an area, so exact repeats are
    // dropped.
    const notTested = new Set([
      ...record.notTested,
      ...record.coverage.flatMap(entry => entry.notTested ?? []),
      ...record.areas.flatMap(({ coverage_not_tested = [] }) => coverage_not_tested),
    ]);
    const { initialUrl = '' } = session.config;
    const answer = await askForAnswer({
      model,
      prompt: [
        buildFocusedSuggestionSystemPrompt(isMobile ? MOBILE_CAPABILITY_BRIEF : BROWSER_CAPABILITY_BRIEF),
        `What the user has asked for: ${record.request}`,
        ...(isMobile ? [] : [`Address: ${initialUrl}`]),
        `Steps of the test:\n${list(steps.slice(0, MAX_STEPS))}`,
        `Tested:\n${list(tested)}`,
        `Not tested:\n${list([...notTested])}`,
        `What the agent tells: ${record.summary}`,
        `Issues:\n${list(issues)}`,
        ...(context ? [context] : []),
      ].join('\n\n'),
      schema: answer_schema,
      maxOutputTokens: 1500,
      timeoutMs: 10_000,
      abortSignal: turn.signal,
      meter: runtime.sessionAuxMeter(),
    });
    // Holds every step, also those beyond the limit that the prompt keeps to.
    const facts = [...steps, ...tested, ...notTested, ...issues];
    // What a proposal may cite. The instructions and the capability brief are not among it, so a
    // proposal that rests only on their wording is dropped.
    const evidence = [record.request, initialUrl, record.summary, context ?? '', ...facts];
    return parseFocusedSuggestions(answer?.suggestions, evidence, alreadyTestedAreas);
  } catch (error) {
    runtime.log('warn', 'CoordinatorRuntime', 'Focused suggestions failed', { error: messageOf(error) });
    return [];
  }
}

/**
 * Says "(none)" for an empty list, so that the heading above it is not left without an answer.
 */
const list = (texts: readonly string[]): string => texts.map(text => `- ${text}`).join('\n') || '(none)';

const buildFocusedSuggestionSystemPrompt = (capabilityBrief: string): string =>
  `An app was tested. Propose one to three things that the user could do next, each under 140 characters and in the language of what the user has asked for:
- "test": an order that agents carry out as it stands, such as "Test the sign-up form with an invalid address". It is never a change to the app.
- "ask": a short question to the owner of the app, where it is unclear what is right.

${capabilityBrief}

You have not seen the app. All you know stands below, and "citation" is the part of it that a proposal rests on, copied letter by letter. Without one there is no proposal, and no control, page or filter that is not named below.
- Repeat nothing that was tested already, unless something is new: another view, wrong input, another state.
- Propose tests of a login, or of what lies behind it, only if a page lies behind one or accounts are stored. Agents use the user's own accounts and no others.`;

// ---- The answer

/** Those that are borne out by the evidence, and that agents have not run before. Takes them as the model wrote them. */
function parseFocusedSuggestions(
  written: unknown,
  evidence: readonly string[],
  alreadyTestedAreas: readonly string[] = [],
): FindingsSuggestion[] {
  const facts = evidence.map(citation).filter(isCitable);
  // Anything but a list yields no suggestions, and a malformed entry turns into an empty list that
  // flatMap swallows, so the others survive.
  return (Array.isArray(written) ? written : [])
    .flatMap(each => proposal_schema.safeParse(each).data ?? [])
    .filter(({ text, citation: cited }) => text.trim() && isCitedBy(cited, facts))
    .filter(
      ({ type, text }) =>
        type === 'ask' || (isRunnableQaSuggestion(text) && isNews(text, alreadyTestedAreas)),
    )
    .map(({ type, text }) => ({ type, text: text.replace(/\s+/g, ' ').trim() }))
    .slice(0, MAX_SUGGESTIONS);
}

/**
 * Stricter than isGrounded: the citation has to be part of the evidence, and a sentence built
 * around a fact will not do. From "Checkout: pay by card; pay by invoice" one may cite "Pay by
 * card.", but not "users can pay by card".
 */
function isCitedBy(cited: string, facts: readonly string[]): boolean {
  const fact = citation(cited);
  return isCitable(fact) && facts.some(known => known.includes(fact));
}

/**
 * Takes words parted by single spaces and matches them whole and in either case: "try run" finds
 * "Run it", but not "running". Without the global flag the expressions keep no position between
 * calls, so they can be shared.
 */
const oneOf = (words: string): RegExp => new RegExp(`\\b(?:${words.replaceAll(' ', '|')})\\b`, 'i');
const CHECKS = oneOf('verify check test retest re-test validate confirm assert ensure expect');
/**
 * Looks only at the beginning, past quotes or other signs: "Add a filter" is a change to the app,
 * "Try to add a filter" is not.
 */
const CHANGES = /^\W*(?:add|fix|implement|update|change|create|build|write|populate)\b/i;
const ACTS = oneOf('try run exercise submit open click fill enter select toggle switch resize');
const NEW_ANGLES = oneOf(
  'invalid empty required error edge mobile viewport responsive keyboard different alternate after before with without',
);
/**
 * Serves only to recognise the language. A text is taken for English when it has no letter outside
 * a to z and at least one of four word lists matches, this one among them.
 */
const COMMON = oneOf('the of and with your on');

/** The rules below know the words of one language, and let pass what is written in others. */
const isEnglish = (text: string): boolean =>
  !/[^\P{L}a-z]/iu.test(text) && [CHECKS, CHANGES, ACTS, COMMON].some(words => words.test(text));

/**
 * Asked only of tests, not of questions to the owner. A checking word settles it, so "Update the
 * profile and check the result" passes. "Add a dark mode" fails as a change, and "Explore the
 * settings" fails because it is English and names no action. "Prüfe den Warenkorb" passes, since
 * its "ü" marks it as another language.
 */
const isRunnableQaSuggestion = (text: string): boolean =>
  CHECKS.test(text) || (!CHANGES.test(text) && (ACTS.test(text) || !isEnglish(text)));

function isNews(text: string, alreadyTestedAreas: readonly string[]): boolean {
  // Names that are too short to cite are not compared, so an area called "Cart" holds nothing
  // back.
  const areas = alreadyTestedAreas.map(citation).filter(isCitable);
  const isRepeat = areas.some(area => citation(text).includes(area));
  // After an area "Login form", "Test the login form" is a repeat and is dropped, while "Test the
  // login form with an empty password" brings a new angle and stays. Other languages pass because
  // the list of angles is English.
  return !isRepeat || NEW_ANGLES.test(text) || !isEnglish(text);
}
