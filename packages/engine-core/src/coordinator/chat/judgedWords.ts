// What the words of a message are that might be secrets. The sentence around them says it, in whatever language, and so a
// model tells that reads the sentence and never the words. It is asked before anybody else reads the message.
import type { ChatMessage } from '@zorvanta/shared-types';
import { z } from 'zod';
import {
  kindOf,
  LONGEST_READ,
  type PossibleSecret,
  possibleSecretsIn,
} from '../../accounts/possibleSecrets.ts';
import { deriveLoginCredentialIdentities, meansAccount } from '../../accounts/projectCredentials.ts';
import { speaksOfAccount, withoutPasswords } from '../../accounts/typedAccounts.ts';
import type { CredentialSummary } from '../../contracts/services.ts';
import { messageOf } from '../../errors/errorText.ts';
import { askForAnswer, quoteForModel } from '../../llm/askForAnswer.ts';
import type { ChatState, JudgedAccount } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';
import { questionAtEndOf, rememberTypedSecrets, withoutTypedSecrets } from './typedCredentials.ts';

/** A question stands right before its answer, but for what agents did meanwhile. */
const REACH = 50;

/** Of a part of the chat: a bare answer says only behind its question what it is. Never fails. */
export async function rememberTypedIn(runtime: LeadAgent, messages: readonly ChatMessage[]): Promise<void> {
  const { judgedMessages, newRequests } = runtime.chat;
  for (const [index, message] of messages.entries()) {
    const { id, role, text, passwords } = message;
    if (role !== 'user' || !text) continue;
    const before = messages.slice(Math.max(0, index - REACH), index);
    if (passwords && !judgedMessages.has(text)) {
      const accounts = passwords.map(({ start, length, ...kept }) => ({
        ...UNKNOWN,
        ...kept,
        start,
        secret: text.slice(start, start + length),
      }));
      judgedMessages.set(text, { id, accounts });
    }
    if ([...newRequests].some(request => request.text === text)) await judgeOnce(runtime, message, before);
    rememberTypedSecrets(runtime, text, questionAtEndOf(before));
  }
}

/** Of a message that has just come. */
export async function tellsSecret(runtime: LeadAgent, text: string): Promise<boolean> {
  // Whoever reads the chat learns what its words are.
  await runtime.baseDeps.chatRepo.listMessages(runtime.sessionId, { withOutlines: false, newest: REACH });
  return withoutTypedSecrets(runtime, text) !== text;
}

const UNKNOWN = { isKey: false, isGuess: false, isWrong: false, isValid: false };

const judging = new WeakMap<ChatState, Map<string, Promise<void>>>();

function judgeOnce(runtime: LeadAgent, message: ChatMessage, before: readonly ChatMessage[]): Promise<void> {
  const known = judging.get(runtime.chat) ?? new Map<string, Promise<void>>();
  judging.set(runtime.chat, known);
  const judged = known.get(message.id) ?? judge(runtime, message, before);
  known.set(message.id, judged);
  return judged;
}

/** "It's kettle now" */
const MOST_CHARS_OF_CORRECTION = 60;

const holdsName = (text: string, names: readonly string[]): boolean =>
  names.some(name => text.toLowerCase().includes(name.toLowerCase()));

const MOST_GAPS = 40;
/** Nobody waits longer: the rules over wordings know the usual ones. */
const TIMEOUT_MS = 5000;

async function judge(
  runtime: LeadAgent,
  { id, text = '' }: ChatMessage,
  before: readonly ChatMessage[],
): Promise<void> {
  const { chat, baseDeps, sessionId } = runtime;
  try {
    const { projectId = '' } = (await baseDeps.chatRepo.getSession(sessionId)) ?? {};
    const stored = (await baseDeps.secretsService?.listProjectCredentials?.(projectId)) ?? [];
    // Some are called "password", and belong to nobody, and "dana (2)" is another password of dana.
    const accounts = stored.filter(
      account => deriveLoginCredentialIdentities([account]).length > 0 && !/ \(\d+\)$/.test(account.name),
    );
    const question = questionAtEndOf(before);
    const names = accounts.flatMap(({ name, login = '' }) => [name, login]).filter(Boolean);
    const { text: last = '' } = before.findLast(({ role }) => role === 'user') ?? {};
    const goesOn = chat.typedSecrets.size > 0 || speaksOfAccount(last);
    const isAboutAccount = (sentence: string) =>
      speaksOfAccount(sentence) ||
      holdsName(sentence, names) ||
      (goesOn && text.length <= MOST_CHARS_OF_CORRECTION);
    if (!goesOn && ![text, question].some(isAboutAccount)) return;
    const words = possibleSecretsIn(text, question, isAboutAccount).filter(
      word => !isName(text, word, accounts),
    );
    if (words.length === 0 || words.length > MOST_GAPS || text.length > LONGEST_READ) return;
    const answer = await askForAnswer({
      model: runtime.model,
      meter: runtime.sessionAuxMeter(),
      abortSignal: AbortSignal.timeout(TIMEOUT_MS),
      timeoutMs: TIMEOUT_MS,
      schema: SCHEMA,
      system: INSTRUCTIONS,
      prompt: describe(runtime, { text, words, before, accounts }),
    });
    const { gaps } = SCHEMA.parse(answer);
    const judged = words.flatMap((word, index) => {
      const told = gaps.find(({ gap }) => gap === index + 1);
      if (!told) throw new Error(`Gap ${index + 1} was left out`);
      return accountOf(runtime, told, word, { text, words, before, accounts }) ?? [];
    });
    chat.judgedMessages.set(text, { id, accounts: withWholePhrases(text, judged) });
  } catch (error) {
    runtime.log('warn', 'CoordinatorRuntime', 'Nobody could tell what the words of a message are', {
      error: messageOf(error),
    });
  }
}

/** "copper" and "kettle" are one password where nothing stands between them. */
function withWholePhrases(text: string, accounts: readonly JudgedAccount[]): JudgedAccount[] {
  const whole: JudgedAccount[] = [];
  for (const account of accounts) {
    const last = whole.at(-1);
    const between = last && text.slice(last.start + last.secret.length, account.start);
    if (last && between?.trim() === '' && !between.includes('\n')) {
      const secret = last.secret + between + account.secret;
      whole.splice(-1, 1, { ...last, login: last.login ?? account.login, secret });
    } else whole.push(account);
  }
  return whole;
}

/** "Log in as admin/customer", but not "as admin/admin" */
function isName(
  text: string,
  { start, secret }: PossibleSecret,
  accounts: readonly CredentialSummary[],
): boolean {
  const isRepeated = /[^\s:/|]*(?=[\s:/|]+$)/.exec(text.slice(0, start))?.[0] === secret;
  return !isRepeated && accounts.some(account => meansAccount(secret, account));
}

// ---- The question

const SENSES = {
  signs_in:
    'a password, PIN or passcode that somebody signs in with now, also when it was just changed, is corrected here, or should work and does not',
  key: 'a key or token that goes with requests to an API',
  basic_auth: 'the password of basic authentication, which a server asks for before it shows any page',
  to_set: 'a password that nobody has yet: the test is to set it, or to register with it',
  doubtful: 'a password of which the test is to find out whether it works, or still works',
  refused: 'a wrong or made-up password, which the app is to refuse or may find too weak',
  other:
    'no password: the name of somebody or something, a word to search for, an order, a code, an amount, a date',
} as const;

const SCHEMA = z.object({
  gaps: z.array(
    z.object({
      gap: z.number().describe('Its number'),
      is: z.enum(Object.keys(SENSES) as [keyof typeof SENSES]),
      whose: z
        .string()
        .nullish()
        .describe(
          'For a password: the login that it belongs to, letter by letter as it is written below, or the number of the gap in which the login stands. Empty when nothing says whose it is.',
        ),
    }),
  ),
});

const INSTRUCTIONS = [
  'Users write to an agent that tests their web or mobile app. In the message below, each word that might be a secret is replaced by a numbered gap, which only tells what the word looked like. Say of every gap what stood there:',
  ...Object.entries(SENSES).map(([sense, meaning]) => `- ${sense}: ${meaning}`),
  'Most gaps may be ordinary words. Judge by the sentence, not by what the word looked like.',
].join('\n');

interface Matter {
  text: string;
  words: readonly PossibleSecret[];
  before: readonly ChatMessage[];
  accounts: readonly CredentialSummary[];
}

const MOST_CHARS = 600;

function describe(runtime: LeadAgent, { text, words, before, accounts }: Matter): string {
  const lastOf = (wanted: ChatMessage['role']) => {
    const { text: last = '' } =
      before.findLast(({ role, childAgent }) => role === wanted && !childAgent) ?? {};
    return quoteForModel(withoutTypedSecrets(runtime, last), MOST_CHARS);
  };
  const told = withoutPasswords(text, words, word => `⟨${words.indexOf(word) + 1}: ${kindOf(word.secret)}⟩`);
  const parts = {
    'Accounts that are stored': accounts
      .map(({ name, login }) => (login && login !== name ? `${login} (called "${name}")` : name))
      .join(', '),
    'The user wrote before': lastOf('user'),
    'The agent said last': lastOf('model'),
    Message: told,
  };
  return Object.entries(parts)
    .flatMap(([heading, part]) => (part ? `${heading}:\n${part}` : []))
    .join('\n\n');
}

// ---- Its answer

/** Nothing for an ordinary word. */
function accountOf(
  { chat }: LeadAgent,
  { is, whose }: z.infer<typeof SCHEMA>['gaps'][number],
  word: PossibleSecret,
  matter: Matter,
): JudgedAccount | undefined {
  if (is === 'other') return undefined;
  const isValid = is === 'signs_in' || is === 'basic_auth';
  const login = isValid ? loginIn(whose ?? '', word, matter) : undefined;
  return {
    ...UNKNOWN,
    start: word.start,
    secret: word.secret,
    ...(login && { login }),
    isKey: is === 'key',
    // One that was right before is no more shown than it was.
    isWrong: is === 'refused' && !chat.typedSecrets.has(word.secret),
    isValid,
    ...(is === 'basic_auth' && { isOfServer: true }),
  };
}

/** A model may make one up. */
function loginIn(
  whose: string,
  word: PossibleSecret,
  { text, words, before, accounts }: Matter,
): string | undefined {
  const name = whose.trim();
  const [, number] = /^(?:gap )?⟨?(\d{1,2})(?:\D.*)?$/i.exec(name) ?? [];
  const gap = number && words[Number(number) - 1];
  if (gap) return gap === word ? undefined : gap.secret;
  const stored = accounts.find(account => meansAccount(name, account));
  if (stored) return stored.login || stored.name;
  const isWritten = [text, ...before.map(message => message.text ?? '')].some(each => each.includes(name));
  return name && isWritten ? name : undefined;
}
