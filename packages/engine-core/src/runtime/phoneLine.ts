// Which task has which phone. A phone works for one at a time, since each begins with the app as new: the next one waits
// here, and says for what.
import type { ChatSession, MobileConfig } from '@zorvanta/shared-types';
import type { IMobileMcpService } from '../contracts/mobileService.ts';
import type { AgentSessionEvents, BaseDeps } from '../contracts/runtime.ts';
import { unlessAborted } from '../ground/abort.ts';
import type { TypedEmitter } from '../ground/emitter.ts';
import { clipped } from '../reading/words.ts';
import { configuredDevice, deviceLabel } from './configuredPhone.ts';

/** A runtime, in the middle of a turn. */
export interface PhoneUser extends Pick<TypedEmitter<AgentSessionEvents>, 'emit'> {
  readonly runAbortSignal: AbortSignal | undefined;
  readonly baseDeps: Pick<BaseDeps, 'mobileMcpService'>;
}

interface Task {
  user: PhoneUser;
  sessionId: string;
  config: MobileConfig;
  /** For people. */
  name: string;
  end: PromiseWithResolvers<void>;
  /** Nobody else has had the phone since the session's last task. */
  isAsLeft: boolean;
}

/** All that have a phone or wait for one, in the order in which they came. */
const line: Task[] = [];
/** By the phone's name, the session that had it last. */
const lastSessions = new Map<string, string>();

const LONGEST_NAME = 60;

/** Until the turn ends. Tells whether the phone is as this session has left it. */
export async function takePhone(
  user: PhoneUser,
  { id: sessionId, config: { mobileConfig: config = {} } }: ChatSession,
  task: string,
): Promise<boolean> {
  const known = line.find(each => each.user === user);
  if (known) return known.isAsLeft;
  const own: Task = {
    ...{ user, sessionId, config, name: clipped(task, LONGEST_NAME), isAsLeft: true },
    end: Promise.withResolvers(),
  };
  const before = [...line];
  line.push(own);
  const { mobileMcpService: phones } = user.baseDeps;
  const { deviceMode, avdName } = config;
  const running = deviceMode === 'avd' && avdName ? await phones?.findRunningAvd?.(avdName) : undefined;
  const names = [configuredDevice(config), running].filter(name => typeof name === 'string');
  for (const other of before) {
    const others = phones && line.includes(other) ? await namesOf(other, phones) : [];
    if (!others.some(name => names.includes(name))) continue;
    const wait = `Waiting for the phone "${deviceLabel(config)}", which is at work for "${other.name}"`;
    await tellDuring(user, sessionId, wait, () =>
      unlessAborted(user.runAbortSignal, () => other.end.promise),
    );
  }
  for (const name of names) {
    own.isAsLeft &&= (lastSessions.get(name) ?? sessionId) === sessionId;
    lastSessions.set(name, sessionId);
  }
  return own.isAsLeft;
}

export function leavePhone(user: PhoneUser): void {
  const place = line.findIndex(each => each.user === user);
  if (place < 0) return;
  const [{ sessionId, end }] = line.splice(place, 1) as [Task];
  user.baseDeps.mobileMcpService?.release?.(sessionId).catch(() => {});
  end.resolve();
}

/** A virtual phone goes by its own name, and by another one each time that it is started. */
async function namesOf({ sessionId, config }: Task, phones: IMobileMcpService): Promise<string[]> {
  const { deviceId, avdName } = await phones.getActiveDevice(sessionId);
  return [configuredDevice(config), deviceId, avdName].filter(name => typeof name === 'string');
}

/** Shows what the agent is at, before it has done anything by itself. */
export async function tellDuring<Result>(
  user: Pick<PhoneUser, 'emit'>,
  sessionId: string,
  intent: string,
  work: () => PromiseLike<Result>,
): Promise<Result> {
  const tell = (status: 'started' | 'completed') => {
    const action = { actionName: 'prepare_phone', intent, status, stepIndex: 0 };
    user.emit('action:progress', { sessionId, action });
  };
  tell('started');
  const result = await work();
  tell('completed');
  return result;
}
