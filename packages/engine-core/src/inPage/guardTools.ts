import { type Captcha, findCaptcha } from './guards/captcha.ts';
import { type Challenge, findChallenge } from './guards/challenge.ts';
import { type Complaint, takeComplaints } from './guards/complaints.ts';
import { findSignIn, type SignIn } from './guards/signIn.ts';

export interface BlockSigns {
  challenge?: Challenge;
  captcha?: Captcha;
  signIn?: SignIn;
  /** Read only where one of the other signs gives them a meaning. */
  complaints: Complaint[];
}

/** Signs that a page lets no test in. */
export const guardTools = {
  /** Nothing while the document is still read in: its signs may be yet to come. */
  blockSigns(): BlockSigns | undefined {
    if (document.readyState === 'loading') return undefined;
    const captcha = findCaptcha();
    const signIn = findSignIn();
    return {
      challenge: window === top ? findChallenge() : undefined,
      captcha,
      signIn,
      complaints: captcha || signIn ? takeComplaints() : [],
    };
  },
};
