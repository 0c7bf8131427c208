// What an agent is asked for, among all that the engine tells it besides.
import type { Conversation, Part } from './conversation.ts';

type Message = Conversation['messages'][number];

const textsOf = (parts: readonly Part[]): string[] =>
  parts.flatMap(part => (part.kind === 'text' ? [part.text] : []));

const isResult = (text: string): boolean => /^(?:\[CHILD_RESULT|The user sees these findings)\b/.test(text);

/** It stands in one message with the new request, where no answer came between. */
const isHistory = (text: string): boolean => isResult(text) || text.startsWith('[COMPLETED EARLIER TURN');

/** What comes along with a tool's result is about that result, unless the call ended the turn before. */
function isRequest({ tools }: Conversation, { role, parts }: Message): boolean {
  const texts = textsOf(parts);
  if (role !== 'user' || !parts.some(part => part.kind === 'toolResult'))
    return role === 'user' && texts.length > 0;
  const isLead = tools.some(({ name }) => name === 'spawn_agent');
  return texts.some(text =>
    isLead ? !isHistory(text) && !text.startsWith('[') : /^User(?: request)?:/.test(text),
  );
}

/** What was said and done since the user last wrote something, that message included. */
export const partsThisTurn = (conversation: Conversation): Part[] =>
  conversation.messages
    .slice(conversation.messages.findLastIndex(message => isRequest(conversation, message)))
    .flatMap(({ parts }) => parts);

/** Without what earlier turns were asked for and how they ended. */
function newestRequest(conversation: Conversation): string {
  const message = conversation.messages.findLast(each => isRequest(conversation, each));
  const texts = textsOf(message?.parts ?? []);
  return texts.slice(texts.findLastIndex(isHistory) + 1).join('\n');
}

/** The page at which the agent begins is described behind it. */
const PAGE = /\n(?:\[Auto-navigated to|Current URL|OS): /;

export const requestOf = (conversation: Conversation): string =>
  newestRequest(conversation)
    .split(PAGE)[0]!
    .replace(/^\[(?:Per-turn task scope|User curation context): .*$/gm, '')
    .trim();

const ADDRESS = /https?:\/\/[^\s"'<>)\\\]]*[^\s"'<>)\\\].,;:!?]/g;

export const addressIn = (text: string): string | undefined => text.match(ADDRESS)?.[0];

/** What was asked for, or else where the agent begins. */
export const pageToOpen = (conversation: Conversation): string | undefined =>
  addressIn(newestRequest(conversation));

/** "The same on a phone" is about the page of the test before. */
export const earlierAddress = (conversation: Conversation): string | undefined =>
  conversation.messages
    .filter(message => isRequest(conversation, message))
    .flatMap(({ parts }) => textsOf(parts).filter(text => !isResult(text)))
    .join('\n')
    .match(ADDRESS)
    ?.at(-1);
