import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Frame, Page } from 'playwright-core';
import { labelClickTwinCollapseEnabled } from '../../ground/featureFlags.ts';
import type { NamedControls } from '../../inPage/clicking/namedControls.ts';
import { withLimit } from '../limits.ts';
import { askElement, askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { findByReference } from './findByReference.ts';
import { elementFromPage } from './pageElements.ts';
import type { Point, ResolvedTarget } from './target.ts';

/** What one document of the page offers for a label. */
type Offer = NamedControls & { frame: Frame };

/** What the model said besides the label. It decides between controls of one name. */
interface Hints {
  ref?: string;
  point?: Point;
}

/** What a model has written by mistake need not come back to it whole. */
export const shorten = (text: string): string => (text.length > 100 ? `${text.slice(0, 100)}…` : text);

const MOST_LOOKED_UP = 40;
const MOST_NAMED = 8;

/** An advertisement that does not load must not hold up the page around it. */
const FRAME_LIMIT_MS = 1000;

export async function findByLabel(
  session: BrowserSession,
  label: string,
  purpose: 'click' | 'typing',
  hints: Hints,
): Promise<ResolvedTarget> {
  const inBox = hints.ref ? await findInBox(session, hints.ref, label, purpose) : undefined;
  if (inBox && !inBox.isVague) return inBox;
  const { offers, inOutline } = await findInTime(session, label, purpose);
  const [named, another] = inOutline;
  const only = another ? undefined : named;
  const count = only ? 1 : offers.reduce((sum, offer) => sum + offer.count, 0);
  const element =
    only ??
    (count > 1
      ? await chooseByHints(session, offers, hints)
      : offers[0] && (await elementFromPage(offers[0].frame, 'namedElement', 0)));
  // Links to one place count as one, but whoever says which means that one: each list may have its own.
  if (element && !only && count === 1 && (hints.ref || hints.point)) {
    const all = await bestOffers(session.page, label, purpose, false);
    const meant = await chooseByHints(session, all, hints);
    if (meant) return { element: meant };
  }
  const name = shorten(label);
  const around = element && count === 1 && hints.ref && (await findByReference(session, hints.ref));
  const isElsewhere = around && (await askElement(around, 'holdsOnlyOthers'));
  if (element && !isElsewhere) return { element };
  if (inBox) return inBox;
  if (isElsewhere) return { unresolved: { error: `"${name}" is not in ${hints.ref}, so nothing was done.` } };
  const kind = purpose === 'typing' ? 'text field' : 'control';
  const error = another
    ? `"${name}" fits several controls, so nothing was done: ${session.view.outlines.refsOf(label).slice(0, MOST_NAMED).join(', ')}. Use a ref or coordinates to say which.`
    : count > 1
      ? `"${name}" fits ${count} ${kind}s, so nothing was done: ${await listFound(session, label, offers)}. Use a ref or coordinates to say which.`
      : `No ${kind} named "${name}" is on the page.${tellAlike(session, label)} Use another name, a ref or coordinates${purpose === 'typing' ? ', or set_focused_input_value for the field that has the focus' : ''}.`;
  return { unresolved: { error } };
}

/** Nothing unless exactly one thing in it is called so. */
async function findInBox(
  session: BrowserSession,
  ref: string,
  label: string,
  purpose: 'click' | 'typing',
): Promise<{ element: ElementHandle; isVague: boolean } | undefined> {
  const box = await findByReference(session, ref);
  const frame = await box?.ownerFrame();
  if (!box || !frame) return undefined;
  const { count, isVague } = await askElement(box, 'findNamedIn', label, purpose);
  const isSure = count > 0 && !isVague;
  const [named, another] = isSure ? [] : await findInOutline(session, label, purpose, count > 0, ref);
  if (named && !another) return { element: named, isVague: false };
  const element = count === 1 && (await elementFromPage(frame, 'namedElement'));
  return element ? { element, isVague } : undefined;
}

/** Counts change with what the same answer did before. */
function tellAlike({ view }: BrowserSession, label: string): string {
  const alike = view.outlines.likeName(label);
  return alike.length > 0 ? ` It last had ${alike.join('; ')}.` : '';
}

/** An app that is still drawing itself gets a moment, as people give it one. */
const PATIENCE_MS = 1500;
const ROUND_MS = 150;

async function findInTime(session: BrowserSession, label: string, purpose: 'click' | 'typing') {
  for (const end = performance.now() + PATIENCE_MS; ; ) {
    const offers = await bestOffers(session.page, label, purpose);
    const isSure = offers.some(({ isVague }) => !isVague);
    const inOutline = isSure ? [] : await findInOutline(session, label, purpose, offers.length > 0);
    if (offers.length + inOutline.length > 0 || performance.now() > end) return { offers, inOutline };
    await pause(ROUND_MS, undefined, { signal: session.signal });
  }
}

/**
 * The outline may know a name that the page itself never spells out, such as that of a picture in a picture, or with the
 * star that its styles put before it.
 */
async function findInOutline(
  session: BrowserSession,
  label: string,
  purpose: 'click' | 'typing',
  hasOffers: boolean,
  box?: string,
): Promise<ElementHandle[]> {
  const { outlines } = session.view;
  const isForTyping = purpose === 'typing';
  if (isForTyping && hasOffers) return [];
  const named = isForTyping ? outlines.refsOfFields(label, box) : outlines.refsOf(label, box);
  const refs = named.length > 0 || hasOffers || isForTyping ? named : outlines.refsOfAny(label, box);
  const elements = await Promise.all(refs.slice(0, 2).map(ref => findByReference(session, ref)));
  return elements.filter(element => element !== undefined);
}

/** Those whose names fit best, wherever on the page they are. */
async function bestOffers(
  page: Page,
  label: string,
  purpose: 'click' | 'typing',
  joinsTwins = labelClickTwinCollapseEnabled(),
): Promise<Offer[]> {
  const searches = page.frames().map(async (frame): Promise<Offer | undefined> => {
    const search = askPage(frame, 'findNamed', label, purpose, joinsTwins);
    const isMain = frame === page.mainFrame();
    const found = isMain
      ? await search
      : await withLimit('find in a frame', FRAME_LIMIT_MS, search).catch(() => undefined);
    return found && { ...found, frame };
  });
  const offers = (await Promise.all(searches)).filter((offer): offer is Offer => !!offer?.count);
  const best = Math.min(...offers.map(({ fit }) => fit));
  return offers.filter(({ fit }) => fit === best);
}

async function chooseByHints(
  session: BrowserSession,
  offers: Offer[],
  { ref, point }: Hints,
): Promise<ElementHandle | undefined> {
  const { page } = session;
  const element = ref && (await findByReference(session, ref));
  const frame = element ? await element.ownerFrame() : page.mainFrame();
  const offer = offers.find(each => each.frame === frame);
  if (!offer) return undefined;
  const indexOf = async (named: ElementHandle): Promise<number> => {
    const own = await askElement(named, 'indexOfNamed');
    return own < 0 ? askElement(named, 'indexOfNamedIn') : own;
  };
  const index = element ? await indexOf(element) : point && (await askPage(page, 'indexOfNamedAt', point));
  return index === undefined || index < 0 ? undefined : elementFromPage(offer.frame, 'namedElement', index);
}

/** With all that tells one from the other. */
async function listFound(session: BrowserSession, label: string, offers: Offer[]): Promise<string> {
  const refs = await refsOfFound(session, label, offers);
  return offers
    .flatMap(offer =>
      offer.first.map(({ name, point, beside }, index) => {
        const ref = refs.get(offer)?.[index];
        const place = offer.frame === session.page.mainFrame() ? placeOf(session.page, point) : 'in a frame';
        return `${name}${ref ? ` [ref=${ref}]` : ''} ${place}${beside && `, beside "${beside}"`}`;
      }),
    )
    .join('; ');
}

/** In the scale that models use for points. */
function placeOf(page: Page, point: Point | undefined): string {
  const size = page.viewportSize();
  if (!point || !size) return 'outside the visible part';
  const [x, y] = [point.x / size.width, point.y / size.height].map(part => Math.round(part * 1000));
  return `at x ${x}, y ${y}`;
}

/** Pages know nothing of references, so those that may be meant are looked up. */
async function refsOfFound(
  session: BrowserSession,
  label: string,
  offers: Offer[],
): Promise<Map<Offer, string[]>> {
  const found = new Map<Offer, string[]>(offers.map(offer => [offer, []]));
  const lookUp = async (ref: string): Promise<void> => {
    const element = await findByReference(session, ref);
    const frame = await element?.ownerFrame();
    const offer = offers.find(each => each.frame === frame);
    if (!element || !offer) return;
    const index = await askElement(element, 'indexOfNamed');
    if (index >= 0) found.get(offer)![index] ??= ref;
  };
  await Promise.all(session.view.outlines.refsWith(label).slice(0, MOST_LOOKED_UP).map(lookUp));
  return found;
}
