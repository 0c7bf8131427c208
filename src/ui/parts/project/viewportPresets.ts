/*
 * Joins the shared layout keys and sizes with their labels into one list to choose from, in the
 * order of `LAYOUT_PRESETS`.
 */
import { LAYOUT_PRESETS, LAYOUT_SIZES, type LayoutPreset } from '@zorvanta/shared-types';

export interface ViewportPreset {
  key: LayoutPreset;
  label: string;
  width: number;
  height: number;
}

/**
 * The `Record` type makes a new layout key fail to compile until it has a label here.
 */
const LABELS: Readonly<Record<LayoutPreset, string>> = {
  mobile: 'Mobile',
  tablet: 'Tablet',
  small_laptop: 'Small laptop',
  big_laptop: 'Big laptop',
};

export const VIEWPORT_PRESETS: readonly ViewportPreset[] = LAYOUT_PRESETS.map(key => ({
  key,
  label: LABELS[key],
  ...LAYOUT_SIZES[key],
}));

export const DEFAULT_VIEWPORT_PRESET: LayoutPreset = 'big_laptop';

export function viewportLabel({ label, width, height }: ViewportPreset): string {
  return `${label} (${width}×${height})`;
}
