// Words that may be passwords, and nobody has told whether they are. Until somebody does, agents read a name in the place of
// each, which they can use like the word itself.
import type { PossibleSecret } from '../../accounts/possibleSecrets.ts';
import { freeName } from '../../accounts/projectCredentials.ts';
import type { JudgedAccount } from '../../accounts/typedAccounts.ts';
import type { IComputerUseService } from '../../contracts/browserService.ts';
import type { IMobileMcpService } from '../../contracts/mobileService.ts';
import { messageOf } from '../../errors/errorText.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import type { LeadAgent } from '../lead.ts';
import { isUnread, replaceUnread, UNREAD_WORD } from './heldAccounts.ts';
import { OF_NOBODY } from './typedCredentials.ts';

type Chat = Pick<LeadAgent, 'chat'>;

type Place = Pick<PossibleSecret, 'start' | 'secret'>;

export const overlap = (one: Place, other: Place): boolean =>
  one.start < other.start + other.secret.length && other.start < one.start + one.secret.length;

/** Without those that are a part of a known password. Without mere rare words, nobody would understand the message. */
export function holdBack(
  { chat: { heldAccounts } }: Chat,
  words: readonly PossibleSecret[],
  known: readonly JudgedAccount[],
): JudgedAccount[] {
  return words.flatMap(word => {
    if (word.isMerelyRare || known.some(other => overlap(word, other))) return [];
    const held = Array.from(heldAccounts, ([name, secret]) => ({ name, secret }));
    const account = held.find(({ secret }) => secret === word.secret)?.name ?? freeName(UNREAD_WORD, held);
    heldAccounts.set(account, word.secret);
    return { ...OF_NOBODY, ...word, isValid: false, account };
  });
}

const spellOut = <Args>({ chat }: Chat, args: Args): Args =>
  mapTexts(args, text => replaceUnread(text, chat.heldAccounts, word => word));

export const usingUnreadWords =
  (runtime: Chat, invoke: IComputerUseService['invoke']): IComputerUseService['invoke'] =>
  (request, signal) => {
    const { credentialName, projectId: _, ...args } = request.args;
    const word = isUnread(String(credentialName)) && runtime.chat.heldAccounts.get(String(credentialName));
    // Without a target it is for the only password field.
    const isAimed = [args.label, args.ref, args.x].some(Boolean);
    if (word && isAimed)
      return invoke({ ...request, action: 'type_text_at', args: { ...args, text: word } }, signal);
    // Requests go anywhere, and take secrets along to the app alone.
    const isTyped = request.action !== 'http_request';
    return invoke(isTyped ? { ...request, args: spellOut(runtime, request.args) } : request, signal);
  };

/** The host of phones looks first whether a secret may go there, and then misses those that are not stored. */
export const usingUnreadWordsOnPhones = (runtime: Chat, phones: IMobileMcpService): IMobileMcpService =>
  Object.assign(Object.create(phones), {
    async callTool(sessionId, name, args, signal) {
      const { credentialName, submit } = args;
      const word = name === 'mobile_type_credential' && runtime.chat.heldAccounts.get(String(credentialName));
      try {
        return await phones.callTool(sessionId, name, spellOut(runtime, args), signal);
      } catch (error) {
        if (!word || !messageOf(error).includes('Credential not found')) throw error;
        return phones.callTool(sessionId, 'mobile_type_keys', { text: word, submit, replace: true }, signal);
      }
    },
  } satisfies Pick<IMobileMcpService, 'callTool'>);
