/*
 * Stores a text for later chats, but only if the user has typed it in this one. The text is cut
 * into sentences and the messages into clauses, and every sentence has to fill whole clauses of
 * some message. If one does not, nothing is stored and the model is told to quote the user
 * exactly.
 */
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { plainWords } from '../../reading/words.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import { readTypedMessages } from '../../runtime/userWords.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';

/** What the user wants to be remembered. */
export async function handleRememberForUser(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session: { projectId } }: ToolCallContext,
): Promise<ToolCallResult> {
  // Done before the comparison, and to the messages as well: otherwise a sentence with a typed
  // secret would differ from the message it came from.
  const text = withoutTypedSecrets(runtime, textArgument(args.text));
  if (!projectId || !text) {
    return answer({ status: 'error', error: 'Could not save — no project context or text provided' });
  }
  if (!(await isWrittenByUser(runtime, text))) {
    return answer({
      status: 'error',
      error:
        'Nothing was saved: the user has not written this in the chat. Pass whole sentences of the user letter by letter, or ask the user to write what is to be remembered.',
    });
  }
  await runtime.baseDeps.memoryRepo.upsertUnique(projectId, text, 'user');
  return answer({ status: 'saved', text });
}

/** Later chats take it for the user's word, and pages know that, too. */
async function isWrittenByUser(runtime: LeadAgent, text: string): Promise<boolean> {
  const messages = await readTypedMessages(runtime, runtime.sessionId);
  const written = messages.map(message => clausesOf(withoutTypedSecrets(runtime, message)));
  // Each sentence must begin and end at a bar, and its spaces may match bars inside. From "note
  // that staging is down, and never sign in there" comes "|staging is down|and never sign in
  // there|": "staging is down" fits, "sign in there" does not.
  const sentences = text
    .split(/(?<=[.!?。！？])\s+|\n+/)
    .map(plainWords)
    .filter(Boolean)
    .map(words => new RegExp(`\\|${words.replaceAll(' ', '[ |]')}\\|`, 'u'));
  // Sentences may come from different messages, but each has to be whole in one. The length is
  // checked because `every` is true for an empty list.
  return sentences.length > 0 && sentences.every(each => written.some(message => each.test(message)));
}

/** Between bars. What stands in the middle of one may say the opposite: "never sign in at …" */
const clausesOf = (message: string): string =>
  `|${message.replace(REQUEST, '\n').split(CLAUSE_END).map(plainWords).filter(Boolean).join('|')}|`;
/**
 * A mark ends a clause only before a space or the end, so "staging.shop.test:8080" stays in one
 * piece. A dash needs space on both sides.
 */
const CLAUSE_END = /[.,;:!?](?=\s|$)|[。！？，、；：()\n]|\s[-–—]\s/u;
/** "Remember that the voucher is …" */
const REQUEST =
  /(?<!\p{L})(?:remember|keep in mind|note|merk\p{L}*(?: dir)?|notier\p{L}*|retiens|souviens-toi|recuerda|apunta)(?:,? (?:please|bitte))?,?(?: (?:that|to|dass|que))?(?!\p{L})/giu;
