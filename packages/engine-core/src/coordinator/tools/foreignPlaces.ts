import type { ChatSession, PlanStep } from '@zorvanta/shared-types';
import { classifyHost } from '../../errors/preflightErrors.ts';
import { isNamedAddress, isNamedFile, placesIn } from '../../scope/userPlaces.ts';
import type { LeadAgent } from '../lead.ts';

const LOCAL_FILE =
  /(?:file:\/\/|~[\\/]|(?<![\p{L}\p{N}])[a-z]:[\\/]|(?<![\p{L}\p{N}.:/])\/(?:home|users|root)\/)[^"'“”\n]*?\.[a-z\d]{1,5}(?![\p{L}\p{N}\\/.])/giu;

/**
 * What a plan names counts as the user's own word when it runs. So an agent that writes one cannot put in files or servers
 * of the user's machine that only a page has named.
 */
export async function refuseForeignPlaces(
  runtime: LeadAgent,
  session: ChatSession,
  steps: readonly PlanStep[],
): Promise<string | undefined> {
  const texts = steps.flatMap(({ text, verbatimInput = '' }) => [text, verbatimInput]);
  const files = texts.flatMap(text => text.match(LOCAL_FILE) ?? []);
  const { hosts } = placesIn(texts);
  if (files.length + hosts.length === 0) return undefined;
  // This also keeps for the plan's runs where the user wants agents to sign in.
  const places = await runtime.readUserPlaces(session);
  const servers = hosts.filter(host => classifyHost(URL.parse(`http://${host}`)?.hostname ?? '.'));
  const app = URL.parse(session.config.initialUrl ?? '')?.hostname;
  const foreign =
    files.find(file => !isNamedFile(places, file)) ??
    servers.find(
      host => URL.parse(`http://${host}`)!.hostname !== app && !isNamedAddress(places, `http://${host}`),
    );
  return (
    foreign &&
    `Nothing was saved: the user has not named ${foreign}. Leave it out, or ask the user whether the plan needs it.`
  );
}
