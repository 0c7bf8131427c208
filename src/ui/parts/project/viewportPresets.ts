import type { LayoutPreset } from '@zorvanta/shared-types';

export interface ViewportPreset {
  key: LayoutPreset;
  label: string;
  width: number;
  height: number;
}

/** Sizes of the browser in which agents test, in the order in which they are offered. */
export const VIEWPORT_PRESETS: readonly ViewportPreset[] = [
  { key: 'mobile', label: 'Mobile', width: 390, height: 844 },
  { key: 'tablet', label: 'Tablet', width: 834, height: 1112 },
  { key: 'small_laptop', label: 'Small laptop', width: 1366, height: 768 },
  { key: 'big_laptop', label: 'Big laptop', width: 1440, height: 900 },
];

export const DEFAULT_VIEWPORT_PRESET: LayoutPreset = 'big_laptop';

export function viewportLabel({ label, width, height }: ViewportPreset): string {
  return `${label} (${width}×${height})`;
}
