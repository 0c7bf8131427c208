import type { BrowserContext } from 'playwright-core';

/**
 * A visible browser halts the page until somebody answers its print dialog, and a hidden one shows nothing, so that a
 * working button looks dead. An alert in its place is answered, and told, like any other.
 */
export async function replacePrintDialog(context: BrowserContext): Promise<void> {
  await context.addInitScript(() => {
    const page = globalThis as unknown as EventTarget & { print: () => void; alert: (text: string) => void };
    const { alert } = page;
    page.print = () => {
      page.dispatchEvent(new Event('beforeprint'));
      alert("The browser's print dialog");
      page.dispatchEvent(new Event('afterprint'));
    };
  });
}
