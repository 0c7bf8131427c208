import type { Download, Frame, Page, Request, Response } from 'playwright-core';

/** What the driver reports of one navigation as events only. */
export interface NavigationWitness {
  download: Promise<Download>;
  /** The browser shows an error page of its own. */
  errorPage: Promise<void>;
  /** The page before it is going somewhere by itself at the same time. */
  rival: Promise<void>;
  /** Another document is on its way into the page. */
  hasRival: () => boolean;
  /** It has come, or was called off. */
  rivalEnd: Promise<void>;
  /** The browser has asked for the address, and still waits for its document. */
  isUnderWay: () => boolean;
  /** The document has come, or was called off. */
  end: Promise<void>;
  /** The document of the address is in the page. */
  hasArrived: () => boolean;
  /** It was, and had to make way for the rival's. */
  hasBeenReplaced: () => boolean;
  lastAnswer: () => Response | undefined;
  stop: () => void;
}

/** Call it before the page is sent to the address. */
export function watchNavigation(page: Page, url: string): NavigationWitness {
  const download = signal<Download>();
  const errorPage = signal<void>();
  const rival = signal<void>();
  const rivalEnd = signal<void>();
  const end = signal<void>();
  let answer: Response | undefined;
  let hasArrived = false;
  let hasBeenReplaced = false;
  let isOver = false;
  /** The latest of its redirects. */
  let own: Request | undefined;
  let other: Request | undefined;
  let isOtherLater = false;

  const isOfPage = (request: Request) =>
    request.isNavigationRequest() && request.frame() === page.mainFrame();
  const onRequest = (request: Request) => {
    if (!isOfPage(request)) return;
    if (isSameDocument(firstOf(request).url(), url)) {
      own = request;
    } else if (!hasArrived) {
      // Once the new page is there, it may go on as it likes.
      other = request;
      isOtherLater = own !== undefined;
    }
    if (other) rival.give();
  };
  const endRival = () => {
    other = undefined;
    rivalEnd.give();
  };
  const dropOwn = () => {
    own = undefined;
    end.give();
  };
  const onFailure = (request: Request) => {
    if (request === own) dropOwn();
    if (request === other) endRival();
  };
  const onResponse = (response: Response) => {
    if (isOfPage(response.request())) answer = response;
  };
  const onFrame = (frame: Frame) => {
    if (frame !== page.mainFrame()) return;
    if (frame.url().startsWith('chrome-error:')) errorPage.give();
    if (isSameDocument(frame.url(), own?.url() ?? url)) {
      hasArrived = true;
      end.give();
    } else if (other && isSameDocument(frame.url(), other.url())) {
      hasBeenReplaced = hasArrived;
      hasArrived = false;
      // The browser has dropped the earlier one, and does not say so.
      if (isOtherLater) dropOwn();
      endRival();
    }
    // The browser may have forgotten where it was sent.
    if (!hasArrived && !own) rival.give();
  };
  page.on('download', download.give).on('framenavigated', onFrame);
  page.on('request', onRequest).on('requestfailed', onFailure).on('response', onResponse);
  return {
    download: download.given,
    errorPage: errorPage.given,
    rival: rival.given,
    hasRival: () => other !== undefined,
    rivalEnd: rivalEnd.given,
    isUnderWay: () => own !== undefined && !hasArrived && !isOver,
    end: end.given,
    hasArrived: () => hasArrived,
    hasBeenReplaced: () => hasBeenReplaced,
    lastAnswer: () => answer,
    stop() {
      isOver = true;
      page.off('download', download.give).off('framenavigated', onFrame);
      page.off('request', onRequest).off('requestfailed', onFailure).off('response', onResponse);
    },
  };
}

/** The request that the redirects began with. */
export function firstOf(request: Request): Request {
  const before = request.redirectedFrom();
  return before ? firstOf(before) : request;
}

/** Addresses of one document differ at most in the place to show. */
export function isSameDocument(one: string, other: string): boolean {
  return one.replace(/#.*/s, '') === other.replace(/#.*/s, '');
}

function signal<T>() {
  let give: (value: T) => void = () => {};
  const given = new Promise<T>(resolve => {
    give = resolve;
  });
  return { given, give };
}
