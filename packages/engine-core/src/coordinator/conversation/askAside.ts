import { messageOf } from '../../errors/errorText.ts';
import { askForText, type SmallQuestion } from '../../llm/askForAnswer.ts';
import type { LeadAgent } from '../lead.ts';

/** One small question outside of the conversation. Empty without an answer; throws only what ends the turn. */
export async function askAside(
  runtime: LeadAgent,
  purpose: string,
  question: Omit<SmallQuestion, 'model' | 'abortSignal' | 'meter'>,
  endsTurn: (error: unknown) => boolean = () => false,
): Promise<string> {
  const { model, turn } = runtime;
  const ownCall = { model, abortSignal: turn.signal, meter: runtime.sessionAuxMeter() };
  try {
    return (await askForText({ ...question, ...ownCall })).trim();
  } catch (error) {
    turn.signal.throwIfAborted();
    if (endsTurn(error)) throw error;
    runtime.log('error', 'CoordinatorRuntime', `${purpose} failed`, { error: messageOf(error) });
    return '';
  }
}
