/*
 * Puts a step between a text and whoever reads it: accounts in the text are judged by the model
 * and captured first, and only then is the text returned with typed secrets taken out. Readers
 * share the work through `taken`, and `chat.judgedMessages` keeps the outcome by text.
 */
import { judgedAccountsIn } from '../../accounts/judgedWords.ts';
import { withNamesInFiles } from '../../accounts/namesInFiles.ts';
import type { LeadAgent } from '../lead.ts';
import { captureChatProvidedCredentials, withoutTypedSecrets } from './typedCredentials.ts';

type Services = Parameters<typeof withNamesInFiles>[0];

export function readingNamesInFiles(runtime: LeadAgent, services: Services): Services {
  const taken = new Map<string, Promise<void>>();
  return withNamesInFiles(services, async text => {
    const taking = taken.get(text) ?? takeAccounts(runtime, text);
    // Set before the first await, so a second reader of the same text joins this promise and does
    // not start another judgement.
    taken.set(text, taking);
    // Whoever reads it next asks again.
    await taking.catch(error => {
      taken.delete(text);
      throw error;
    });
    return withoutTypedSecrets(runtime, text);
  });
}

async function takeAccounts(runtime: LeadAgent, text: string): Promise<void> {
  const { chat, secrets, baseDeps, sessionId, model, turn } = runtime;
  const session = await baseDeps.chatRepo.getSession(sessionId);
  if (chat.judgedMessages.has(text) || !session) return;
  const stored = (await baseDeps.secretsService?.listProjectCredentials?.(session.projectId)) ?? [];
  const told = await judgedAccountsIn(
    { model, meter: runtime.sessionAuxMeter(), abortSignal: turn.signal },
    { text, before: { user: turn.userTexts.at(-1)?.text }, stored },
  );
  // A list of people to register would fill the project with accounts that nobody has.
  const accounts = told.filter(({ isToSet }) => !isToSet);
  // An account marked as wrong stays in the stored list, but its secret is not noted.
  for (const { secret, isWrong } of accounts) if (!isWrong) secrets.noteSecret(secret);
  chat.judgedMessages.set(text, { id: '', accounts });
  await captureChatProvidedCredentials(runtime, session, text);
}
