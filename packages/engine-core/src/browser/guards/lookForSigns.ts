import type { Frame, Page } from 'playwright-core';
import type { BlockSigns } from '../../inPage/guardTools.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';

const ANSWER_LIMIT_MS = 500;
const DOCUMENT_LIMIT_MS = 1000;

const CAPTCHA_FRAME = /\/recaptcha\/|hcaptcha|\/turnstile\//;

const isOfCaptcha = (frame: Frame): boolean => CAPTCHA_FRAME.test(frame.url());

/** Known without asking the page. */
export const holdsCaptchaFrame = (page: Page): boolean => page.frames().some(isOfCaptcha);

/** Signs in a page that has just come. Nothing when it does not answer or is about to change. */
export async function lookForSigns(page: Page): Promise<BlockSigns | undefined> {
  return ask(page.mainFrame());
}

/** Also looks into the frames, where forms of other sites stand, and gives an answer on its way the time to come. */
export async function followSigns(page: Page): Promise<BlockSigns | undefined> {
  const signs = await askAll(page);
  if (signs) return signs;
  await page.waitForLoadState('domcontentloaded', { timeout: DOCUMENT_LIMIT_MS }).catch(() => {}); // Asked anyway.
  return askAll(page);
}

/** All frames must answer before a sign counts as gone. */
async function askAll(page: Page): Promise<BlockSigns | undefined> {
  const main = page.mainFrame();
  const others = page.frames().filter(frame => frame !== main && !isOfCaptcha(frame));
  const answers = await Promise.all([main, ...others].map(ask));
  const signs = answers.filter(each => each !== undefined);
  const captcha = signs.find(each => each.captcha)?.captcha;
  const signIn = signs.find(each => each.signIn)?.signIn;
  if (!answers[0] || (signs.length < answers.length && !captcha && !signIn)) return undefined;
  return {
    challenge: answers[0].challenge,
    captcha,
    signIn,
    complaints: signs.flatMap(({ complaints }) => complaints),
  };
}

async function ask(frame: Frame): Promise<BlockSigns | undefined> {
  try {
    return await withLimit('signs of a block', ANSWER_LIMIT_MS, askPage(frame, 'blockSigns'));
  } catch {
    return undefined;
  }
}
