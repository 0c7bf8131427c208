import { getWebClient } from './webClient.ts';

const MAX_STACK_LENGTH = 2000;

/** Tells the web service what the user did. Nobody waits for it, and its failure is nobody's business. */
export function postUserActivity(
  actionType: string,
  projectId: string,
  metadata?: Record<string, unknown>,
): void {
  post({ eventType: 'user_activity', actionType, projectId, metadata });
}

export function postAppCrash(error: string, stack?: string, metadata?: Record<string, unknown>): void {
  post({
    eventType: 'app_crash',
    actionType: 'uncaught_error',
    metadata: { error, stack: stack?.slice(0, MAX_STACK_LENGTH), ...metadata },
  });
}

function post(report: Record<string, unknown>): void {
  // In local-only use there is nobody to tell.
  getWebClient()
    ?.fetch('/api/analytics/activity', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(report),
    })
    .catch(() => {});
}
