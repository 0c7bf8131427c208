// The app has sent a verification mail, and it is not there yet.
import type { ChatSession } from '@zorvanta/shared-types';
import {
  EMAIL_WAIT_QUESTION_OPTIONS,
  emailWaitRetryAttempts,
  emailWaitRetryMs,
  formatWaitDuration,
} from '../../accounts/emailWaitResumePolicy.ts';
import { getTestingEmailPolicy } from '../../accounts/testingEmailPolicy.ts';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import type { InboxEmail } from '../../contracts/services.ts';
import { messageOf } from '../../errors/errorText.ts';
import { pause, unlessAborted } from '../../ground/abort.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import type { LeadAgent } from '../lead.ts';
import { askUser, continueTask, type ResumeOutcome } from './continueTask.ts';

/**
 * Polls the testing inbox and hands the task to `continueTask` with the first mail that turns up.
 * Each attempt pauses first and reads afterwards, so even a mail that is already there is seen
 * only after one interval. When there is no inbox, no mail, or no progress after a mail, the user
 * gets a question instead, and the result is "done". The questions asked before `continueTask`
 * runs leave the wait untouched, so the next reply can start the whole round again.
 */
export async function resumeEmailWait(
  runtime: LeadAgent,
  session: ChatSession,
  wait: ResumableWaitPause,
): Promise<ResumeOutcome> {
  const policy = getTestingEmailPolicy(session.config);
  // This question comes without options, since waiting longer helps nobody here: the user has to
  // type the link or the code.
  if (!policy?.canCheckInbox || !runtime.baseDeps.emailService) {
    return askUser(runtime, session, NO_INBOX);
  }
  const ask = (question: string) => askUser(runtime, session, question, EMAIL_WAIT_QUESTION_OPTIONS);
  const interval = emailWaitRetryMs();
  const attempts = emailWaitRetryAttempts();
  const each = formatWaitDuration(interval);
  let emails: InboxEmail[] | undefined;
  for (let attempt = 1; attempt <= attempts; attempt += 1) {
    const place = `attempt ${attempt} of ${attempts}`;
    const text = `Waiting ${each} for the verification email, then checking the inbox (${place})…`;
    await postModelMessage(runtime, { text });
    await pause(interval, runtime.turn.signal);
    // Each attempt overwrites the last one. After the loop, undefined therefore means that the
    // final read failed, while an empty list means that it worked and found nothing, whatever
    // happened earlier.
    emails = await readInbox(runtime, policy.canonicalEmail);
    if (!emails?.length) continue;

    // Counts the pauses alone, not the time that reading took: a mail found on attempt 2 with an
    // interval of 60000 ms gives 120000 ms.
    const total = formatWaitDuration(attempt * interval);
    const arrival = `The verification email arrived (${place}, after waiting about ${total})`;
    await postModelMessage(runtime, { text: `${arrival} — opening its confirmation link.` });
    const progress = { news: `${arrival}.`, advice: describeMail(emails) };
    return (await continueTask(runtime, session, wait, progress)) ?? ask(UNFINISHED);
  }
  if (!emails) return ask('I could not read the testing inbox just now. What would you like to do?');
  const checks = `${attempts} more ${attempts === 1 ? 'check' : 'checks'}`;
  const total = formatWaitDuration(attempts * interval);
  return ask(
    `The verification email still has not arrived after ${checks} over ${total}. What would you like to do?`,
  );
}

const NO_INBOX =
  'I have no inbox in which I could look for the email. Please send me the confirmation link or the code from it, and I go on from there.';
const UNFINISHED =
  'The confirmation email arrived, but opening its verification link did not complete. What would you like to do?';

/** Nothing when the inbox cannot be read. */
async function readInbox(runtime: LeadAgent, address: string): Promise<InboxEmail[] | undefined> {
  const { baseDeps, turn } = runtime;
  try {
    return await unlessAborted(turn.signal, async () => baseDeps.emailService?.fetchRecentEmails(address));
  } catch (error) {
    // A stop must not pass for an unreadable inbox: without this the loop would log an error and
    // begin another attempt.
    turn.signal.throwIfAborted();
    const details = { error: messageOf(error) };
    runtime.log('error', 'CoordinatorRuntime', 'email_wait_resume: inbox fetch failed', details);
    return undefined;
  }
}

const MOST_LINKS = 8;

function describeMail(emails: readonly InboxEmail[]): string {
  // A link that several mails share is listed once, and a mail without links adds nothing. Two
  // mails with [a, b] and [b, ''] leave a and b.
  const links = [...new Set(emails.flatMap(({ links = [] }) => links))].filter(
    link => typeof link === 'string' && link,
  );
  return [
    'Call "check_email" to read the mail, and finish the verification on the page where the task stood still. If the mail holds a code, type that in and open no link: such mails also link to pictures, trackers and ways to unsubscribe. Only without a code open the one confirmation link.',
    ...(links.length > 0
      ? ['Links of the mail:', ...links.slice(0, MOST_LINKS).map(link => `- ${link}`)]
      : ['No links were found in the mail: read its text.']),
    'It belongs to the registration that was made before. Register again only if the app no longer knows of that, as may happen in a new browser, and then wait for the mail to that one.',
    'When the page shows that the address is confirmed, do the rest of the task. The plan in your report names neither the code nor the link, which work only once.',
  ].join('\n');
}
