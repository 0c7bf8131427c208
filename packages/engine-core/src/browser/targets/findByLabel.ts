import type { ElementHandle, Frame, Page } from 'playwright-core';
import { labelClickTwinCollapseEnabled } from '../../featureFlags.ts';
import type { NamedControls } from '../../inPage/clicking/namedControls.ts';
import { withLimit } from '../limits.ts';
import { askElement, askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { findByReference } from './findByReference.ts';
import { elementFromPage } from './pageElements.ts';
import type { Point, ResolvedTarget } from './resolveTarget.ts';

/** What one document of the page offers for a label. */
type Offer = NamedControls & { frame: Frame };

/** What the model said besides the label. It decides between controls of one name. */
interface Hints {
  ref?: string;
  point?: Point;
}

/** What a model has written by mistake need not come back to it whole. */
export const shorten = (text: string): string => (text.length > 100 ? `${text.slice(0, 100)}…` : text);

/** An advertisement that does not load must not hold up the page around it. */
const FRAME_LIMIT_MS = 1000;

export async function findByLabel(
  session: BrowserSession,
  label: string,
  purpose: 'click' | 'typing',
  hints: Hints,
): Promise<ResolvedTarget> {
  const offers = await bestOffers(session.page, label, purpose);
  const count = offers.reduce((sum, offer) => sum + offer.count, 0);
  const element =
    count > 1
      ? await chooseByHints(session.page, offers, hints)
      : offers[0] && (await elementFromPage(offers[0].frame, 'namedElement', 0));
  if (element) return { element };
  const name = shorten(label);
  const kind = purpose === 'typing' ? 'text field' : 'control';
  const note =
    count > 1
      ? `"${name}" fits ${count} ${kind}s, so nothing was done: ${listPlaces(session.page, offers)}. Use a ref or coordinates to say which.`
      : `No ${kind} named "${name}" is on the page. Use another name, a ref or coordinates.`;
  return { unresolved: { note } };
}

/** Those whose names fit best, wherever on the page they are. */
async function bestOffers(page: Page, label: string, purpose: 'click' | 'typing'): Promise<Offer[]> {
  const searches = page.frames().map(async (frame): Promise<Offer | undefined> => {
    const search = askPage(frame, 'findNamed', label, purpose, labelClickTwinCollapseEnabled());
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
  page: Page,
  offers: Offer[],
  { ref, point }: Hints,
): Promise<ElementHandle | undefined> {
  const element = ref && (await findByReference(page, ref));
  const frame = element ? await element.ownerFrame() : page.mainFrame();
  const offer = offers.find(each => each.frame === frame);
  if (!offer) return undefined;
  const index = element
    ? await askElement(element, 'indexOfNamed')
    : point && (await askPage(page, 'indexOfNamedAt', point));
  return index === undefined || index < 0 ? undefined : elementFromPage(offer.frame, 'namedElement', index);
}

/** In the scale that models use for points. */
function listPlaces(page: Page, offers: Offer[]): string {
  const size = page.viewportSize();
  const places = offers.flatMap(({ first, frame }) =>
    first.map(({ name, point }) => {
      if (frame !== page.mainFrame()) return `${name} in a frame`;
      if (!point || !size) return `${name} outside the visible part`;
      const [x, y] = [point.x / size.width, point.y / size.height].map(part => Math.round(part * 1000));
      return `${name} at x ${x}, y ${y}`;
    }),
  );
  return places.join('; ');
}
