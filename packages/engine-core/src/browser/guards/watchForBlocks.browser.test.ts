/*
 * Drives a real browser through test pages and checks when a turn has to end and when the agent
 * may go on. BLOCKS holds the cases that must reject with a certain error, ORDINARY the similar
 * ones that must not. openCase runs either kind: it seeds the credentials, opens the path, lets an
 * Agent do the steps and takes snapshots. The cases share one service and one site, which is
 * started before them and closed after them, and are kept apart by their session ids.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findChromium } from '../../../../../src/shell/findChromium.mjs';
import type { BrowserActionName, EnvState, SeededCredential } from '../../contracts/browserService.ts';
import type { ActionCall, ActionOutcome } from '../actions/action.ts';
import { BasePlaywrightService } from '../basePlaywrightService.ts';
import { typeCredential } from '../fields/typeCredential.ts';
import { startTestPages } from './pages.fixture.ts';

/**
 * Only "shop" has a login, so SignInAttempts can tell when it is sent with somebody else's user
 * name. For the other two, a refusal counts under whatever name was typed.
 */
const CREDENTIALS: SeededCredential[] = [
  { name: 'shop', secret: 'hunter 2', login: 'ada' },
  { name: 'staff', secret: 'other-secret' },
  { name: 'good', secret: 'right-secret' },
];

class AgentBrowser extends BasePlaywrightService {
  /**
   * Handles the one action that needs a stored secret and returns undefined for the others. The
   * secret is looked up among the credentials of the call's own session, so openCase must seed
   * them before a case uses one.
   */
  protected override dispatchPlatformAction(call: ActionCall): Promise<ActionOutcome> | undefined {
    if (call.action !== 'type_project_credential_at') return undefined;
    const { args } = call as ActionCall<'type_project_credential_at'>;
    const { secret } = this.credentialsOf(call.session.id).find(({ name }) => name === args.credentialName)!;
    return typeCredential(call as ActionCall<'type_project_credential_at'>, secret);
  }
}

/**
 * The patience for challenges limits how long a challenge that stays is polled, here to about 6
 * seconds, before the error comes.
 */
const service = new AgentBrowser({
  sink: { emit() {}, async flush() {}, destroy() {} },
  findExecutable: async () => findChromium()!,
  patience: { challenge: 6000 },
});
let site: Awaited<ReturnType<typeof startTestPages>>;
beforeAll(async () => {
  site = await startTestPages();
});
afterAll(async () => {
  await service.cleanup();
  site.close();
});

class Agent {
  private readonly sessionId: string;
  /**
   * Goes out with each action. The case that wants to see a refusal takes the same path and steps
   * as the first one in BLOCKS that is refused twice, so this text alone makes the difference.
   */
  private readonly planStepText: string | undefined;

  constructor(sessionId: string, planStepText?: string) {
    this.sessionId = sessionId;
    this.planStepText = planStepText;
  }

  act(action: BrowserActionName, args: Record<string, unknown> = {}): Promise<EnvState> {
    const config = {
      model: 'test:model',
      screenWidth: 1280,
      screenHeight: 720,
      planStepText: this.planStepText,
    };
    return service.invoke({ sessionId: this.sessionId, action, args, config });
  }

  open = (path: string) => this.act('navigate', { url: site.url + path });
  click = (label: string) => this.onceThere('click_at', { label });
  type = (label: string, text: string) => this.onceThere('type_text_at', { label, text });
  /**
   * RecentEvents takes pressEnter for a submission, so an attempt made this way counts as sent
   * without a click on a button.
   */
  useCredential = async (credentialName: string, pressEnter = false) =>
    this.act('type_project_credential_at', { credentialName, pressEnter });

  /**
   * The user name goes in before the credential, and the click comes last, because a refusal
   * counts only after a submission. The result is the state right after the click, which a slow
   * answer may not have reached yet.
   */
  signIn = async (user: string, credentialName: string) => {
    await this.type('User', user);
    await this.useCredential(credentialName);
    return this.click('Sign in');
  };

  /** Frames come later than their page. */
  private async onceThere(action: BrowserActionName, args: Record<string, unknown>): Promise<EnvState> {
    for (let attempt = 1; ; attempt++) {
      const state = await this.act(action, args);
      // Only this error leads to another attempt. Any other state goes back to the caller, even
      // one with a different error, and the twentieth miss throws.
      const isMissing = state.metadata?.error?.includes('is on the page');
      if (!isMissing) return state;
      if (attempt === 20) throw new Error(state.metadata?.error);
    }
  }
}

interface Case {
  what: string;
  path: string;
  does?: (agent: Agent) => Promise<unknown>;
  planStepText?: string;
}

/**
 * Two rounds are exactly what MOST_REFUSALS asks for: the first refusal of a credential gives a
 * count of 1 and passes, the second gives 2 and ends the turn.
 */
const twice = (step: (agent: Agent) => Promise<unknown>) => async (agent: Agent) => {
  await step(agent);
  await step(agent);
};
const send = (agent: Agent) => agent.click('Send');

/**
 * The errors are compared with toMatchObject, so a field that a case leaves out is not checked.
 * Where evidence is given, it has the form that quote produces: ••• for a secret, and single
 * quotation marks in place of double ones.
 */
const BLOCKS: (Case & { error: Record<string, unknown> })[] = [
  { what: 'a challenge that stays', path: '/challenge/stays', error: { name: 'CloudflareBlockError' } },
  {
    what: 'a challenge of another protection',
    path: '/challenge/other',
    error: {
      name: 'CloudflareBlockError',
      message: expect.stringContaining('is behind HUMAN bot protection'),
    },
  },
  {
    what: 'a captcha that asks for a puzzle',
    path: '/captcha/puzzle',
    does: async agent => {
      await agent.click('Send');
      await agent.click('I am not a robot');
    },
    error: { name: 'CaptchaBlockError', provider: 'reCAPTCHA' },
  },
  {
    what: 'an invisible captcha that brings up its puzzle',
    path: '/captcha/invisible',
    does: send,
    error: { name: 'CaptchaBlockError', provider: 'reCAPTCHA' },
  },
  {
    what: 'a captcha that refuses twice',
    path: '/captcha/turnstile',
    does: twice(send),
    error: {
      name: 'CaptchaBlockError',
      provider: 'Turnstile',
      evidence: 'Verification failed: are you human?',
    },
  },
  {
    what: 'letters to copy, in a form that loads the page again',
    path: '/captcha/letters',
    does: twice(send),
    error: { name: 'CaptchaBlockError', provider: 'CAPTCHA' },
  },
  {
    what: 'a captcha in a frame from elsewhere that comes late',
    path: '/captcha/in-frame',
    does: async agent => {
      await agent.click('Send');
      await agent.click('I am not a robot');
    },
    error: { name: 'CaptchaBlockError' },
  },
  {
    what: 'a credential refused twice by a page that repeats it',
    path: '/sign-in',
    does: twice(agent => agent.signIn('ada', 'shop')),
    error: { name: 'CredentialRejectedError', evidence: "Error: the password ••• is 'incorrect'." },
  },
  {
    what: 'a credential refused twice, sent with Enter',
    path: '/sign-in',
    does: twice(agent => agent.useCredential('shop', true)),
    error: { name: 'CredentialRejectedError' },
  },
  {
    what: 'a message that stays while the credential is refused again',
    path: '/sign-in/by-script',
    does: twice(agent => agent.signIn('ada', 'shop')),
    error: { name: 'CredentialRejectedError', evidence: 'Wrong user name or password.' },
  },
  {
    what: 'refusals that come late',
    path: '/sign-in/slow',
    does: twice(async agent => {
      await agent.signIn('ada', 'shop');
      // The answer gets time to arrive, and the screenshot gives the guards another action at
      // which to hear it within the same round. The next round types the credential anew, which
      // starts a fresh attempt that is not yet sent.
      await new Promise(resolve => setTimeout(resolve, 1500));
      await agent.act('screenshot');
    }),
    error: { name: 'CredentialRejectedError' },
  },
  {
    what: 'a sign-in in a frame from elsewhere',
    path: '/sign-in/in-frame',
    does: twice(agent => agent.signIn('ada', 'shop')),
    error: { name: 'CredentialRejectedError' },
  },
];

/**
 * Many of these differ from a blocked case in one detail. With the user name "nobody", for
 * instance, the login "ada" of the credential does not match, so judge returns before it counts
 * the refusal.
 */
const ORDINARY: (Case & { shows?: string })[] = [
  { what: 'a challenge that clears by itself', path: '/challenge/clears', shows: 'Welcome to the shop' },
  { what: 'an article about bot protection', path: '/article', does: twice(send) },
  { what: 'an application that loads', path: '/loading' },
  { what: 'a page with the scripts of a protection', path: '/protected' },
  {
    what: 'a captcha that one tick satisfies',
    path: '/captcha/passes',
    does: async agent => {
      await agent.click('Send');
      await agent.click('I am not a robot');
      await agent.click('Send');
    },
    shows: 'Thank you!',
  },
  { what: 'a captcha that stays in the background', path: '/captcha/badge', does: twice(send) },
  { what: 'a captcha that nobody checks', path: '/captcha/unused', does: twice(send) },
  { what: 'a form sent empty to see its messages', path: '/captcha/other-faults', does: twice(send) },
  {
    what: 'wrong passwords on purpose',
    path: '/sign-in',
    // The credential is typed first so that there is an attempt to drop. Once judge sees that the
    // field was edited after the credential went in, it forgets the attempt, and the refusals of
    // the three passwords are not held against "shop".
    does: async agent => {
      await agent.useCredential('shop');
      for (const password of ['one', 'two', 'three']) {
        await agent.type('Password', password);
        await agent.click('Sign in');
      }
    },
    shows: 'incorrect',
  },
  {
    what: 'wrong user names on purpose',
    path: '/sign-in/by-script',
    does: twice(agent => agent.signIn('nobody', 'shop')),
    shows: 'Wrong user name',
  },
  {
    what: 'a step that wants to see the refusal',
    path: '/sign-in',
    planStepText: 'Sign in with the locked account and read the message',
    does: twice(agent => agent.signIn('ada', 'shop')),
  },
  {
    what: 'another credential after the first was refused',
    path: '/sign-in',
    // Refusals are counted by credential name, so "shop" and "staff" stand at 1 each and neither
    // reaches 2.
    does: async agent => {
      await agent.signIn('ada', 'shop');
      await agent.signIn('ada', 'staff');
    },
  },
  {
    what: 'sign-ins that work, on pages full of such words',
    path: '/sign-in',
    does: async agent => {
      // Three rounds are more than the two refusals that end a turn, so taking a successful
      // sign-in for a refusal would make this case fail.
      for (let time = 0; time < 3; time++) {
        await agent.open('/sign-in');
        await agent.signIn('ada', 'good');
      }
    },
    shows: 'Your account',
  },
  {
    what: 'a sign-in that works while the old message stays',
    path: '/sign-in/second-time',
    // The change from "bob" to "ada" makes it another sign-in, and the count for "staff" starts
    // again at 1. A message that merely stays is not new, and counts only if the server has
    // refused a write as well.
    does: async agent => {
      await agent.signIn('bob', 'staff');
      await agent.signIn('ada', 'staff');
      await agent.act('screenshot');
      await agent.click('Sign in');
    },
    shows: 'Wrong user name',
  },
  {
    what: 'a sign-in that is broken',
    path: '/sign-in/broken',
    does: twice(agent => agent.signIn('ada', 'shop')),
    shows: 'The login failed.',
  },
];

/**
 * The name of the case is also its session id, so it must be unique among cases that run at the
 * same time. With looks at 4, three snapshots come before the one that is returned. The session is
 * cleaned up even if a step rejects.
 */
const openCase = async ({ what, path, planStepText, does }: Case, looks = 1): Promise<EnvState> => {
  const agent = new Agent(what, planStepText);
  await service.seedCredentials(what, CREDENTIALS);
  try {
    await agent.open(path);
    await does?.(agent);
    for (let look = 1; look < looks; look++) await agent.act('snapshot');
    return await agent.act('snapshot');
  } finally {
    await service.cleanupSession(what);
  }
};

test.concurrent.each(BLOCKS)('ends the turn: $what', async ({ error, ...steps }) => {
  // Many pages share this browser, and one that answers late is heard at the next look.
  await expect(openCase(steps, 4)).rejects.toMatchObject(error);
});

// Reaching the snapshot at all shows that no guard ended the turn. Where a case names a text, it
// also proves that the page got as far as intended.
test.concurrent.each(ORDINARY)('lets the agent go on: $what', async ({ shows = '', ...steps }) => {
  expect((await openCase(steps)).aiSnapshot).toContain(shows);
});
