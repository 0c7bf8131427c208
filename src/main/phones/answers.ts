import type { MobileMcpToolResult } from '@zorvanta/engine-core';

/** An answer as the device server would give it. */
export const says = (text: string): MobileMcpToolResult => ({ content: [{ type: 'text', text }] });

export const textIn = ({ content }: MobileMcpToolResult): string =>
  content.find(item => item.type === 'text')?.text ?? '';
