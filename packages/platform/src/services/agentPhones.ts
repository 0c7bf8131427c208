import type { IMobileMcpService } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { getDesktopApi } from '../bridge/desktopApi.ts';

/** What agents do to phones at this moment, each with a way to end it from outside. */
const underWay = new Set<{ sessionId: string; ending: AbortController }>();

async function during<Answer>(
  sessionId: string,
  signal: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const call = { sessionId, ending: new AbortController() };
  underWay.add(call);
  try {
    return await work(signal ? AbortSignal.any([signal, call.ending.signal]) : call.ending.signal);
  } finally {
    underWay.delete(call);
  }
}

/** The phones as agents get them. */
export function createAgentPhones({
  mobileMcp: phones,
  device,
}: Pick<DesktopAPI, 'mobileMcp' | 'device'>): IMobileMcpService {
  return {
    initializeSession: (id, config, signal) =>
      during(id, signal, own => phones.initializeSession(id, config, own)),
    callTool: (id, name, args, signal) => during(id, signal, own => phones.callTool(id, name, args, own)),
    takeScreenshot: (id, signal) => during(id, signal, own => phones.takeScreenshot(id, own)),
    getScreenSize: (id, signal) => during(id, signal, own => phones.getScreenSize(id, own)),
    getActiveDevice: id => phones.getActiveDevice(id),
    // An older host does not know it yet.
    release: async id => phones.release(id),
    findRunningAvd: avdName => device.findRunningAvd(avdName),
  };
}

/** Takes the session's browser and phone from its agents, and from those that they have sent out. */
export async function leaveApp(sessionId: string): Promise<void> {
  for (const call of underWay) {
    // Agents that were sent out have the id of the session before theirs.
    if (`${call.sessionId}:`.startsWith(`${sessionId}:`)) call.ending.abort();
  }
  await getDesktopApi()?.computerUse.cleanupSession(sessionId);
}
