import type { Page } from 'playwright-core';
import type { Complaint } from '../../inPage/guards/complaints.ts';
import { CaptchaGate } from './captchaGate.ts';
import { RecentEvents } from './recentEvents.ts';
import { SignInAttempts } from './signInAttempts.ts';
import { TypedSecrets } from './typedSecrets.ts';

const MOST_STANDING_TEXTS = 50;
const MOST_VAIN_LOOKS = 5;

/** What the guards remember of a session: signs that count only when they come again. */
export class SessionGuards {
  readonly events = new RecentEvents();
  readonly captcha = new CaptchaGate();
  readonly signIn = new SignInAttempts();
  readonly secrets = new TypedSecrets();
  /** Sites that scripts of the agent were kept from. */
  readonly refusedHosts = new Set<string>();
  /** They sound like complaints, but stood on their pages before anything was sent. */
  private readonly standingTexts = new Set<string>();
  private lastLook: { page: Page; url: string } | undefined;
  private vainLooks = 0;

  isAtNewAddress(page: Page): boolean {
    return this.lastLook?.page !== page || this.lastLook.url !== page.url();
  }

  /** The page did not answer the last time. */
  get owesLook(): boolean {
    return this.vainLooks > 0;
  }

  looked(page: Page): void {
    this.lastLook = { page, url: page.url() };
    this.vainLooks = 0;
  }

  /** A page that does not answer is asked again after the next actions, but not for ever. */
  lookedInVain(page: Page): void {
    this.vainLooks += 1;
    if (this.vainLooks < MOST_VAIN_LOOKS) return;
    this.looked(page);
    this.captcha.forget();
    this.signIn.forget();
  }

  keepStandingTexts(complaints: Complaint[]): void {
    const texts = [...complaints.map(({ text }) => text), ...this.standingTexts];
    this.standingTexts.clear();
    for (const text of texts.slice(0, MOST_STANDING_TEXTS)) this.standingTexts.add(text);
  }

  isStandingText(text: string): boolean {
    return this.standingTexts.has(text);
  }
}
