import type { Download, Frame, Page, Request, Response } from 'playwright-core';

/** What the driver reports of one navigation as events only. */
export interface NavigationWitness {
  download: Promise<Download>;
  /** The browser shows an error page of its own. */
  errorPage: Promise<void>;
  /** The page before it has gone for another address in the meantime. */
  rival: Promise<void>;
  hasRival: () => boolean;
  lastAnswer: () => Response | undefined;
  stop: () => void;
}

/** Call it before the page is sent somewhere. */
export function watchNavigation(page: Page): NavigationWitness {
  const download = signal<Download>();
  const errorPage = signal<void>();
  const rival = signal<void>();
  let answer: Response | undefined;
  let requests = 0;

  const isOfPage = (request: Request) =>
    request.isNavigationRequest() && request.frame() === page.mainFrame();
  const onRequest = (request: Request) => {
    if (!isOfPage(request) || request.redirectedFrom()) return;
    requests += 1;
    if (requests > 1) rival.give();
  };
  const onResponse = (response: Response) => {
    if (isOfPage(response.request())) answer = response;
  };
  const onFrame = (frame: Frame) => {
    if (frame !== page.mainFrame()) return;
    if (frame.url().startsWith('chrome-error:')) errorPage.give();
    // Another page has come, and the browser has forgotten where it was sent.
    if (requests === 0) rival.give();
  };
  page.on('download', download.give).on('framenavigated', onFrame);
  page.on('request', onRequest).on('response', onResponse);
  return {
    download: download.given,
    errorPage: errorPage.given,
    rival: rival.given,
    hasRival: () => requests > 1,
    lastAnswer: () => answer,
    stop() {
      page.off('download', download.give).off('framenavigated', onFrame);
      page.off('request', onRequest).off('response', onResponse);
    },
  };
}

function signal<T>() {
  let give: (value: T) => void = () => {};
  const given = new Promise<T>(resolve => {
    give = resolve;
  });
  return { given, give };
}
