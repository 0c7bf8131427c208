import type { Frame, Page } from 'playwright-core';
import type { Complaint } from '../../inPage/guards/complaints.ts';
import type { BlockSigns } from '../../inPage/guardTools.ts';
import { withLimit } from '../limits.ts';
import { whenReadable } from '../navigation/arrival.ts';
import { askPage } from '../pageTools.ts';

/** A busy machine answers late. */
const ANSWER_LIMIT_MS = 1500;
/** Of a page that has not answered the last time. */
const SECOND_ANSWER_LIMIT_MS = 400;
const DOCUMENT_LIMIT_MS = 1000;

const CAPTCHA_FRAME = /\/recaptcha\/|hcaptcha|\/turnstile\//;

const isOfCaptcha = (frame: Frame): boolean => CAPTCHA_FRAME.test(frame.url());

/** Known without asking the page. */
export const holdsCaptchaFrame = (page: Page): boolean => page.frames().some(isOfCaptcha);

/** Signs in a page that has just come. Nothing when it does not answer or is about to change. */
export async function lookForSigns(page: Page, isSecondTry = false): Promise<BlockSigns | undefined> {
  const frame = page.mainFrame();
  const signs = await ask(frame, isSecondTry);
  return signs && { ...signs, complaints: readComplaints(frame, signs) };
}

/** Also looks into the frames, where forms of other sites stand, and gives an answer on its way the time to come. */
export async function followSigns(page: Page, isSecondTry = false): Promise<BlockSigns | undefined> {
  const signs = await askAll(page, isSecondTry);
  if (signs) return signs;
  await whenReadable(page, DOCUMENT_LIMIT_MS).catch(() => {}); // Asked anyway.
  return askAll(page, isSecondTry);
}

/** All frames must answer before a sign counts as gone. */
async function askAll(page: Page, isSecondTry: boolean): Promise<BlockSigns | undefined> {
  const main = page.mainFrame();
  const others = page.frames().filter(frame => frame !== main && !isOfCaptcha(frame));
  const frames = [main, ...others];
  const answers = await Promise.all(frames.map(frame => ask(frame, isSecondTry)));
  const signs = answers.filter(each => each !== undefined);
  const captcha = signs.find(each => each.captcha)?.captcha;
  const signIn = signs.find(each => each.signIn)?.signIn;
  if (!answers[0] || (signs.length < answers.length && !captcha && !signIn)) return undefined;
  return {
    challenge: answers[0].challenge,
    captcha,
    signIn,
    complaints: frames.flatMap((frame, index) => readComplaints(frame, answers[index])),
  };
}

/**
 * Pages call a complaint new only once. When that answer came too late, or beside another frame that gave none, nobody
 * has read it: then it is still new to the next look.
 */
const unread = new WeakMap<Frame, Set<string>>();

async function ask(frame: Frame, isSecondTry: boolean): Promise<BlockSigns | undefined> {
  const answer = askPage(frame, 'blockSigns').then(signs => {
    const texts = signs?.complaints.filter(({ isNew }) => isNew).map(({ text }) => text) ?? [];
    unread.set(frame, new Set([...(unread.get(frame) ?? []), ...texts]));
    return signs;
  });
  try {
    const limit = isSecondTry ? SECOND_ANSWER_LIMIT_MS : ANSWER_LIMIT_MS;
    return await withLimit('signs of a block', limit, answer);
  } catch {
    return undefined;
  }
}

function readComplaints(frame: Frame, signs: BlockSigns | undefined): Complaint[] {
  if (!signs) return [];
  const news = unread.get(frame);
  unread.delete(frame);
  return signs.complaints.map(each => ({ ...each, isNew: news?.has(each.text) ?? false }));
}
