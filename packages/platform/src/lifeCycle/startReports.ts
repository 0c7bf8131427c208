// Who is told how the product is used: the web service that keeps the user's records, and nobody without one.
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { setProductTracker, setTelemetrySink } from '../bridge/telemetry.ts';
import type { ApiClient } from '../bridge/webClient.ts';
import { createTracker } from '../reports/analyticsTracker.ts';
import { RemoteAnalyticsSink } from '../reports/remoteAnalyticsSink.ts';
import { noteRunPictures } from '../runs/sharedPictures.ts';
import { currentUserAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';

export function startReports(webApiUrl: string, client: ApiClient): void {
  const sink = new RemoteAnalyticsSink(
    client,
    (sessionId, addresses) => void noteRunPictures(sessionId, addresses),
  );
  setTelemetrySink(sink);
  window.addEventListener('beforeunload', () => void sink.flush());

  const host = getDesktopApi();
  const tracker = createTracker({
    client: host ? 'desktop-tovel' : 'web-app',
    endpoint: `${webApiUrl}/api/t`,
  });
  setProductTracker(tracker);
  host?.analytics.onForward(({ occurredAt, ...activity }) => {
    tracker.trackEvent({ ...activity, ...(occurredAt && { occurredAt: new Date(occurredAt) }) });
  });

  // At first nobody knows: whoever has signed out has closed the window, and their name may still be there.
  let known: string | null | undefined;
  const identify = () => {
    const id = appStore.get(currentUserAtom)?.id ?? null;
    if (id === known) return;
    known = id;
    if (id) tracker.identify(id);
    else tracker.reset();
  };
  identify();
  appStore.sub(currentUserAtom, identify);
}
