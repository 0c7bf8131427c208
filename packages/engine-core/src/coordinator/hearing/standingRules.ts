// "Never order anything, it is the live shop" is said once. It holds for that app, and so also in the next chat, until the
// user takes it back.
import type { ProjectMemoryItem } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { ends, plainWords } from '../../reading/words.ts';
import { addressesIn } from '../../scope/addressesInText.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { PlaceMeant } from './placesMeant.ts';
import { isSameSite } from './targetAddress.ts';
import type { Incoming } from './wish.ts';

/** For whoever reads a message anyway. */
export const askForRule = (hasNotes: boolean): string =>
  `Last of all, behind any token, add ALWAYS and the user's own words, letter by letter, if the message forbids agents something, or warns them, for whenever this product is tested: it says "never" or "always", or its reason stays true, such as a live shop or real customers. "ALWAYS never order anything, it is the live shop", "ALWAYS careful, those are real customers". None of that is what is said of this test alone ("but place no order", "only look", "as a guest"), ${hasNotes ? 'what a note of the user says already, ' : ''}and what the message allows or tells of the product ("the total never updates").`;

export interface StandingRule {
  /** What has to be heeded whenever this app is tested, as the user has put it. Empty where the model leaves that out. */
  standingRule?: string;
  /** Which of the notes that the model was shown do not hold any more. */
  takenBack?: readonly number[];
}

/** Small models add more tokens behind it. */
const RULE = /\bALWAYS\b["“„:\s]*(.*?)["”“\s]*(?=\s[A-Z]+_[A-Z\d_]+|\n|$)/s;

/** Some models name every token, and say so of those that do not apply. */
const NO_RULE = /^\W*(?:none|nothing|n\/a)\W*$/i;
const TAKEN_BACK = /\bTAKES_BACK_(\d+)\b(?!\s?[:=(–-]\s?(?:no|none|not|n\/a|false)\b)/gi;

/** `text` is the rest of the answer: the user's words are no tokens. */
export function readRule(answer: string): StandingRule & { text: string } {
  const [rule = '', standingRule] = RULE.exec(answer) ?? [];
  const text = answer.replace(rule, ' ');
  const takenBack = Array.from(text.matchAll(TAKEN_BACK), ([, number]) => Number(number));
  return {
    text,
    ...(standingRule !== undefined && !NO_RULE.test(standingRule) && { standingRule }),
    ...(takenBack.length > 0 && { takenBack }),
  };
}

type Heard = Pick<Incoming, 'runtime' | 'session' | 'text'>;

/**
 * What a message can take back. Whether a note of somebody else still holds only they know, what was noted of another place
 * nobody means who writes about this one, and a long text says more than what is over.
 */
export async function ownNotes({ runtime, session }: Omit<Heard, 'text'>): Promise<ProjectMemoryItem[]> {
  if (runtime.turn.notes.length === 0) return [];
  const { memoryRepo, authorship } = runtime.baseDeps;
  const { projectId, config } = session;
  const isHere = (text: string) => {
    const places = addressesIn(text);
    return places.length === 0 || places.some(place => isSameSite(place, config.initialUrl));
  };
  try {
    const all = await memoryRepo.list(projectId);
    const notes = all.filter(
      ({ source, text }) => source === 'user' && text.length <= MOST_CHARS && isHere(text),
    );
    if (notes.length === 0 || !(await authorship?.isShared(projectId))) return notes.slice(0, MOST_NOTES);
    const texts = notes.map(({ text }) => text);
    const written = new Set(await authorship!.writtenAmong(projectId, texts));
    return notes.filter(({ text }) => written.has(text)).slice(0, MOST_NOTES);
  } catch {
    return [];
  }
}
const MOST_NOTES = 30;

/** For the model that reads the message. Empty without any. */
export function describeNotes(
  { runtime }: Pick<Heard, 'runtime'>,
  notes: readonly ProjectMemoryItem[],
): string {
  if (notes.length === 0) return '';
  const texts = notes.map(({ text }, index) => `TAKES_BACK_${index}: ${withoutTypedSecrets(runtime, text)}`);
  return [...texts, WHEN_TAKEN_BACK].join('\n');
}
const WHEN_TAKEN_BACK = `All that matters of this list is whether the message ends one of them for all later tests, too: its reason is gone ("this is our demo shop now, you may place orders"), or agents need not heed it any more. Then add its token. Add none for what the message allows once ("you may order this time", "yes, place it") or elsewhere ("on staging you may order"), nor for a note that also says something else.`;

/** Never fails. */
export async function heedRules(
  message: Heard,
  read: StandingRule & PlaceMeant,
  notes: readonly ProjectMemoryItem[],
  isAboutApp = true,
): Promise<void> {
  // "Test staging, there you may order" leaves the live shop as it is, and "from now on in production again" does not.
  const isMeant = ({ text }: ProjectMemoryItem) =>
    isAboutApp || addressesIn(text).some(url => isSameSite(url, read.testsAt));
  const takenBack = notes.filter((note, index) => read.takenBack?.includes(index) && isMeant(note));
  for (const note of takenBack) await forgetRule(message, note);
  await keepStandingRule(message, read, isAboutApp);
}

async function forgetRule({ runtime }: Heard, note: ProjectMemoryItem): Promise<void> {
  const text = withoutTypedSecrets(runtime, note.text);
  try {
    await runtime.baseDeps.memoryRepo.delete(note.id);
    const { turn } = runtime;
    turn.notes = turn.notes.filter(each => each !== text);
    await postModelMessage(runtime, {
      text: `This does not hold for later tests any more, and I have deleted it from the project's memory. If it still holds, please write it again: "${text}"`,
      actionArgs: { forgottenNote: note },
    });
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('error', 'CoordinatorRuntime', 'A rule that was taken back still holds', details);
  }
}

/** All agents of the project read its memory, those of saved plans included. */
async function keepStandingRule(
  { runtime, session, text }: Heard,
  { standingRule: quoted, testsAt, forbidden }: StandingRule & PlaceMeant,
  isAboutApp: boolean,
): Promise<void> {
  if (quoted === undefined) return;
  // A model that changes the words may have lost a "not".
  const isOwn = quoted !== '' && plainWords(text).includes(plainWords(quoted));
  const rule = isOwn ? quoted : ends(text, MOST_CHARS);
  const { protocol = '', origin, host } = URL.parse(session.config.initialUrl ?? '') ?? {};
  const { secretHosts = [] } = await runtime.readUserPlaces(session);
  // A note is the user's word, and somebody else may have given the project this address.
  const isOfPlace =
    isAboutApp && protocol.startsWith('http') && isNamedAddress({ hosts: secretHosts }, `${origin}`);
  // "Always use staging, never production" does not tell the next chat where these are, and "never order" moves no test.
  const isLeft = testsAt && forbidden?.some(url => isSameSite(url, session.config.initialUrl));
  const places = isLeft
    ? ` (said when one test went to ${URL.parse(testsAt)?.origin} instead of ${origin})`
    : '';
  const note = isOfPlace ? `${origin} – ${rule}` : `${rule}${places}`;
  try {
    const kept = await runtime.baseDeps.memoryRepo.upsertUnique(session.projectId, note, 'user');
    if (kept.updatedAt > kept.createdAt) return;
    await postModelMessage(runtime, {
      text: `For all later tests${isOfPlace ? ` of ${host}` : ''} I keep what you said, until you delete it in the project's settings under "Project memory": "${rule}"`,
      actionArgs: { keptNote: kept.id },
    });
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('error', 'CoordinatorRuntime', 'A rule for all tests was not kept', details);
  }
}
const MOST_CHARS = 600;
