// An Explorer tries out the stand's shop for real: only the model's answers and the inbox are given.
import { beforeEach, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../tests/stand/browserService.ts';
import {
  callTool,
  inOrder,
  lastToolResult,
  type Reply,
  type Scenario,
  together,
} from '../../../../tests/stand/model/index.ts';
import { openScriptedModel } from '../../../../tests/stand/scriptedAgents.ts';
import type { StoredImageRef } from '../contracts/services.ts';
import { modelAnswer } from '../llm/fakeModel.fixture.ts';
import type { LanguageModel } from '../llm/modelClient.ts';
import { callTool as callToolAnswer } from '../runtime/runtime.fixture.ts';
import { isFunctionResponsePart } from '../trace/parts.ts';
import { newScriptedExplorer } from './scriptedExplorer.fixture.ts';

/**
 * Has to equal the policy's canonical address, or the plan's second step would not come out with
 * {{unique-email}}.
 */
const ADDRESS = 'qa+k1@inbox.test';

const stand = openAgentBrowser();
const scripted = openScriptedModel();
// Both tests use the same site, so whatever one exploration changed there would otherwise meet the
// next.
beforeEach(() => stand.site.reset());

/**
 * The given arguments are spread last and so win over the intent and screen set here.
 */
const act = (name: string, args: object, screen = 'Shop'): Reply =>
  callTool(name, { intent: 'Try the shop', screen, ...args });
const click = (label: string): Reply => act('click_at', { label });
const type = (label: string, text: string, more = {}): Reply => act('type_text_at', { label, text, ...more });
/**
 * One reply shared by the turns that act without having anything to record.
 */
const nothingToNote = callTool('log_observation', { decision: 'none' });
/**
 * Facts count as context unless a purpose is given; the price of the lamp is the one meant for the
 * plan.
 */
const note = (page: string, fact: string, purpose = 'context_only'): Reply =>
  callTool('log_observation', { decision: 'capture', page, observations: [{ fact, purpose }] });
/**
 * Severity, category and confidence are the same for all three issues, so a differing outcome
 * cannot come from the rating.
 */
const issue = (title: string, description: string, ...reproSteps: string[]): Reply =>
  callTool('report_issue', {
    ...{ title, description, reproSteps },
    ...{ severity: 'high', category: 'logical', confidence: 0.9 },
  });

/**
 * Each entry is one turn of the model. The code is typed in a turn of its own because it has to be
 * read from the answer to check_email, which is there only once the turn before is over.
 */
const signUp = (): Scenario[] => [
  () => together(nothingToNote, act('navigate', { url: `${stand.site.url}/sign-up?confirm=email` })),
  () =>
    together(
      note('Sign-up', 'The form asks for "Name", "E-mail" and "Password"'),
      type('Name', 'Quinn'),
      type('E-mail', 'quinn@example.com'),
      type('Password', 'slow-mornings'),
      click('Keep my orders in this account'),
      click('Create account'),
    ),
  () => callTool('check_email', { email: ADDRESS }),
  conversation => {
    // Searching the answer as JSON text makes its structure irrelevant. Without a match the code
    // is an empty string.
    const [, code = ''] = /Your code is (\d+)/.exec(JSON.stringify(lastToolResult(conversation))) ?? [];
    return type('Code', code, { fieldPurpose: 'verification_code', pressEnter: true });
  },
];

/** The claims are the same on the broken shop and on the sound one. */
const claims = (): Scenario[] => [
  () => together(nothingToNote, type('Search the shop', 'lamp', { pressEnter: true })),
  () => together(nothingToNote, click('Brass reading lamp')),
  () =>
    together(
      note('Lamp', 'The lamp costs "€145.00"', 'include_in_plan'),
      click('Save to wishlist'),
      act('wait', { seconds: 1 }),
    ),
  () =>
    issue(
      '"Save to wishlist" does nothing',
      'The "Save to wishlist" button has no effect: neither its text nor the wishlist count changes.',
      'Open the lamp',
      'Click "Save to wishlist"',
    ),
  () => together(type('Quantity', '3'), nothingToNote, click('Add to cart')),
  () => together(nothingToNote, click('Cart 3')),
  () =>
    issue(
      'The cart counts a product once, whatever its quantity',
      'With three lamps in the cart, Total shows €145.00 instead of €435.00.',
      'Put three lamps into the cart',
      'Open the cart',
    ),
  () =>
    together(note('Cart', 'Vouchers are redeemed here'), type('Voucher code', 'WELCOME10'), click('Redeem')),
  () =>
    issue(
      'Redeeming a voucher fails',
      'The request fails with status 500, and no discount is given.',
      'Open the cart',
      'Redeem WELCOME10',
    ),
];

/**
 * Played twice by explore, so it has to give the same report each time. Its four steps are what
 * the first test counts in the draft.
 */
const report = (): Reply =>
  callTool('assistant_v2_report', {
    status: 'done',
    summary: 'The shop was tested from the sign-up to the cart.',
    reflection: 'None.',
    coverage: [{ area: 'Cart', tested: ['Total', 'Voucher'] }],
    draftTestCase: {
      title: 'Lamp in cart',
      steps: [
        { type: 'setup', text: `Open ${stand.site.url}/sign-up` },
        { type: 'action', text: `Enter ${ADDRESS} into the E-mail field` },
        { type: 'action', text: 'Click "Brass reading lamp"' },
        {
          type: 'verify',
          text: 'The lamp has its price',
          criteria: [{ check: 'The price reads €145.00', strict: true, expectedValue: '€145.00' }],
        },
      ],
    },
  });

/** What refutes each claim, if the browser has recorded it. */
const REFUTING: [claim: string, fact: RegExp][] = [
  ['Save to wishlist', /"Save to wishlist" became .*/],
  ['counts a product once', /definition.*€435\.00.*/],
  ['Redeeming a voucher', /POST .*voucher was answered with status 2.*/],
];

/** Goes by the evidence alone, as a judge has to. The agent's own answers are scripted. */
const withJudge = (agent: LanguageModel): LanguageModel => ({
  ...agent,
  async doGenerate(request) {
    // A judge's request is known by its first tool. Anything else goes on to the scripted model,
    // so the judge's questions use up none of the scripted turns.
    if (request.tools?.[0]?.name !== 'return_answer') return agent.doGenerate(request);
    const [part] = request.prompt[0]!.content;
    const question = typeof part === 'object' && part.type === 'text' ? part.text : '';
    // This question gets the same verdict for every claim, so it cannot tell the two shops apart.
    // That is left to the facts looked up below.
    if (question.includes('can be right')) return judgement({ verdict: 'is refuted' });
    // Takes the first line of the claim only, as the dot stops at a line break.
    const [, claim = ''] = /<claim>\n(.*)/.exec(question) ?? [];
    // A claim without an entry in REFUTING throws here, so a new scripted issue that is to be
    // judged needs one.
    const [, wanted] = REFUTING.find(([title]) => claim.includes(title))!;
    // The claim and the first objection are left out of the search, since their words are no
    // evidence: the cart claim itself names €435.00. Three lamps at €145.00 make €435.00, so a
    // recorded definition with that sum refutes it, while one with €145.00 finds no match and the
    // claim stands.
    const [fact] = wanted.exec(question.split('</claim>')[1]!.replace(/<objection>[^<]*/, '')) ?? [];
    return judgement({ fact, verdict: fact ? 'refuted' : 'stands' });
  },
});
const judgement = (answer: object) => modelAnswer(callToolAnswer('return_answer', answer));

/**
 * Plays the whole script against one edition of the shop and gathers what the tests compare. Only
 * the edition differs between them: "b" has the defects and "a" has none.
 */
async function explore(edition: 'a' | 'b') {
  const pictures: StoredImageRef[] = [];
  const { explorer, session, stored } = newScriptedExplorer({
    deps: {
      model: withJudge(scripted.model),
      supervisorService: { evaluate: async () => ({ action: 'continue' }) } as never,
      computerUseService: stand.service,
      emailService: {
        // Each mail is copied, so that a change to its fields by the reader does not reach the
        // site's own list.
        fetchRecentEmails: async address => stand.site.mailTo(address).map(mail => ({ ...mail })),
      },
      imageStorageService: { save: async picture => void pictures.push(picture) },
    },
  });
  const [canonicalEmail, inboxEmail] = [ADDRESS, 'qa@inbox.test'];
  // Has to be set before sendMessage starts the run that checks the inbox and writes the plan.
  stored.session.config.testingEmailPolicy = {
    ...{ canonicalEmail, inboxEmail, enabled: true, canCheckInbox: true, source: 'environment' },
  };
  // An agent whose issues were refused is asked about them once, and stays with its report.
  scripted.play(inOrder(...signUp(), ...claims(), report, report));
  await explorer.sendMessage(session, `Test the shop at ${stand.site.url}/defects/shop/${edition}`);
  // Flattens the trace into the answers of all tools, in the order in which they came.
  const answers = explorer.conversationTrace.flatMap(({ parts }) =>
    parts.filter(isFunctionResponsePart).map(({ functionResponse }) => functionResponse),
  );
  const answersTo = (tool: string) => answers.filter(({ name }) => name === tool).map(each => each.response);
  // Done here rather than in the tests, so a failed expectation cannot leave the browser session
  // open.
  await stand.service.cleanupSession(session.id);
  return { result: explorer.getResult(), pictures, answersTo };
}

test('an Explorer signs up, files the three defects of a shop and hands back a plan', async () => {
  const { result, pictures, answersTo } = await explore('b');
  // Arrays have to match in length too, so there are exactly two answers: the first report is sent
  // back with the controls never used, the second is taken.
  expect(answersTo('assistant_v2_report')).toMatchObject([
    { instruction: expect.stringMatching(/never used them:(?:\n.*)*\nin "Your cart": .*"Update"/) },
    { status: 'ok' },
  ]);
  // Three observations, because note is played three times (sign-up, lamp, cart) and the "none"
  // decisions do not count. An empty object matches any step, so the draft is held to four steps
  // and the text of the second.
  expect(result).toMatchObject({
    status: 'completed',
    reportedStatus: 'done',
    observationCount: 3,
    coverage: [{ area: 'Cart' }],
    draftTestCase: { steps: [{}, { text: 'Enter {{unique-email}} into the E-mail field' }, {}, {}] },
  });
  // The script never navigates to this page itself, so the shop must have led there.
  expect(result.visitedUrls).toContain(`${stand.site.url}/account`);
  expect(result.issues.map(({ title }) => title)).toEqual([
    '"Save to wishlist" does nothing',
    'The cart counts a product once, whatever its quantity',
    'Redeeming a voucher fails',
  ]);
  // The picture is looked up by the issue's id, so one saved for another issue does not count.
  for (const { id, hasScreenshot, evidence } of result.issues) {
    expect(hasScreenshot).toBe(true);
    expect(pictures).toContainEqual(expect.objectContaining({ type: 'issue', issueId: id }));
    expect(evidence?.actions.length).toBeGreaterThan(0);
  }
});

test('the same claims about a shop without defects are all refused', async () => {
  const { result, answersTo } = await explore('a');
  const reasons = answersTo('report_issue').map(answer => answer?.reason);
  expect(reasons).toEqual(['refuted_by_fact', 'refuted_by_fact', 'refuted_by_fact']);
  // The empty list is compared strictly here: a single issue filed would fail the test.
  expect(result).toMatchObject({ status: 'completed', issues: [] });
});
