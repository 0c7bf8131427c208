import { LAYOUT_SIZES, type LayoutPreset } from '@zorvanta/shared-types';

export interface ViewportPreset {
  key: LayoutPreset;
  label: string;
  width: number;
  height: number;
}

/** In the order in which they are offered. */
export const VIEWPORT_PRESETS: readonly ViewportPreset[] = [
  { key: 'mobile', label: 'Mobile', ...LAYOUT_SIZES.mobile },
  { key: 'tablet', label: 'Tablet', ...LAYOUT_SIZES.tablet },
  { key: 'small_laptop', label: 'Small laptop', ...LAYOUT_SIZES.small_laptop },
  { key: 'big_laptop', label: 'Big laptop', ...LAYOUT_SIZES.big_laptop },
];

export const DEFAULT_VIEWPORT_PRESET: LayoutPreset = 'big_laptop';

export function viewportLabel({ label, width, height }: ViewportPreset): string {
  return `${label} (${width}×${height})`;
}
