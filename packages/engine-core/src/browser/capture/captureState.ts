import type { EnvState } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';

interface CaptureOptions {
  /** The whole outline instead of what changed. */
  full: boolean;
  /** Already taken, so only the rest is missing. */
  picture?: Pick<EnvState, 'screenshot' | 'captureMode'>;
}

/** Picture, outline and canvas flag of one moment. */
export async function captureState(session: BrowserSession, { picture }: CaptureOptions): Promise<EnvState> {
  const { page } = session;
  const [outline, screenshot] = await Promise.all([
    page.ariaSnapshot({ mode: 'ai' }),
    picture?.screenshot ?? page.screenshot().then(png => png.toString('base64')),
  ]);
  return { screenshot, url: page.url(), aiSnapshot: outline, snapshotKind: 'full', ...picture };
}
