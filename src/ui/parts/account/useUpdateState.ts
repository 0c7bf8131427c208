/*
 * Turns the updater's events into a single state for the page. It subscribes first and then asks
 * what was found earlier, so that nothing falls between the two; an event that arrives before the
 * answer wins over it. "Up to date" goes back to idle after three seconds. The setter is handed
 * out too, so a caller can put a state of its own in place until the next event.
 */
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { useEffect, useState } from 'react';

export type UpdateState =
  | { name: 'idle' | 'checking' | 'up-to-date' }
  | { name: 'downloading'; version: string; percent: number }
  | { name: 'ready'; version: string }
  | { name: 'error'; reason: string };

/** How long "up to date" stays. */
const NEWS_MS = 3000;

/** What the host tells of an update, and what it has found before this page was opened. */
export function useUpdateState(updater: DesktopAPI['updater']) {
  const [state, setState] = useState<UpdateState>({ name: 'idle' });
  useEffect(() => {
    let hasNews = false;
    const show = (next: UpdateState) => {
      hasNews = true;
      setState(next);
    };
    // Progress alone does not count as news. On a page opened in the middle of a download it
    // changes nothing, because the state is still idle, and the answer to getInfo must yet bring
    // the version.
    const listeners = [
      updater.onCheckingForUpdate(() => show({ name: 'checking' })),
      updater.onUpdateAvailable(({ version }) => show({ name: 'downloading', version, percent: 0 })),
      updater.onDownloadProgress(({ percent }) =>
        setState(now => (now.name === 'downloading' ? { ...now, percent } : now)),
      ),
      updater.onUpdateDownloaded(({ version }) => show({ name: 'ready', version })),
      updater.onUpdateNotAvailable(() => show({ name: 'up-to-date' })),
      updater.onUpdateError(reason => show({ name: 'error', reason })),
    ];
    updater.getInfo().then(
      ({ updateInfo, isDownloading, downloadProgress: percent }) => {
        if (hasNews || !updateInfo) return;
        const { version } = updateInfo;
        // Found but neither downloading nor at 100 percent, an update leaves the state idle.
        if (isDownloading) setState({ name: 'downloading', version, percent });
        // A download that broke off is tried again with the next check.
        else if (percent === 100) setState({ name: 'ready', version });
      },
      () => {},
    );
    return () => {
      for (const stop of listeners) stop();
    };
  }, [updater]);

  const isNews = state.name === 'up-to-date';
  // Depends on the flag and not on the whole state. If "ready" follows within the three seconds,
  // the flag falls and the cleanup stops the timer, which would otherwise wipe "ready" out.
  useEffect(() => {
    if (!isNews) return;
    const timer = setTimeout(() => setState({ name: 'idle' }), NEWS_MS);
    return () => clearTimeout(timer);
  }, [isNews]);
  return { state, setState };
}
