// All agents of a chat read names in the place of what the user has typed, and write them where they need it.
import { SECRET_NAME } from '../../accounts/accountWords.ts';
import { writtenText } from '../../accounts/testingEmailPolicy.ts';
import { STAND_IN, standInFor } from '../../accounts/typedAccounts.ts';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import type {
  AgentDependencies,
  LeadChatRepo,
  LeadIssuesRepo,
  SessionModels,
} from '../../contracts/coordinator.ts';
import type { ChatRepo } from '../../contracts/services.ts';
import type { DiagnosticSink } from '../../contracts/sink.ts';
import { createJudges } from '../../grading/judges/createJudges.ts';
import { keepingTime, keepsTime } from '../../llm/asides.ts';
import type { LanguageModel, ModelCallOptions } from '../../llm/modelClient.ts';
import { textOf } from '../../reading/words.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import type { LeadAgent } from '../lead.ts';
import { isReadBefore, rememberTypedIn } from './judgedWords.ts';
import { isForPassword, learningFromBrowser, learningFromPhones } from './learnedSecrets.ts';
import { readingNamesInFiles } from './readFiles.ts';
import { hideTypedSecrets, spellingOut, withoutTypedSecrets } from './typedCredentials.ts';

type Chat = Pick<LeadAgent, 'chat'>;
type Services = Pick<
  AgentDependencies,
  | 'chatRepo'
  | 'issuesRepo'
  | 'appMapRepo'
  | 'journalRepo'
  | 'memoryRepo'
  | 'testPlanV2Repo'
  | 'computerUseService'
  | 'mobileMcpService'
  | 'model'
  | 'coordinatorModel'
  | 'selectSessionModels'
  | 'blindReader'
  | 'sink'
  | 'attachmentStorageService'
  | 'fileReadService'
>;
type Browser = NonNullable<Services['computerUseService']>;

/** Children and their judges get these from the lead agent, and so ask models that read the same names. */
export const withNamedSecrets = (
  runtime: LeadAgent,
  {
    chatRepo,
    issuesRepo,
    appMapRepo,
    journalRepo,
    memoryRepo,
    testPlanV2Repo,
    computerUseService,
    mobileMcpService,
    selectSessionModels,
    blindReader,
    model,
    coordinatorModel,
    sink,
    ...files
  }: Services,
): Partial<Services> => ({
  sink: withoutSecrets(runtime, sink),
  ...withHiddenSecrets(runtime, { model, coordinatorModel }),
  ...(selectSessionModels && {
    selectSessionModels: async () => withHiddenSecrets(runtime, await selectSessionModels()),
  }),
  ...(blindReader && createJudges(() => runtime.baseDeps.model)),
  chatRepo: Object.assign(Object.create(chatRepo), {
    listMessages: listingNames(runtime, chatRepo),
    addMessage: (message, options) => chatRepo.addMessage(hideTypedSecrets(runtime, message), options),
    upsertSession: session => chatRepo.upsertSession(hideTypedSecrets(runtime, session)),
    changeMessage: (sessionId, id, change) =>
      chatRepo.changeMessage(sessionId, id, stored =>
        stored.role === 'user' ? change(stored) : hideTypedSecrets(runtime, change(stored)),
      ),
    updateSessionFields: (id, fields) => chatRepo.updateSessionFields(id, hideTypedSecrets(runtime, fields)),
  } satisfies Partial<LeadChatRepo>),
  issuesRepo: Object.assign(Object.create(issuesRepo), {
    upsert: issue => issuesRepo.upsert(hideTypedSecrets(runtime, issue)),
    ...(issuesRepo.change && {
      change: (id, edit) => issuesRepo.change!(id, stored => hideTypedSecrets(runtime, edit(stored))),
    }),
    decide: (issue, decision) => issuesRepo.decide(hideTypedSecrets(runtime, issue), decision),
  } satisfies Partial<LeadIssuesRepo>),
  ...(appMapRepo && { appMapRepo: writingNames(runtime, appMapRepo, ['save']) }),
  ...(journalRepo && { journalRepo: writingNames(runtime, journalRepo, ['append']) }),
  memoryRepo: writingNames(runtime, memoryRepo, ['upsert', 'upsertUnique', 'upsertVerified']),
  ...(testPlanV2Repo && { testPlanV2Repo: writingNames(runtime, testPlanV2Repo, ['upsert']) }),
  ...(computerUseService && {
    computerUseService: Object.assign(Object.create(computerUseService), {
      invoke: learningFromBrowser(
        runtime,
        typingByName(runtime, sendingSecrets(runtime, computerUseService)),
      ),
    }),
  }),
  ...(mobileMcpService && { mobileMcpService: learningFromPhones(runtime, mobileMcpService) }),
  ...readingNamesInFiles(runtime, files),
});

/** Agents that have read a password in clear tell it in their reports, from which all kinds of records are made. */
function writingNames<Repo extends object>(runtime: Chat, repo: Repo, methods: (keyof Repo)[]): Repo {
  const written = methods.flatMap(name => {
    const write = repo[name];
    if (typeof write !== 'function') return [];
    return [[name, (...given: unknown[]) => write.apply(repo, hideTypedSecrets(runtime, given))]];
  });
  return Object.assign(Object.create(repo), Object.fromEntries(written));
}

/** Also of what children report, who know less of what the user has typed. */
const withoutSecrets = ({ secrets }: LeadAgent, sink: DiagnosticSink): DiagnosticSink => ({
  emit(event) {
    if (!('screenshotBase64' in event)) return sink.emit(secrets.hideIn(event));
    const { screenshotBase64, ...told } = event;
    sink.emit({ ...secrets.hideIn(told), screenshotBase64 });
  },
  flush: () => sink.flush(),
  destroy: () => sink.destroy(),
});

/**
 * What the models of a chat are asked quotes the user, pages and the reports of agents, who were told a password in clear
 * before anybody knew that it is one.
 */
const withHiddenSecrets = (
  runtime: Chat,
  { model, coordinatorModel, ...others }: SessionModels,
): SessionModels => ({
  ...others,
  model: readingNames(runtime, model),
  ...(coordinatorModel && { coordinatorModel: readingNames(runtime, coordinatorModel) }),
});

function readingNames(runtime: Chat, model: LanguageModel): LanguageModel {
  const doGenerate: LanguageModel['doGenerate'] = options =>
    model.doGenerate({ ...options, prompt: hideInPrompt(runtime, options.prompt) });
  const reading = Object.assign(Object.create(model), { doGenerate });
  return keepsTime(model) ? keepingTime(reading) : reading;
}

/** Providers have sealed the thoughts of their models, and take them back as they were or not at all. */
const hideInPrompt = (runtime: Chat, prompt: ModelCallOptions['prompt']): ModelCallOptions['prompt'] =>
  hideTypedSecrets(
    runtime,
    prompt.map(message => {
      if (message.role !== 'assistant') return message;
      const isWhole = (part: (typeof message.content)[number]) =>
        part.type !== 'reasoning' || withoutTypedSecrets(runtime, part.text) === part.text;
      return message.content.every(isWhole)
        ? message
        : { ...message, content: message.content.filter(isWhole) };
    }),
  );

function listingNames(runtime: LeadAgent, chatRepo: ChatRepo): ChatRepo['listMessages'] {
  return async (...request) => {
    const messages = await chatRepo.listMessages(...request);
    rememberTypedIn(runtime, messages);
    return messages.map(message =>
      message.role === 'user' && message.text
        ? {
            ...message,
            text: withoutTypedSecrets(runtime, message.text, isReadBefore(runtime, message)),
            // Other words stand at their places now.
            ...(message.passwords && { passwords: [] }),
          }
        : message,
    );
  };
}

/** Agents know some from elsewhere. Only the browser's own way to type a stored secret knows where that may go. */
const typingByName =
  (runtime: LeadAgent, invoke: Browser['invoke']): Browser['invoke'] =>
  async (request, signal) => {
    const { action, args, config } = request;
    const text = textOf(writtenText(action, args)).trim();
    if (text === STANDS_FOR_NO_ACCOUNT) {
      const error = `Nothing was typed: "${text}" only tells that a password stood here. Use a stored credential.`;
      return { screenshot: '', url: '', metadata: { error } };
    }
    const credentialName = isForPassword(request) && (await storedAs(runtime, text));
    if (!credentialName) return invoke(request, signal);
    const session = await runtime.baseDeps.chatRepo.getSession(runtime.sessionId);
    const userPlaces = config.userPlaces ?? (session && (await runtime.readUserPlaces(session))) ?? undefined;
    const { text: _text, value: _value, ...others } = args;
    const named = { ...others, credentialName, projectId: config.projectId };
    return invoke(
      { ...request, action: 'type_project_credential_at', args: named, config: { ...config, userPlaces } },
      signal,
    );
  };
const STANDS_FOR_NO_ACCOUNT = standInFor('');

async function storedAs({ baseDeps, sessionId }: LeadAgent, text: string): Promise<string | undefined> {
  const { secretsService, chatRepo } = baseDeps;
  const { projectId = '' } = (await chatRepo.getSession(sessionId).catch(() => null)) ?? {};
  const stored = (await secretsService?.findProjectSecrets?.(projectId, text).catch(() => [])) ?? [];
  return stored.find(({ secret }) => secret === text)?.name;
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
