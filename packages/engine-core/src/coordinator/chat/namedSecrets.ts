// All agents of a chat read names in the place of what the user has typed, and write them where they need it.
import { STAND_IN } from '../../accounts/wordRow.ts';
import type { AgentDependencies } from '../../contracts/coordinator.ts';
import type { ChatRepo } from '../../contracts/services.ts';
import { textOf } from '../../reading/words.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import type { LeadAgent } from '../lead.ts';
import {
  questionAtEndOf,
  rememberTypedSecrets,
  spellingOut,
  withoutTypedSecrets,
} from './typedCredentials.ts';

type Chat = Pick<LeadAgent, 'chat'>;
type Services = Pick<AgentDependencies, 'chatRepo' | 'computerUseService'>;
type Browser = NonNullable<Services['computerUseService']>;

export const withNamedSecrets = (runtime: Chat, { chatRepo, computerUseService }: Services): Services => ({
  chatRepo: Object.assign(Object.create(chatRepo), { listMessages: listingNames(runtime, chatRepo) }),
  ...(computerUseService && {
    computerUseService: Object.assign(Object.create(computerUseService), {
      invoke: sendingSecrets(runtime, computerUseService),
    }),
  }),
});

/** A question stands right before its answer, but for what agents did meanwhile. */
const REACH = 50;

function listingNames(runtime: Chat, chatRepo: ChatRepo): ChatRepo['listMessages'] {
  return async (...request) => {
    const messages = await chatRepo.listMessages(...request);
    return messages.map((message, index) => {
      const { role, text } = message;
      if (role !== 'user' || !text) return message;
      const question = questionAtEndOf(messages.slice(Math.max(0, index - REACH), index));
      rememberTypedSecrets(runtime, text, question);
      return { ...message, text: withoutTypedSecrets(runtime, text) };
    });
  };
}

/**
 * A request takes its key along in a header or its body, to the app under test alone. The name in its place would be refused,
 * and pass for a fault of the app.
 */
function sendingSecrets(runtime: Chat, browser: Browser): Browser['invoke'] {
  return async (request, signal) => {
    const { action, args, config } = request;
    const texts: string[] = [];
    mapTexts(args, text => String(texts.push(text)));
    const named = texts.filter(text => STAND_IN.test(text));
    if (action !== 'http_request' || named.length === 0) return browser.invoke(request, signal);
    const isOwn = ownerOf(args.url) === ownerOf(config.initialUrl);
    if (!isOwn || named.some(text => spellingOut(runtime, text) === undefined)) {
      const error = isOwn
        ? 'Nothing was sent: only sign-in forms get this secret. Ask the user to write it once more if the task needs it.'
        : 'Nothing was sent: the secrets of the user go to the app under test alone.';
      return { screenshot: '', url: '', metadata: { error } };
    }
    const spelledOut = mapTexts(args, text => spellingOut(runtime, text) ?? text);
    const answer = await browser.invoke({ ...request, args: spelledOut }, signal);
    // Some servers repeat what they were sent.
    return { ...answer, metadata: mapTexts(answer.metadata, text => withoutTypedSecrets(runtime, text)) };
  };
}

/** On one machine, each port may belong to somebody else. */
function ownerOf(url: unknown): string {
  const { hostname = '', host = '' } = URL.parse(textOf(url)) ?? {};
  const domain = registrableDomain(hostname);
  return /\.[a-z]/i.test(domain) ? domain : host;
}
