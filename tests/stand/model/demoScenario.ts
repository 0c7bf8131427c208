import { type Answer, callTool, say } from './answers.ts';
import type { Conversation } from './conversation.ts';
import { asRecord } from './json.ts';
import { currentOutline, outlineElements } from './outline.ts';
import { byRole, lastToolResult, lastUserText, offersTool, systemSays, userSays } from './scenarios.ts';

/**
 * For people who try the product by hand without a key. It clicks around a little and tells what it saw,
 * but it understands nothing, says so, and never gives a verdict.
 */
export const demoScenario = byRole({
  classifier: { when: systemSays("Classify the user's latest message"), answer: classify },
  judge: { when: userSays('WRAP_UP'), answer: () => say('CONTINUE') },
  coordinator: { when: offersTool('spawn_agent'), answer: sendExplorer },
  agent: { when: offersTool('click_at'), answer: lookAround },
  chat: { answer: chat },
});

const introduction = 'I am the scripted model of the test stand, not a real language model.';
const clicksATurn = 3;
const leftAlone = /log ?out|sign ?out|delete|remove|pay|order|buy|submit|cancel/i;

function chat(conversation: Conversation): Answer {
  const said = lastUserText(conversation).trim().slice(0, 200);
  return say(
    `${introduction} You wrote: "${said}". Give me the address of a page to test, and I will click around on it.`,
  );
}

function classify(conversation: Conversation): Answer {
  const message = lastUserText(conversation).split('Message:').at(-1) ?? '';
  const isTask = /https?:\/\/|\b(test|check|verify|explore|open|click)\b/i.test(message);
  return say(isTask ? 'QA_TASK_SPECIFIC' : 'CAPABILITY_QUESTION');
}

function sendExplorer(conversation: Conversation): Answer {
  if (actionsThisTurn(conversation).length === 0) {
    const prompt = lastUserText(conversation);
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
  const [url] = /https?:\/\/[^\s"'<>)]+/.exec(lastUserText(conversation)) ?? [];
  if (url && !actions.some(({ name }) => name === 'navigate')) {
    return act(conversation, 'navigate', { url, intent: 'Open the page' });
  }
  const clicks = actions.filter(
    ({ name, status }) => name === 'click_at' && status !== 'observation_required',
  );
  const tried = clicks.map(({ args }) => args.label);
  const next = outlineElements(currentOutline(conversation) ?? '').find(
    ({ role, name }) =>
      ['link', 'button'].includes(role) && name && !tried.includes(name) && !leftAlone.test(name),
  );
  if (next && tried.length < clicksATurn) {
    const { name: label, ref } = next;
    return act(conversation, 'click_at', { label, ref, intent: `See what "${label}" does` });
  }
  return finish(conversation, tried.map(String));
}

function finish(conversation: Conversation, tried: string[]): Answer {
  const names = outlineElements(currentOutline(conversation) ?? '')
    .filter(({ name }) => name)
    .map(({ role, name }) => `${role} "${name}"`);
  const summary = [
    `${introduction} I judged nothing.`,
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
      obstacle: 'A scripted model cannot judge the steps of a test plan.',
      question: 'Which real model shall run this plan? Add its key in the settings.',
    });
  }
  const reported = actionsThisTurn(conversation).some(({ name }) => name === 'assistant_v2_report');
  if (reported || !offersTool('assistant_v2_report')(conversation)) return say(summary);
  return act(conversation, 'assistant_v2_report', {
    status: 'done',
    summary,
    reflection: 'None: this was a script.',
  });
}

/** Calls a tool with those of the arguments that it declares: agents offer it in several forms. */
function act(conversation: Conversation, name: string, args: Record<string, unknown>): Answer {
  const declared = asRecord(conversation.tools.find(tool => tool.name === name)?.schema.properties);
  const given = Object.entries({ ...args, screen: 'Page' }).filter(([key]) => key in declared);
  return callTool(name, Object.fromEntries(given));
}

/** The calls since the user last wrote something, each with the status of its result. */
function actionsThisTurn({ messages }: Conversation) {
  const begin = messages.findLastIndex(
    ({ role, parts }) => role === 'user' && parts.some(part => part.kind === 'text'),
  );
  const parts = messages.slice(begin).flatMap(message => message.parts);
  return parts
    .filter(part => part.kind === 'toolCall')
    .map(({ id, name, args }) => {
      const answer = parts.find(part => part.kind === 'toolResult' && part.id === id);
      const status = answer?.kind === 'toolResult' ? asRecord(answer.result).status : undefined;
      return { name, args: asRecord(args), status };
    });
}
