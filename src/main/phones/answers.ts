import type { MobileMcpToolResult, ScreenElement } from '@zorvanta/engine-core';
import { readElements } from '@zorvanta/engine-core/browser';

/** An answer as the device server would give it. */
export const says = (text: string): MobileMcpToolResult => ({ content: [{ type: 'text', text }] });

export const textIn = ({ content }: MobileMcpToolResult): string =>
  content.find(item => item.type === 'text')?.text ?? '';

/** None where the device server could not tell. */
export function elementsTold(answer: MobileMcpToolResult): ScreenElement[] {
  try {
    return readElements(textIn(answer));
  } catch {
    return [];
  }
}
