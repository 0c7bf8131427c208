/*
 * Listens on the window for errors and rejected promises that nobody handled, and passes each to
 * the console, the telemetry sink and the crash report.
 */
import { getDesktopApi, getTelemetrySink, postAppCrash } from '@zorvanta/platform';

/** Reports what no screen has caught. */
export function watchErrors(): void {
  window.addEventListener('error', ({ error, message }) => {
    // An error event may come without an error object, so its own message is the next choice.
    report('uncaught', 'Uncaught error', error, error?.message || message || 'Unknown error');
  });
  window.addEventListener('unhandledrejection', ({ reason }) => {
    report('unhandledrejection', 'Unhandled rejection', reason, reason?.message || String(reason));
  });
}

function report(kind: string, title: string, error: unknown, message: string): void {
  console.error(`[renderer] ${title}:`, error ?? message);
  // Anything can be thrown; what is no Error is reported by its message alone.
  const stack = error instanceof Error ? error.stack : undefined;
  getTelemetrySink().emit({
    kind: 'log',
    ts: Date.now(),
    sessionId: 'renderer',
    level: 'error',
    message: `[${kind}] ${stack || message}`,
  });
  postAppCrash(message, stack, { platform: getDesktopApi() ? 'desktop' : 'web-app' });
}
