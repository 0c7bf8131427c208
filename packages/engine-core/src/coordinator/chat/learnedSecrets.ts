// No rule knows all the words in which people tell a password, but the field into which it is typed says what it is.
import { ACCOUNT_WORDS, LOGIN_FIELD, SECRET_NAME } from '../../accounts/accountWords.ts';
import { isSignupClassArea } from '../../accounts/signupArea.ts';
import { isEmailLike, writtenText } from '../../accounts/testingEmailPolicy.ts';
import { STAND_IN } from '../../accounts/typedAccounts.ts';
import { readElements } from '../../actions/mobileElements.ts';
import { textInAnswer } from '../../actions/mobileServerCalls.ts';
import { namedSecretsIn } from '../../actions/namedSecrets.ts';
import type { BrowserActionRequest, IComputerUseService } from '../../contracts/browserService.ts';
import type { IMobileMcpService, MobileMcpToolResult, ScreenElement } from '../../contracts/mobileService.ts';
import { textOf } from '../../reading/words.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import type { LeadAgent } from '../lead.ts';
import { learnPassword } from './typedCredentials.ts';

/**
 * `replace` needs the `g` flag to take out every name in a text. It is a separate expression
 * because `test` on one with that flag would start from where the last match ended.
 */
const NAMES = new RegExp(STAND_IN, 'g');

/** Of the sessions of one chat. */
class TypedLogins {
  readonly #runtime: LeadAgent;
  /** What was entered last as somebody's name. */
  readonly #logins = new Map<string, string>();

  constructor(runtime: LeadAgent) {
    this.#runtime = runtime;
  }

  /**
   * Pairs a password with the login typed before it in the same session, so calls have to come in
   * the order of typing. A login is only remembered; a password goes to `learnPassword` at once,
   * with `undefined` if no login came first. Other text leaves no trace.
   */
  async note(sessionId: string, text: string, field: { name: string; isSecret: boolean }): Promise<void> {
    // A name that stands for a secret is not the secret itself, and must not be learned as one.
    if (!text || STAND_IN.test(text)) return;
    // This comes before the check for a secret, so an email address counts as a login even when it
    // was typed into a password field.
    if (isEmailLike(text) || (!field.isSecret && LOGIN_FIELD.test(field.name)))
      this.#logins.set(sessionId, text);
    else if (field.isSecret) await learnPassword(this.#runtime, text, this.#logins.get(sessionId));
  }
}

/**
 * Learns at two moments: before the call, what the agent itself calls a password or sends in a
 * request, and after it, what the page shows to have gone into a password field. The logins live
 * as long as the returned function, kept apart by session.
 */
export function learningFromBrowser(
  runtime: LeadAgent,
  invoke: IComputerUseService['invoke'],
): IComputerUseService['invoke'] {
  const typed = new TypedLogins(runtime);
  return async (request, signal) => {
    const { sessionId, action, args } = request;
    const text = textOf(writtenText(action, args));
    // Names are taken out first, lest the search below find one of them in the place of a secret.
    const withoutNames = () => mapTexts(args, each => each.replace(NAMES, ''));
    const sent = action === 'http_request' ? namedSecretsIn(JSON.stringify(withoutNames())) : [];
    // Known before it is typed, it goes only where a stored one may go.
    const isToldSecret = isForPassword(request);
    // The scheme is no part of the secret: "Bearer abc123" is learned as "abc123". There is no
    // field to name here, so `isSecret` alone decides, unless the text looks like an email
    // address.
    for (const secret of isToldSecret ? [text, ...sent] : sent)
      await typed.note(sessionId, secret.replace(/^(?:bearer|basic) /i, ''), { name: '', isSecret: true });
    const answer = await invoke(request, signal);
    const { inputType, typedIntoField } = answer.metadata ?? {};
    const isSecret = inputType === 'password';
    // What was told as a password has been noted above already. A password field of a sign-up is
    // left out, but a login typed there still gets through to `note`.
    if (isToldSecret || (isSecret && isForNewAccount(request))) return answer;
    await typed.note(sessionId, text, { name: textOf(typedIntoField), isSecret });
    return answer;
  };
}

/** As the agent says. */
export const isForPassword = (request: BrowserActionRequest): boolean =>
  PASSWORD.test(textOf(request.args.label || request.args.intent)) && !isForNewAccount(request);
const PASSWORD = new RegExp(ACCOUNT_WORDS.password, 'iu');

/** Whoever tries which passwords a sign-up takes has to read them in what was found. */
const isForNewAccount = ({ args: { screen, intent } }: BrowserActionRequest): boolean =>
  isSignupClassArea({ area: `${textOf(screen)} ${textOf(intent)}` });

/** Phones tell nothing of a field but what it is called, and that it shows dots. */
export function learningFromPhones(runtime: LeadAgent, phones: IMobileMcpService): IMobileMcpService {
  const typed = new TypedLogins(runtime);
  /** By session, as it was told last. */
  const screens = new Map<string, ScreenElement[]>();
  // What was typed last in each session. It waits here until a list of the screen shows whether it
  // turned into dots.
  const texts = new Map<string, string>();
  // Typing is judged by the name of the focused field, and a later list of the screen by its dots.
  // Any other tool is passed on and teaches nothing.
  const callTool: IMobileMcpService['callTool'] = async (sessionId, name, args, signal) => {
    const isTyping = name === 'mobile_type_keys';
    const text = textOf(args.text);
    // Has to come before the call, or the phone would get the name as literal text.
    if (isTyping && STAND_IN.test(text)) {
      const error = 'Nothing was typed: this is the name of a secret. Type it with "mobile_type_credential".';
      return { content: [{ type: 'text', text: error }], isError: true };
    }
    const answer = await phones.callTool(sessionId, name, args, signal);
    if (isTyping) texts.set(sessionId, text);
    else if (name === 'mobile_list_elements_on_screen') screens.set(sessionId, elementsIn(answer));
    else return answer;
    const screen = screens.get(sessionId) ?? [];
    const last = texts.get(sessionId) ?? '';
    // The focus is known from the last list, taken before this typing. If there was none, the
    // field has no name, and the dots in the next list can still give the password away.
    const field = isTyping ? nameOf(screen.find(({ focused }) => focused)) : '';
    const isSecret = isTyping ? SECRET_NAME.test(field) : screen.some(element => isHidden(element, last));
    // The text is kept when no dots are seen, so that a later list may still match it.
    if (!isTyping && !isSecret) return answer;
    // Each typed text is matched once. Otherwise every further list of the same screen would teach
    // it again.
    if (!isTyping) texts.delete(sessionId);
    // Two password fields mean a new password, which is not learned. A login typed on such a
    // screen is still remembered.
    if (!(isSecret && asksTwice(screen))) await typed.note(sessionId, last, { name: field, isSecret });
    return answer;
  };
  // The other methods are inherited from `phones`, which itself stays unchanged.
  return Object.assign(Object.create(phones), { callTool });
}

function elementsIn(answer: MobileMcpToolResult): ScreenElement[] {
  try {
    return readElements(textInAnswer(answer) ?? '');
  } catch {
    // An answer that cannot be read counts as an empty screen and takes the place of the old one,
    // so no outdated focus is used.
    return [];
  }
}

const nameOf = ({ label, name, text }: ScreenElement = {}): string => label || name || text || '';

/**
 * "hunter2" matches an element that shows exactly seven dots. At least one dot is needed, so an
 * empty `typed` never matches an empty field.
 */
const isHidden = ({ text, value }: ScreenElement, typed: string): boolean =>
  [text, value].some(shown => shown?.length === typed.length && /^[•*●]+$/.test(shown));

/** For a new password, as sign-ups do. */
const asksTwice = (screen: readonly ScreenElement[]): boolean =>
  screen.filter(element => /Edit|TextField/.test(element.type ?? '') && SECRET_NAME.test(nameOf(element)))
    .length > 1;
