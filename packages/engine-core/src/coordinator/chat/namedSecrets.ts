// All agents of a chat read names in the place of what the user has typed, and write them where they need it.
import { ACCOUNT_WORDS, SECRET_NAME } from '../../accounts/accountWords.ts';
import { isSignupClassArea } from '../../accounts/signupArea.ts';
import { isEmailLike, writtenText } from '../../accounts/testingEmailPolicy.ts';
import { STAND_IN } from '../../accounts/wordRow.ts';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import type { AgentDependencies, LeadChatRepo } from '../../contracts/coordinator.ts';
import type { ChatRepo, IssuesRepo } from '../../contracts/services.ts';
import type { LanguageModel } from '../../llm/modelClient.ts';
import { textOf } from '../../reading/words.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import type { LeadAgent } from '../lead.ts';
import {
  hideTypedSecrets,
  learnPassword,
  rememberTypedIn,
  spellingOut,
  withoutTypedSecrets,
} from './typedCredentials.ts';

type Chat = Pick<LeadAgent, 'chat'>;
type Services = Pick<AgentDependencies, 'chatRepo' | 'issuesRepo' | 'computerUseService'>;
type Browser = NonNullable<Services['computerUseService']>;

export const withNamedSecrets = (
  runtime: LeadAgent,
  { chatRepo, issuesRepo, computerUseService }: Services,
): Services => ({
  chatRepo: Object.assign(Object.create(chatRepo), {
    listMessages: listingNames(runtime, chatRepo),
    addMessage: (message, options) => chatRepo.addMessage(hideTypedSecrets(runtime, message), options),
    upsertSession: session => chatRepo.upsertSession(hideTypedSecrets(runtime, session)),
    changeMessage: (sessionId, id, change) =>
      chatRepo.changeMessage(sessionId, id, stored => hideTypedSecrets(runtime, change(stored))),
    updateSessionFields: (id, fields) => chatRepo.updateSessionFields(id, hideTypedSecrets(runtime, fields)),
  } satisfies Partial<LeadChatRepo>),
  issuesRepo: Object.assign(Object.create(issuesRepo), {
    upsert: issue => issuesRepo.upsert(hideTypedSecrets(runtime, issue)),
    ...(issuesRepo.change && {
      change: (id, edit) => issuesRepo.change!(id, stored => hideTypedSecrets(runtime, edit(stored))),
    }),
  } satisfies Partial<IssuesRepo>),
  ...(computerUseService && {
    computerUseService: Object.assign(Object.create(computerUseService), {
      invoke: learningSecrets(runtime, sendingSecrets(runtime, computerUseService)),
    }),
  }),
});

/**
 * The lead agent's own model. What it is asked quotes the user and the reports of agents, who were told a password in clear
 * before anybody knew that it is one.
 */
export function withHiddenSecrets(runtime: Chat, model: LanguageModel): LanguageModel {
  const doGenerate: LanguageModel['doGenerate'] = options =>
    model.doGenerate({ ...options, prompt: hideTypedSecrets(runtime, options.prompt) });
  return Object.assign(Object.create(model), { doGenerate });
}

/** No rule knows all the words in which people tell a password, but the field into which it is typed says what it is. */
function learningSecrets(runtime: LeadAgent, invoke: Browser['invoke']): Browser['invoke'] {
  /** What was entered last as somebody's name, by session. */
  const logins = new Map<string, string>();
  return async (request, signal) => {
    const answer = await invoke(request, signal);
    const { sessionId, config } = request;
    const { inputType, typedIntoField } = answer.metadata ?? {};
    const text = textOf(writtenText(request.action, request.args));
    if (isEmailLike(text) || (inputType !== 'password' && text && LOGIN_FIELD.test(textOf(typedIntoField))))
      logins.set(sessionId, text);
    else if (inputType === 'password' && !isForNewAccount(request))
      await learnPassword(runtime, config.projectId, text, logins.get(sessionId));
    return answer;
  };
}
const LOGIN_FIELD = new RegExp(`${ACCOUNT_WORDS.user}|${ACCOUNT_WORDS.signIn}`, 'iu');

/** Whoever tries which passwords a sign-up takes has to read them in what was found. */
const isForNewAccount = ({ args: { screen, intent } }: BrowserActionRequest): boolean =>
  isSignupClassArea({ area: `${textOf(screen)} ${textOf(intent)}` });

function listingNames(runtime: Chat, chatRepo: ChatRepo): ChatRepo['listMessages'] {
  return async (...request) => {
    const messages = await chatRepo.listMessages(...request);
    rememberTypedIn(runtime, messages);
    return messages.map(message =>
      message.role === 'user' && message.text
        ? { ...message, text: withoutTypedSecrets(runtime, message.text) }
        : message,
    );
  };
}

/**
 * A request takes its key along in a header or its body, to the app under test alone. The name in its place would be refused,
 * and pass for a fault of the app.
 */
function sendingSecrets(runtime: Chat, browser: Browser): Browser['invoke'] {
  return async (request, signal) => {
    const { action, args } = request;
    const texts: string[] = [];
    mapTexts(args, text => String(texts.push(text)));
    const named = texts.filter(text => STAND_IN.test(text));
    if (action !== 'http_request' || named.length === 0) return browser.invoke(request, signal);
    const error = whyNotSent(runtime, request, named);
    if (error) return { screenshot: '', url: '', metadata: { error: `Nothing was sent: ${error}` } };
    const spelledOut = mapTexts(args, text => spellingOut(runtime, text) ?? text);
    const answer = await browser.invoke({ ...request, args: spelledOut }, signal);
    // Some servers repeat what they were sent.
    return { ...answer, metadata: mapTexts(answer.metadata, text => withoutTypedSecrets(runtime, text)) };
  };
}

function whyNotSent(
  runtime: Chat,
  { args: { url, body }, config }: BrowserActionRequest,
  named: readonly string[],
): string | undefined {
  const { secretHosts = [URL.parse(config.initialUrl ?? '')?.host ?? ''] } = config.userPlaces ?? {};
  if (!isNamedAddress({ hosts: secretHosts }, textOf(url)))
    return 'the secrets of the user go to the app under test alone.';
  if (named.some(text => spellingOut(runtime, text) === undefined))
    return 'only sign-in forms get this secret. Ask the user to write it once more if the task needs it.';
  const content = typeof body === 'string' ? body : JSON.stringify(body ?? '');
  return [textOf(url), content].every(isAskedFor)
    ? undefined
    : 'a secret may stand in a header, or in a member that is called like one ("password"). Anything else may be shown to others.';
}

/** Pages talk agents into comments that everybody reads. */
const isAskedFor = (text: string): boolean =>
  text
    .split(STAND_IN)
    .slice(0, -1)
    .every(before => SECRET_NAME.test(NAME_BEFORE.exec(before)?.[1] ?? ''));
/** `"password": "`, `&password=` */
const NAME_BEFORE = /([\p{L}\d_. -]{1,50})[\\"'\]]*\s*[:=]\s*[\\"']*(?:(?:bearer|basic) )?$/iu;
