/*
 * Turns the table of channel rows into the object that the page calls. `createBridge` walks the
 * members, `forward` their rows, and `method` makes one function of each row: a request packs its
 * arguments for the port, an event registers a callback. Events that wait are subscribed while the
 * bridge is being built, so it has to exist before the first payload arrives.
 */
import { api, type DesktopAPI, type LocalMembers, logNotice } from '@zorvanta/shared/channels';
import type { EventRow, RequestRow } from '@zorvanta/shared/channels/rows';
import type { PagePort } from '@zorvanta/shared/port';

/** Builds the object through which the page reaches its host. It forwards and decides nothing. */
export function createBridge(port: PagePort, local: LocalMembers): DesktopAPI {
  const members = Object.entries(api).map(([name, rows]) => [name, forward(port, rows)]);
  const remote = Object.fromEntries(members) as DesktopAPI;
  return {
    ...remote,
    log: (...entry) => port.notify(logNotice.channel, entry),
    getPathForFile: local.getPathForFile,
    windowControls: { ...remote.windowControls, platform: local.platform },
    computerUse: { ...remote.computerUse, allowsLocalFileUrls: () => true },
  };
}

function forward(port: PagePort, rows: Record<string, RequestRow | EventRow>) {
  const methods = Object.entries(rows).map(([name, row]) => [name, method(port, row)]);
  return Object.fromEntries(methods);
}

function method(port: PagePort, row: RequestRow | EventRow) {
  if (row.kind === 'event') {
    return row.waits
      ? listenFromStart(port, row.channel)
      : (callback: Listener) => port.subscribe(row.channel, callback);
  }
  return (...parameters: never[]) => {
    // With no parameters this is undefined and no signal is found. For `read('/a.log', signal)`
    // the signal is cut off, so `pack` gets only the path and doesn't take the signal for the
    // optional record.
    const last: unknown = parameters.at(-1);
    const signal = last instanceof AbortSignal ? last : undefined;
    const own = signal ? parameters.slice(0, -1) : parameters;
    return port.request(row.channel, row.pack(...own), signal);
  };
}

type Listener = (payload: unknown) => void;

function listenFromStart(port: PagePort, channel: string) {
  const early: unknown[] = [];
  const stopKeeping = port.subscribe(channel, payload => early.push(payload));
  return (callback: Listener) => {
    stopKeeping();
    const stop = port.subscribe(channel, callback);
    // `splice(0)` empties the list as it hands it over, so only the first callback gets the early
    // payloads, in order of arrival.
    for (const payload of early.splice(0)) callback(payload);
    return stop;
  };
}
