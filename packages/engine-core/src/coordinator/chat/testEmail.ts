import type { LeadAgent } from '../lead.ts';

/** The address that the user wants agents to sign up with, in place of the session's own. */
export async function setUserProvidedTestEmail(runtime: LeadAgent, email: string): Promise<void> {
  const { sessionId, baseDeps } = runtime;
  const userProvidedTestEmail = email.trim().toLowerCase();
  const session = await baseDeps.chatRepo.getSession(sessionId);
  if (!session || !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(userProvidedTestEmail)) return;
  const config = { ...session.config, userProvidedTestEmail, testingEmailPolicy: undefined };
  await baseDeps.chatRepo.updateSessionFields(sessionId, { config });
  const details = { email: userProvidedTestEmail };
  runtime.log('info', 'CoordinatorRuntime', 'user provided test email override', details);
}
