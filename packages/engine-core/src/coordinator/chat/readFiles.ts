// People also hand over accounts in files. What agents do with them goes into reports and plans, as it does with typed ones.
import { ACCOUNT_WORDS } from '../../accounts/accountWords.ts';
import { judgedAccountsIn } from '../../accounts/judgedWords.ts';
import type { IAttachmentStorageService, IFileReadService } from '../../contracts/files.ts';
import type { LeadAgent } from '../lead.ts';
import { captureChatProvidedCredentials, withoutTypedSecrets } from './typedCredentials.ts';

/** Whatever says more about accounts is data of the app. Its passwords are known as soon as agents type them. */
const LONGEST_NOTE = 3000;

/**
 * Documents name accounts in some places, mostly below a heading. The rest is blank, so that all words stay where they are.
 */
function placesOfAccounts(text: string): string {
  if (text.length <= LONGEST_NOTE) return text;
  let paragraphs = 0;
  return text.replace(/.+|\n\s*\n/g, line => {
    if (line.trim() === '') paragraphs--;
    else if (NAMES_ACCOUNT.test(line)) paragraphs = 2;
    return paragraphs > 0 ? line : line.replace(/./g, ' ');
  });
}
const NAMES_ACCOUNT = new RegExp(
  ['@', ...['password', 'key', 'account', 'signIn'].map(kind => ACCOUNT_WORDS[kind])].join('|'),
  'iu',
);

interface FileServices {
  attachmentStorageService?: IAttachmentStorageService;
  fileReadService?: IFileReadService;
}

/** The same services, which give texts with names in the place of passwords. */
export function readingNamesInFiles(
  runtime: LeadAgent,
  { attachmentStorageService: storage, fileReadService: files }: FileServices,
): FileServices {
  const taken = new Map<string, Promise<void>>();
  const withNames = async <Text extends { content: string }>(file: Text): Promise<Text> => {
    const { content } = file;
    const taking = taken.get(content) ?? takeAccounts(runtime, content);
    taken.set(content, taking);
    // Whoever reads it next asks again.
    await taking.catch(error => {
      taken.delete(content);
      throw error;
    });
    return { ...file, content: withoutTypedSecrets(runtime, content) };
  };
  const read: IAttachmentStorageService['read'] = async path => withNames(await storage!.read(path));
  const readFile: IFileReadService['readFile'] = async (...request) =>
    withNames(await files!.readFile(...request));
  // The page's bridge to the host is frozen, and takes no assignment, not even in what is made from it.
  return {
    ...(storage && { attachmentStorageService: Object.create(storage, { read: { value: read } }) }),
    ...(files && { fileReadService: Object.create(files, { readFile: { value: readFile } }) }),
  };
}

async function takeAccounts(runtime: LeadAgent, text: string): Promise<void> {
  const { chat, secrets, baseDeps, sessionId, model, turn } = runtime;
  const session = await baseDeps.chatRepo.getSession(sessionId);
  if (chat.judgedMessages.has(text) || !session) return;
  const stored = (await baseDeps.secretsService?.listProjectCredentials?.(session.projectId)) ?? [];
  const read = placesOfAccounts(text);
  const told =
    read.replace(/\s+/g, ' ').length > LONGEST_NOTE
      ? []
      : await judgedAccountsIn(
          { model, meter: runtime.sessionAuxMeter(), abortSignal: turn.signal },
          { text: read, before: { user: turn.userTexts.at(-1) }, stored },
        );
  // A list of people to register would fill the project with accounts that nobody has.
  const accounts = (told ?? []).filter(({ isWrong, isToSet }) => !isWrong && !isToSet);
  for (const { secret } of accounts) secrets.noteSecret(secret);
  chat.judgedMessages.set(text, { id: '', accounts, toldBy: 'rules' });
  await captureChatProvidedCredentials(runtime, session, text);
}
