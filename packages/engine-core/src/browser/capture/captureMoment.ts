import type { Frame, Page } from 'playwright-core';
import { TimeLimitError } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { coverSecrets } from './coverSecrets.ts';
import { addEditorTexts } from './editorTexts.ts';
import { Glances } from './glances.ts';
import { completeAddresses } from './linkAddresses.ts';
import { maskPasswords } from './maskPasswords.ts';
import type { OutlineNode } from './outline.ts';
import { takePicture, whenDrawn } from './picture.ts';
import { readOutline } from './readOutline.ts';

export interface Moment {
  /** Empty when the browser gave none in time, or when the one that existed shows a secret. */
  screenshot: string;
  url: string;
  documentId: string | undefined;
  /** Missing when the page gave none in time. */
  outline: OutlineNode[] | undefined;
  /** How much of the viewport canvases cover, from 0 to 1. */
  canvasShare: number;
  silentScripts: string[];
  /** The page changed while it was taken, so its parts do not belong together. */
  isTorn: boolean;
}

/** `taken` is a picture that exists already. */
export async function captureMoment(session: BrowserSession, taken?: string): Promise<Moment> {
  const { page, view } = session;
  let hasNavigated = false;
  const noteNavigation = (frame: Frame) => {
    hasNavigated ||= frame === page.mainFrame();
  };
  page.on('framenavigated', noteNavigation);
  const glances = await Glances.at(page, view);
  try {
    const take = () => takePicture(page).catch(emptyWhenLate);
    const read = async () => {
      if (taken === undefined && glances.isStill) await whenDrawn(page);
      return readOutline(page, glances);
    };
    const [picture, outline] = await Promise.all([taken ?? take(), read()]);
    const { main, secrets } = glances;
    if (outline) completeAddresses(outline, page.url(), main?.baseUrl ?? page.url());
    const [canvasShare, hasChanged] = await Promise.all([
      glances.canvasShare(),
      !taken && main && hasChangedMeanwhile(page),
      outline && maskPasswords(page, outline, secrets),
      outline && glances.hasEditorText && addEditorTexts(page, outline),
    ]);
    let screenshot = picture;
    if (outline && (await coverSecrets(session, outline, glances)))
      screenshot = taken === undefined ? await take() : '';
    // Scripts change the address of a document, too. A document that tells nothing has just gone or come.
    const isOther = hasNavigated ? (await documentIdOf(page)) !== main?.documentId : !main && !!outline;
    return {
      screenshot,
      url: page.url(),
      documentId: main?.documentId,
      outline,
      canvasShare,
      silentScripts: glances.silentScripts,
      isTorn: isOther || hasChanged === true,
    };
  } finally {
    page.off('framenavigated', noteNavigation);
    glances.letGoOn();
  }
}

const documentIdOf = (page: Page): Promise<string | undefined> =>
  askPage(page, 'documentId').catch(() => undefined);

const hasChangedMeanwhile = (page: Page): Promise<boolean> =>
  askPage(page, 'hasChangedSinceGlance').catch(() => false);

function emptyWhenLate(error: unknown): string {
  if (error instanceof TimeLimitError) return '';
  throw error;
}
