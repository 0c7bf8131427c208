import type { Answer, Scenario } from './answers.ts';
import type { Conversation, ToolResultPart } from './conversation.ts';

export type Predicate = (conversation: Conversation) => boolean;

export interface Role {
  /** Is this request for the role? Absent: it takes what the roles before it left. */
  when?: Predicate;
  answer: Scenario;
}

/**
 * Answers several model roles (an agent, its judge, a classifier) in one scenario. The first role whose
 * `when` holds gets the request; `earlierRequests` counts the requests of that role only.
 */
export function byRole(roles: Record<string, Role>): Scenario {
  const answered = new Map<string, number>();
  return conversation => {
    const match = Object.entries(roles).find(([, role]) => role.when?.(conversation) ?? true);
    if (!match) {
      const system = conversation.system.slice(0, 80);
      const tools = conversation.tools.map(tool => tool.name).join(', ') || 'none';
      throw new Error(
        `No role of ${Object.keys(roles).join(', ')} takes a request with system text "${system}" and tools: ${tools}.`,
      );
    }
    const [name, role] = match;
    const earlierRequests = answered.get(name) ?? 0;
    answered.set(name, earlierRequests + 1);
    return role.answer({ ...conversation, earlierRequests });
  };
}

/** Gives the answers one after the other; a request beyond the last one is an error. */
export function inOrder(...answers: (Answer | Scenario)[]): Scenario {
  let next = 0;
  return conversation => {
    const answer = answers[next++];
    if (answer === undefined)
      throw new Error(`The scenario has ${answers.length} answers, this is request ${next}.`);
    return typeof answer === 'function' ? answer(conversation) : answer;
  };
}

export const offersTool =
  (name: string): Predicate =>
  conversation =>
    conversation.tools.some(tool => tool.name === name);

export const offersNoTools: Predicate = conversation => conversation.tools.length === 0;

export const systemSays =
  (text: string): Predicate =>
  conversation =>
    conversation.system.includes(text);

export const userSays =
  (text: string): Predicate =>
  conversation =>
    lastUserText(conversation).includes(text);

/** The result of the newest tool call that was answered, if any. */
export function lastToolResult(conversation: Conversation): ToolResultPart | undefined {
  return conversation.messages
    .flatMap(message => message.parts)
    .findLast((part): part is ToolResultPart => part.kind === 'toolResult');
}

/** The texts of the newest user message that holds any. */
export function lastUserText({ messages }: Pick<Conversation, 'messages'>): string {
  const texts = messages
    .filter(message => message.role === 'user')
    .map(message => message.parts.flatMap(part => (part.kind === 'text' ? [part.text] : [])).join('\n'));
  return texts.findLast(text => text !== '') ?? '';
}
