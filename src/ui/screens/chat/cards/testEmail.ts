import { getAgentOrchestrator } from '@zorvanta/platform';

export const isEmailAddress = (text: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);

/** Lets agents sign up with the user's own address. Without it they take one of theirs, so a failure stops nothing. */
export async function offerTestEmail(sessionId: string, email: string): Promise<void> {
  try {
    await getAgentOrchestrator()?.getExistingAgent(sessionId)?.setUserProvidedTestEmail?.(email);
  } catch (error) {
    console.error('[cards] The agent did not take the test email:', error);
  }
}
