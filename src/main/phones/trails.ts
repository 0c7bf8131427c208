import { type PlaceOptions, readAddresses } from './secretPlace.ts';
import type { SessionPhone } from './sessionPhone.ts';
import { HOME_SCREEN, Trail } from './trail.ts';
import { showsPage } from './webPages.ts';

/** By phone and app: agents take over from each other where the last one has got to. */
export class Trails {
  readonly #options: Pick<PlaceOptions, 'adb' | 'devices'>;
  readonly #known = new Map<string, Trail>();

  constructor(options: Pick<PlaceOptions, 'adb' | 'devices'>) {
    this.#options = options;
  }

  of({ deviceId }: SessionPhone, app: string): Trail {
    const place = `${deviceId} ${app}`;
    const trail = this.#known.get(place) ?? new Trail(app);
    this.#known.set(place, trail);
    return trail;
  }

  /** Before an action is carried out. */
  async follow(
    phone: SessionPhone,
    tool: string,
    args: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<void> {
    if (!phone.config?.appIdentifier && !phone.hasSecret) this.#enterApp(phone, tool, args);
    const { deviceId, platform, trail } = phone;
    const { adb, devices } = this.#options;
    await trail?.follow(tool, args, {
      // Of an iPhone's app nobody can tell.
      isRunning: async app => platform === 'ios' || (await devices.findProcess(deviceId, app, signal)) !== '',
      // An iPhone's listing tells.
      showsPage: async app => platform !== 'ios' && showsPage(adb, deviceId, app, signal),
      readAddresses: (shown, at) =>
        readAddresses(this.#options, phone, { shown, tested: trail.app, at }, signal),
    });
  }

  /**
   * Only the user's task names the app under test, and so the agent opens it by itself. Once it has signed in there, others
   * are only visited, such as one for mail.
   */
  #enterApp(phone: SessionPhone, tool: string, args: Record<string, unknown>): void {
    if (tool === 'mobile_launch_app') phone.trail = this.of(phone, String(args.packageName));
    // The next look tells what has opened there.
    else if (HOME_SCREEN.test(phone.seenApp ?? '')) phone.trail = undefined;
  }
}
