/*
 * After a request, this decides whether the page deserves a look and turns what it finds into a
 * typed error for a captcha or a refused credential. A request's text and event are noted first,
 * because the look that follows judges by them. The session's guards carry what is pending from
 * one look to the next: events, texts that were there before, an open sign-in, and a look still
 * owed.
 */
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import { CaptchaBlockError, CredentialRejectedError } from '../../errors/blockErrors.ts';
import type { BlockSigns } from '../../inPage/guardTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { followSigns, holdsCaptchaFrame, lookForSigns } from './lookForSigns.ts';
import { quote } from './quote.ts';
import type { PageEvent } from './recentEvents.ts';
import { waitOutChallenge } from './waitOutChallenge.ts';

/** Steps that see to it that a sign-in does not work. */
const EXPECTS_REFUSAL =
  /\b(?:wrong|invalid|incorrect|locked|disabled|suspended|expired|unauthori[sz]ed|reject|refuse|den(?:y|ied)|fail|error message)/i;

/** Throws the typed error when the page lets no test in: going on would only waste the agent's turn. */
export async function watchForBlocks(session: BrowserSession, request: BrowserActionRequest): Promise<void> {
  noteText(session, request);
  session.guards.events.note(session.context, request);
  await lookForBlocks(session, session.guards.owesLook);
}

/** Typing a credential again would cover the page's answer to the last time, which may have come after the last look. */
export async function hearLastAnswer(session: BrowserSession): Promise<void> {
  if (session.guards.signIn.isOpen) await lookForBlocks(session);
}

async function lookForBlocks(session: BrowserSession, isSecondTry = false): Promise<void> {
  const { guards, page } = session;
  // If the look fails, these events are handed back below, so that the next look can still tell an
  // answer from old text.
  const events = guards.events.take();

  const isAtNewAddress = guards.isAtNewAddress(page);
  const hasNews = isAtNewAddress || events.has('document') || guards.owesLook;
  const isFollowing = guards.captcha.isInSight || guards.signIn.isOpen;
  // The frames are searched only after news or a submission, as the left side decides first.
  const mayMeetCaptcha = (hasNews || events.has('submission')) && holdsCaptchaFrame(page);
  if (page.isClosed() || !(hasNews || isFollowing || mayMeetCaptcha)) return;

  const look = isFollowing || mayMeetCaptcha ? followSigns : lookForSigns;
  const signs = await look(page, isSecondTry);
  if (!signs) {
    guards.events.giveBack(events);
    guards.lookedInVain(page);
    return;
  }
  guards.looked(page);
  // The forms are not judged in this round, even if complaints were found beside the challenge.
  if (signs.challenge) {
    await waitOutChallenge(session, signs.challenge);
    return;
  }
  // A submission that led to a new address is no answer by itself, so complaints found there count
  // as the page's own text.
  const isAnswer = events.has('answer to a form') || (events.has('submission') && !isAtNewAddress);
  // This must come before judgeForms, which leaves standing texts out of the complaints.
  if (!isFollowing && !isAnswer) guards.keepStandingTexts(signs.complaints);
  judgeForms(session, signs, events);
}

/** The last text before a credential is the user name that goes with it. */
function noteText({ guards }: BrowserSession, { action, args }: BrowserActionRequest): void {
  const text = action === 'type_text_at' ? args.text : args.value;
  if (typeof text === 'string') guards.signIn.textTyped(text);
}

function judgeForms(session: BrowserSession, signs: BlockSigns, events: ReadonlySet<PageEvent>): void {
  const { guards, host, id, page, config } = session;
  const complaints = signs.complaints.filter(({ text }) => !guards.isStandingText(text));

  const accounts = host.credentialsOf(id);
  const secrets = [...guards.secrets.all, ...accounts.map(({ secret }) => secret)];
  // Addresses such as about:blank have an empty host.
  const site = new URL(page.url()).host || 'this page';

  // The captcha is judged before the sign-in, so its error wins where both would apply.
  const { evidence, advice } = guards.captcha.judge({ ...signs, complaints }, events);
  if (advice) session.note(advice);
  if (signs.captcha && evidence) {
    const { provider } = signs.captcha;
    throw new CaptchaBlockError({ host: site, provider, evidence: quote(evidence, secrets) });
  }
  const refusal = guards.signIn.judge({ ...signs, complaints }, events, accounts);
  // A step such as "Sign in with a wrong password" wants the refusal, so it is no error there.
  if (refusal && !EXPECTS_REFUSAL.test(config.planStepText ?? '')) {
    throw new CredentialRejectedError({ host: site, evidence: quote(refusal, secrets) });
  }
}
