import type { ElementHandle } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';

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
