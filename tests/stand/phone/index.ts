// A phone without Android: adb lists it as a running emulator, and it shows the stand's shop as an app.
import type { Page } from 'playwright-core';
import { type Defect, startSite } from '../site/index.ts';
import { Phone } from './phone.ts';
import { Tools } from './tools.ts';

export { hasAdb } from './tools.ts';

/** The shop, as an app of the phone. Each of its editions is one as well: "com.stand.cart.a". */
export const SHOP_APP = 'com.stand.shop';

/** As `adb devices` words it; "unplugged" is not listed at all. */
export type Connection = 'device' | 'unauthorized' | 'offline' | 'unplugged';

export interface ShownApp {
  url: string;
  /** Its pages pass for views of the system. All others open in a web view inside the app. */
  isNative?: boolean;
  /** Nobody may debug it, so its web views do not tell their address. */
  isSealed?: boolean;
}

export interface StandPhoneOptions {
  /** The name of its virtual device, by which `emulator -avd` starts it. No blanks. */
  avdName?: string;
  /** Address that the shop's app shows. Without it the phone starts a shop of its own. */
  shopUrl?: string;
  /** What is broken in a shop of its own. */
  defects?: readonly Defect[];
  /** More apps, each a name ("com.stand.board") and what it shows: mostly an address. */
  apps?: Record<string, string | ShownApp>;
  /** Another phone whose adb server and virtual devices it shares. Without it the phone gets an adb server of its own. */
  beside?: StandPhone;
  /** False for a virtual device that nobody has started yet. */
  running?: boolean;
  connection?: Connection;
  /** Time from its start until it says that it has booted. */
  bootMs?: number;
  /** For people who try the application: the adb server that everybody uses, and a port where it looks for emulators. */
  public?: boolean;
}

export interface ReceivedCommand {
  /** As the phone's shell took it, without its quotes: "input tap 300 500". */
  text: string;
  serial: string;
  at: number;
}

export interface Disturbance {
  /** The answer comes this much later. */
  delayMs?: number;
  /** No answer ever comes; the command is carried out first ("after") or not at all ("before"). */
  hang?: 'before' | 'after';
  /** Answers this instead of carrying the command out. */
  answer?: { text: string; exitCode?: number };
  /** How many commands meet with it; all unless stated. */
  times?: number;
}

export interface StandPhone {
  readonly avdName: string;
  /** The serial that adb knows it by, "emulator-…". It changes with each start. */
  readonly serial: string;
  readonly running: boolean;
  /** To put over `process.env` for whoever is to find this phone: PATH, ANDROID_HOME, ANDROID_ADB_SERVER_PORT. */
  readonly environment: Record<string, string>;
  readonly shopUrl: string;
  /** What reached the phone's shell, oldest first, over all its starts. */
  readonly commands: readonly ReceivedCommand[];
  /** The page on its screen, to look at what the shop made of it. */
  page(): Promise<Page>;
  /** How it is connected from now on. */
  connect(connection: Connection): Promise<void>;
  /** Commands that match meet with trouble until the returned function is called. */
  disturb(commands: RegExp, disturbance: Disturbance): () => void;
  rotate(to: 'portrait' | 'landscape'): Promise<void>;
  /** The app in front ends, or the named one, as in a crash. Android itself may start it again. */
  crash(isStartedAgain?: boolean, name?: string): Promise<void>;
  /** Behind a lock screen that a swipe puts away, or only a secret. Nothing takes the lock away. */
  lock(by?: 'swipe' | 'secret'): void;
  /** The emulator ends, as in a crash: commands under way break off. `emulator -avd` or `returnAs` starts it again. */
  quit(): Promise<void>;
  /** Starts it again under this serial ("emulator-5600"), or under a new one. Resolves once adb lists it. */
  returnAs(serial?: string): Promise<void>;
  /** Ends it for good; with the last phone goes its adb server. */
  end(): Promise<void>;
}

/** Resolves once adb lists it. Its browser starts with the first look at the screen. */
export async function startStandPhone(options: StandPhoneOptions = {}): Promise<StandPhone> {
  const { beside, running = true, connection = 'device', bootMs = 0, defects, apps = {} } = options;
  const site = options.shopUrl ? undefined : await startSite({ defects });
  const tools = options.public ? undefined : ((beside && toolsOf.get(beside)) ?? (await Tools.open()));
  const phone = new Phone({
    avdName: options.avdName ?? `Stand_Phone_${(tools?.devices.size ?? 0) + 1}`,
    shopUrl: options.shopUrl ?? site!.url,
    apps,
    adbPort: tools?.adbPort ?? Number(process.env.ANDROID_ADB_SERVER_PORT ?? 5037),
    environment: tools?.environment ?? {},
    firstPort: options.public ? 5554 : undefined,
    connection,
    bootMs,
    async onEnd(ended) {
      await site?.close();
      if (tools?.devices.delete(ended) && !tools.devices.size) tools.close();
    },
  });
  if (tools) {
    tools.devices.add(phone);
    toolsOf.set(phone, tools);
  }
  if (running) await phone.start();
  // Who tries the application may start adb later, or never.
  if (running && tools) await phone.listed();
  return phone;
}

const toolsOf = new WeakMap<StandPhone, Tools>();
