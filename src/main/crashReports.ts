// What becomes of errors that nobody caught. Nothing here calls `scrubEvent`, because no build sends crash reports.

/** The parts of a crash report that can hold what a user wrote or what a model was asked. */
export interface CrashEvent {
  extra?: Record<string, unknown>;
  breadcrumbs?: { data?: Record<string, unknown> }[];
}

const PRIVATE_EXTRAS = [
  'messageText',
  'message_text',
  'toolArgs',
  'tool_args',
  'prompt',
  'apiKey',
  'api_key',
];
const PRIVATE_DATA = ['body', 'request_body', 'response_body'];

/**
 * No build names a destination for crash reports, so errors are only logged. Whoever adds one sends every report
 * through `scrubEvent`.
 */
export function initSentry(): void {
  console.log('[sentry] Skipped -- ZORVANTA_SENTRY_DSN not set');
}

/** Takes out of a crash report what is nobody's business but the user's. */
export function scrubEvent<Event extends CrashEvent>(event: Event): Event {
  for (const key of PRIVATE_EXTRAS) delete event.extra?.[key];
  for (const { data } of event.breadcrumbs ?? []) {
    for (const key of PRIVATE_DATA) delete data?.[key];
  }
  return event;
}

/** An error in one corner must not end the host, and with it the work of every agent. */
export function installErrorGuards(): void {
  // The terminal may close before the application does.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  process.on('uncaughtException', error => {
    if ((error as NodeJS.ErrnoException).code !== 'EPIPE') console.error('[main] Uncaught exception:', error);
  });
  process.on('unhandledRejection', reason => console.error('[main] Unhandled rejection:', reason));
}
