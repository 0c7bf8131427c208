import type { ElementHandle } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { ActionCall } from '../actions/action.ts';

/** CSS pixels from the viewport's top left corner. */
export interface Point {
  x: number;
  y: number;
}

export type ResolvedTarget =
  | { element: ElementHandle; point?: undefined; unresolved?: undefined }
  | { point: Point; element?: undefined; unresolved?: undefined }
  /** Nothing to act on: the answer tells the model why. */
  | { unresolved: EnvStateMetadata; element?: undefined; point?: undefined };

/** Finds what the model means: by label, else by reference, else by point. Throws for a point that is none. */
export async function resolveTarget(
  { session, action, args }: ActionCall,
  _purpose: 'click' | 'typing',
): Promise<ResolvedTarget> {
  const { ref, x, y } = args as { ref?: unknown; x?: unknown; y?: unknown };
  if (typeof ref === 'string') {
    const element = await session.page.locator(`aria-ref=${ref}`).elementHandle({ timeout: 1000 });
    if (element) return { element };
  }
  if (typeof x !== 'number' || typeof y !== 'number') throw new Error(`Invalid coordinates for ${action}`);
  const { width, height } = session.page.viewportSize() ?? { width: 1280, height: 720 };
  return { point: { x: (x / 1000) * width, y: (y / 1000) * height } };
}
