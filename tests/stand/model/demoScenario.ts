import { readPlainly } from '../../../packages/engine-core/src/accounts/plainReader.fixture.ts';
import { type Answer, callTool, say } from './answers.ts';
import type { Conversation } from './conversation.ts';
import { quotedIn } from './demoChecks.ts';
import { carryOutSimplePlan } from './demoPlan.ts';
import { asRecord } from './json.ts';
import { currentOutline, type OutlineElement, outlineElements, outlinesIn } from './outline.ts';
import { comparePages } from './passJudge.ts';
import { addressIn, earlierAddress, pageToOpen, partsThisTurn, requestOf } from './request.ts';
import {
  byRole,
  lastToolResult,
  lastUserText,
  offersTool,
  type Role,
  systemSays,
  userSays,
} from './scenarios.ts';

/** The judges of a run. They add little to what was found by comparing texts. */
export const JUDGES = {
  judge: { when: userSays('WRAP_UP'), answer: () => say('CONTINUE') },
  reviewer: {
    when: asksFor('answers'),
    answer: conversation => callTool('return_answer', comparePages(lastUserText(conversation))),
  },
  reader: { when: asksOfReports, answer: readReports },
  words: {
    when: asksFor('secrets'),
    answer: conversation => callTool('return_answer', { secrets: readPlainly(lastUserText(conversation)) }),
  },
  workplaces: { when: asksFor('work'), answer: workEverywhere },
  doorkeeper: { when: asksFor('begins'), answer: () => callTool('return_answer', { begins: 'either' }) },
  recogniser: { when: asksFor('same'), answer: () => callTool('return_answer', { difference: '', same: 0 }) },
  comparer: { when: asksFor('doubles'), answer: () => callTool('return_answer', { doubles: [] }) },
  weigher: {
    when: userSays('<claim>'),
    answer: () => callTool('return_answer', { defence: '', fact: '', reason: '', verdict: 'stands' }),
  },
  looker: {
    when: userSays('be told from looking at a page'),
    answer: () => callTool('return_answer', { reason: '', verdict: 'looking is enough' }),
  },
} satisfies Record<string, Role>;

/**
 * For people who try the product by hand without a key. It clicks around a little and tells what it saw. It understands
 * nothing and says so; all that it reports is a button that does nothing.
 */
export const demoScenario = byRole({
  classifier: { when: systemSays("Classify the user's latest message"), answer: classify },
  namer: { when: userSays('Name what is to be tested'), answer: () => say('Look Around') },
  titler: { when: userSays('Generate a concise 3-5 word title'), answer: nameChat },
  ...JUDGES,
  retest: { when: systemSays('An app has a known defect'), answer: judgeRetest },
  planChat: { when: systemSays('talk with the user about a saved test plan'), answer: talkAboutPlan },
  coordinator: { when: offersTool('spawn_agent'), answer: sendExplorer },
  phone: { when: offersTool('mobile_swipe'), answer: scrollDown },
  runner: {
    when: offersTool('run_complete'),
    answer: conversation => carryOutSimplePlan(conversation) ?? lookAround(conversation),
  },
  agent: { when: offersTool('click_at'), answer: lookAround },
  chat: { answer: chat },
});

function asksOfReports(conversation: Conversation): boolean {
  return asksFor('faults')(conversation) || asksFor('parts')(conversation);
}

function asksFor(field: string) {
  return ({ tools: [tool] }: Conversation): boolean =>
    tool?.name === 'return_answer' && field in asRecord(tool.schema.properties);
}

const introduction = 'I am the scripted model of the test stand, not a real language model.';
const clicksATurn = 3;
const leftAlone = /log ?out|sign ?out|delete|remove|pay|order|buy|submit|cancel/i;

function chat(conversation: Conversation): Answer {
  const said = lastUserText(conversation).trim().slice(0, 200);
  return say(
    `${introduction} You wrote: "${said}". Give me the address of a page to test, and I will click around on it.`,
  );
}

function talkAboutPlan(): Answer {
  return say(
    `${introduction} I carry out this plan when you click "Run". To talk about it or to change it by a message, you need a real one; "Edit steps" works without.`,
  );
}

function classify(conversation: Conversation): Answer {
  const request = lastUserText(conversation);
  const message = request.split('Message:').at(-1) ?? '';
  const isTask =
    /https?:\/\/|(?<!\p{L})(?:test|check|verify|explore|open|click|(?:über)?prüf|öffne|klick|untersuch|erkund|schau)/iu.test(
      message,
    );
  // Whoever types an address on the stand wants to see it tested.
  const place = request.includes('TEST_AT_1:') ? ' TEST_AT_1' : '';
  return say(isTask ? `QA_TASK_SPECIFIC${place}` : 'CAPABILITY_QUESTION');
}

/** What a script leaves out is what people test a page for. */
function readReports(conversation: Conversation): Answer {
  const isLeftOut = lastUserText(conversation).includes(`Left out: ${LEFT_OUT}`);
  const parts = [{ part: isLeftOut ? LEFT_OUT : 'All', takes: '', deeds: isLeftOut ? [] : [1] }];
  return callTool('return_answer', { faults: [], parts });
}

/** Whoever names an address on the stand wants to see it tested. */
function workEverywhere(conversation: Conversation): Answer {
  const places = lastUserText(conversation).matchAll(/^Place (\d+):/gm);
  return callTool('return_answer', { work: Array.from(places, ([, place]) => Number(place)) });
}

/** Dead buttons are filed again, and are no question then. All others that were clicked have done something. */
function judgeRetest(conversation: Conversation): Answer {
  const told = lastUserText(conversation);
  const [, label] = /^The defect: "(.+?)" does nothing/.exec(told) ?? [];
  const [, clicked = ''] = /I tried to click (.*?)\. The page/.exec(told) ?? [];
  return say(label && clicked.includes(`"${label}"`) ? 'GONE' : 'UNCLEAR');
}

/** The last long words are mostly what a message is about. */
function nameChat(conversation: Conversation): Answer {
  const message = lastUserText(conversation).match(/User message: "(.*)"/s)?.[1] ?? '';
  const words = message.replace(/https?:\S+/g, '').match(/\p{L}{4,}/gu) ?? [];
  const title = words.slice(-3).join(' ') || 'A web page';
  return say(title.charAt(0).toUpperCase() + title.slice(1).toLowerCase());
}

function sendExplorer(conversation: Conversation): Answer {
  if (actionsThisTurn(conversation).length === 0) {
    const request = requestOf(conversation);
    const page = addressIn(request) ? undefined : earlierAddress(conversation);
    const prompt = page ? `${request}\nAddress: ${page}` : request;
    return callTool('spawn_agent', { type: 'explorer', label: 'Look around', prompt });
  }
  const { summary } = asRecord(lastToolResult(conversation)?.result);
  return say(typeof summary === 'string' ? summary : `${introduction} The explorer has finished.`);
}

function lookAround(conversation: Conversation): Answer {
  const actions = actionsThisTurn(conversation);
  // Agents must note what a screen shows before they may change it.
  if (actions.at(-1)?.status === 'observation_required' && offersTool('log_observation')(conversation)) {
    return callTool('log_observation', { decision: 'none' });
  }
  const request = requestOf(conversation);
  const url = pageToOpen(conversation);
  if (url && !actions.some(({ name }) => name === 'navigate')) {
    return act(conversation, 'navigate', { url, intent: 'Open the page' });
  }
  const dead = deadButton(conversation, actions.at(-1));
  if (dead && offersTool('report_issue')(conversation)) return reportDead(dead);
  const clicks = actions.filter(
    ({ name, status }) => name === 'click_at' && status !== 'observation_required',
  );
  const tried = clicks.map(({ args }) => args.label);
  const open = ownPartFirst(currentOutline(conversation) ?? '').filter(
    ({ role, name }) => ['link', 'button'].includes(role) && name && !tried.includes(name),
  );
  // What the request names comes first, and may be clicked whatever it is called.
  const next =
    open.find(({ name }) => request.includes(`"${name}"`)) ?? open.find(({ name }) => !leftAlone.test(name));
  if (next && tried.length < clicksATurn) {
    const { name: label, ref } = next;
    return act(conversation, 'click_at', { label, ref, intent: `See what "${label}" does` });
  }
  return finish(conversation, tried.map(String));
}

/** It cannot read pictures, and a phone shows nothing else. */
function scrollDown(conversation: Conversation): Answer {
  const isDone = offersTool('run_complete')(conversation) || actionsThisTurn(conversation).length > 1;
  const swipe = { direction: 'up', intent: 'See what is further down' };
  return isDone ? finish(conversation, []) : act(conversation, 'mobile_swipe', swipe);
}

/** The label of a button that was just clicked, when it is all that the page shows since. */
function deadButton(conversation: Conversation, last?: { name: string; args: Record<string, unknown> }) {
  if (last?.name !== 'click_at') return undefined;
  const { pageSnapshot } = asRecord(lastToolResult(conversation)?.result);
  const changed = outlineElements(String(pageSnapshot)).filter(({ name }) => name);
  const isAlone =
    changed.length === 1 && changed[0]!.role === 'button' && changed[0]!.name === last.args.label;
  return isAlone ? changed[0]!.name : undefined;
}

const reportDead = (label: string): Answer =>
  callTool('report_issue', {
    title: `"${label}" does nothing`,
    description: `The button "${label}" has no effect: nothing on the page changes after a click.`,
    reproSteps: ['Open the page', `Click "${label}"`],
    severity: 'high',
    category: 'logical',
    confidence: 0.9,
  });

/** What every page has in common stands above its heading. */
function ownPartFirst(outline: string): OutlineElement[] {
  const heading = Math.max(outline.search(/^\s*- heading\b/m), 0);
  return [outline.slice(heading), outline.slice(0, heading)].flatMap(outlineElements);
}

const LEFT_OUT = 'Whether its texts, amounts, lists and forms are right: that takes a real model';

function finish(conversation: Conversation, tried: string[]): Answer {
  const names = outlineElements(currentOutline(conversation) ?? '')
    .filter(({ name }) => name)
    .map(({ role, name }) => `${role} "${name}"`);
  const summary = [
    `${introduction} I notice nothing but dead buttons.`,
    tried.length > 0
      ? `I tried to click ${tried.map(name => `"${name}"`).join(', ')}.`
      : 'I clicked nothing.',
    names.length > 0
      ? `The page now shows: ${names.slice(0, 10).join(', ')}.`
      : 'I saw no element with a name.',
  ].join(' ');
  if (offersTool('run_complete')(conversation)) {
    return act(conversation, 'exploration_blocked', {
      stepIndex: 1,
      attempted: summary,
      obstacle:
        'A scripted model can only click on what a step quotes, and look for quoted texts. This plan asks for more.',
      question: 'Which real model shall run this plan? Add its key in the settings.',
    });
  }
  const reported = actionsThisTurn(conversation).some(({ name }) => name === 'assistant_v2_report');
  if (reported || !offersTool('assistant_v2_report')(conversation)) return say(summary);
  // At the top every page has the same. The rest may come from earlier tasks in this browser, such as what is in a cart.
  const top = outlineElements(outlinesIn(conversation)[0] ?? '').find(({ name }) => name);
  const asked = quotedIn(requestOf(conversation));
  const isAllDone = asked.length > 0 && asked.every(label => tried.includes(label));
  return act(conversation, 'assistant_v2_report', {
    status: 'done',
    summary,
    reflection: 'None: this was a script.',
    coverage: [
      {
        area: 'Page',
        tested: tried.length > 0 ? tried.map(label => `A click on "${label}"`) : ['That it opens'],
        notTested: isAllDone ? [] : [LEFT_OUT],
      },
    ],
    draftTestCase: {
      title: 'Look around',
      steps: [
        { type: 'action', text: `Open ${pageToOpen(conversation) ?? 'the page'}` },
        {
          type: 'verify',
          text: 'The page is there',
          criteria: [{ check: `"${top?.name ?? 'the page'}" is on the page`, strict: true }],
        },
      ],
    },
  });
}

/** Calls a tool with those of the arguments that it declares: agents offer it in several forms. */
function act(conversation: Conversation, name: string, args: Record<string, unknown>): Answer {
  const declared = asRecord(conversation.tools.find(tool => tool.name === name)?.schema.properties);
  const given = Object.entries({ ...args, screen: 'Page' }).filter(([key]) => key in declared);
  return callTool(name, Object.fromEntries(given));
}

/** The calls, each with the status of its result. */
function actionsThisTurn(conversation: Conversation) {
  const parts = partsThisTurn(conversation);
  return parts
    .filter(part => part.kind === 'toolCall')
    .map(({ id, name, args }) => {
      const answer = parts.find(part => part.kind === 'toolResult' && part.id === id);
      const status = answer?.kind === 'toolResult' ? asRecord(answer.result).status : undefined;
      return { name, args: asRecord(args), status };
    });
}
