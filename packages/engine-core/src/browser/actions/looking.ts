import { outlastLoading } from '../activity/outlastLoading.ts';
import { watchForEffect } from '../activity/settle.ts';
import { fullPageScreenshot } from '../capture/fullPage.ts';
import type { ActionCall, ActionHandlers } from './action.ts';

type LookingAction =
  'open_web_browser' | 'screenshot' | 'snapshot' | 'full_page_screenshot' | 'switch_layout';

/** From the smallest watch that has a browser to the largest screen that models take a picture of. */
const SIDES = { width: [200, 3840], height: [200, 4320] } as const;

export const lookingActions: ActionHandlers<LookingAction> = {
  open_web_browser: async () => ({}),

  async screenshot(call) {
    noteReader(call);
    if (call.args.afterLoading) await outlastLoading(call.session);
    return {};
  },

  async snapshot(call) {
    noteReader(call);
    return { fullOutline: true };
  },

  async full_page_screenshot(call) {
    noteReader(call);
    // Agents with pictures have no other way to see the outline of the whole page again.
    return { picture: await fullPageScreenshot(call.session), fullOutline: true };
  },

  async switch_layout({ session, args }) {
    const [width, height] = [Number(args.width), Number(args.height)];
    if (!(width > 0 && height > 0 && Number.isFinite(width + height))) {
      const given = `${args.width} x ${args.height}`;
      return {
        metadata: { error: `${given} is no size. Give width and height in pixels, such as 390 and 844.` },
      };
    }
    const size = { width: clamp(width, SIDES.width), height: clamp(height, SIDES.height) };
    if (size.width !== width || size.height !== height)
      session.note(`The viewport is now ${size.width} x ${size.height}, the nearest size that works.`);
    const watch = await watchForEffect(session);
    await session.page.setViewportSize(size);
    await watch.settle({ expectsEffect: false });
    return {};
  },
};

/** Agents always say what they are after. The runtime looks for itself, or for an agent that has seen nothing yet. */
function noteReader({ session, args }: ActionCall): void {
  if (!('intent' in args)) session.view.outlines.expectRuntime();
}

const clamp = (side: number, [least, most]: readonly [number, number]): number =>
  Math.round(Math.min(Math.max(side, least), most));
