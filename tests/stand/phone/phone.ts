/*
 * Plays an Android emulator to an adb server: one port for the console, the next one for adb, and
 * behind them a screen drawn by a browser. A start opens the ports, builds a new system and keeps
 * announcing the phone while adb is not attached. Commands from adb are recorded, may meet a
 * disturbance, and otherwise go on to the shell. The connection decides what a socket from adb
 * gets, so a change of it drops the open sockets first. Quitting takes down ports, sockets and
 * screen, while the apps, the recorded commands and the disturbances outlast it.
 */
import { createServer, type Server, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { askAdbServer, stateOf } from './adbServer.ts';
import { type Channel, serveAdb } from './adbTransport.ts';
import { editionsOf } from './editions.ts';
import {
  type Connection,
  type Disturbance,
  type ReceivedCommand,
  SHOP_APP,
  type ShownApp,
  type StandPhone,
} from './index.ts';
import { servePages } from './pageService.ts';
import { type App, Screen } from './screen.ts';
import { type PhoneSystem, type Reply, runCommand } from './shell.ts';
import { serveShell } from './shellService.ts';
import { listen, type VirtualDevice } from './tools.ts';

const ANNOUNCE_MS = 100;
const LISTED_WITHIN_MS = 10_000;
/** Below the ports that systems give out by themselves, and above those where every adb server looks for emulators. */
const PORTS = { first: 20_000, last: 30_000 };
const BANNER =
  'device::ro.product.name=stand;ro.product.model=Stand_Phone;ro.product.device=stand;features=shell_v2,cmd';

export interface PhoneSettings {
  avdName: string;
  shopUrl: string;
  apps: Record<string, string | ShownApp>;
  adbPort: number;
  environment: Record<string, string>;
  connection: Connection;
  bootMs: number;
  /**
   * Where the search for free ports begins if no serial is asked for. Without it the beginning is
   * drawn at random.
   */
  firstPort?: number;
  onEnd(phone: Phone): Promise<void>;
}

export class Phone implements StandPhone, VirtualDevice {
  readonly avdName: string;
  readonly environment: Record<string, string>;
  readonly shopUrl: string;
  readonly commands: ReceivedCommand[] = [];
  readonly #settings: PhoneSettings;
  /**
   * Kept in the order they were added, which decides between several that match the same command.
   */
  readonly #disturbances = new Set<{ commands: RegExp; left: number; trouble: Disturbance }>();
  readonly #apps: Map<string, App>;
  /** The ears of the console and of adb; none while it is off. */
  #servers: Server[] = [];
  #sockets = new Set<Socket>();
  /**
   * Whether adb holds a socket to the phone; as long as it does, nothing is announced.
   */
  #attached = false;
  #connection: Connection;
  /**
   * Stays when the phone goes off, so that its serial can still be read and the next start can
   * avoid it.
   */
  #console = 0;
  #system?: PhoneSystem;
  #stopped = Promise.withResolvers<void>();

  constructor(settings: PhoneSettings) {
    this.#settings = settings;
    this.avdName = settings.avdName;
    this.environment = settings.environment;
    this.shopUrl = settings.shopUrl;
    this.#connection = settings.connection;
    // A later entry replaces an earlier one of the same package, so the settings can put another
    // app in place of the shop or Chrome. What a ShownApp brings is laid over the defaults before
    // it.
    this.#apps = new Map([
      [SHOP_APP, { name: 'Brindlewick', activity: '.MainActivity', url: settings.shopUrl }],
      ['com.android.chrome', { name: 'Chrome', activity: '.Main', url: 'about:blank', system: true }],
      ...editionsOf(settings.shopUrl),
      ...Object.entries(settings.apps).map(([name, shown]): [string, App] => [
        name,
        {
          ...{ name, activity: '.MainActivity', hidden: true },
          ...(typeof shown === 'string' ? { url: shown } : shown),
        },
      ]),
    ]);
  }

  get serial(): string {
    return `emulator-${this.#console}`;
  }

  get running(): boolean {
    return this.#servers.length > 0;
  }

  async page(): Promise<Page> {
    if (!this.#system) throw new Error('The phone is off.');
    return this.#system.screen.page();
  }

  async start(serial?: string): Promise<void> {
    if (this.running) throw new Error(`The phone runs already, as ${this.serial}.`);
    this.#stopped = Promise.withResolvers();
    // "emulator-20004" asks for port 20004 and no other; without a serial the choice is free.
    await this.#listen(serial && Number(/\d+$/.exec(serial)));
    const properties: Record<string, string> = {
      'ro.build.version.release': '14',
      'ro.build.version.sdk': '34',
      'ro.product.model': 'Stand Phone',
      'ro.boot.qemu.avd_name': this.avdName,
    };
    // The timer holds the properties of this start alone, so one left over from before a restart
    // cannot mark the new system as booted.
    setTimeout(() => {
      properties['sys.boot_completed'] = '1';
    }, this.#settings.bootMs).unref();
    this.#system = {
      screen: new Screen(this.#apps),
      apps: this.#apps,
      properties,
      settings: new Map(),
      shopUrl: this.shopUrl,
    };
    void this.#keepAnnouncing(this.#servers);
  }

  /**
   * Once adb has dropped the phone and the new state is set, the announcer makes adb attach again.
   * An unplugged phone is not announced and stays away.
   */
  async connect(connection: Connection): Promise<void> {
    await this.#disappear();
    this.#connection = connection;
    await this.listed();
  }

  /** Resolves when adb knows it as it is. */
  async listed(): Promise<void> {
    // For a phone that is off or unplugged, the wait is for adb to list nothing.
    const expected = this.#connection === 'unplugged' || !this.running ? undefined : this.#connection;
    const limit = Date.now() + LISTED_WITHIN_MS;
    while ((await stateOf(this.#settings.adbPort, this.serial)) !== expected) {
      if (Date.now() > limit) throw new Error(`adb does not list ${this.serial} as "${expected}".`);
      await wait(10);
    }
  }

  /** For a moment adb calls what has gone "offline", which could be taken for what comes next. */
  async #disappear(): Promise<void> {
    // Set before the sockets close, or adb could attach again in the old state.
    this.#connection = 'unplugged';
    this.#hangUp();
    await this.listed();
  }

  /**
   * With 2 times it meets two commands and lets the third through; without a number it lasts until
   * the returned function is called.
   */
  disturb(commands: RegExp, trouble: Disturbance): () => void {
    const disturbance = { commands, left: trouble.times ?? Number.POSITIVE_INFINITY, trouble };
    this.#disturbances.add(disturbance);
    return () => this.#disturbances.delete(disturbance);
  }

  async rotate(to: 'portrait' | 'landscape'): Promise<void> {
    this.#system!.settings.set('system user_rotation', to === 'landscape' ? '1' : '0');
    this.#system!.screen.landscape = to === 'landscape';
    // The screen takes its new size when its page is asked for, 760 by 360 in landscape; the flag
    // alone does not turn it.
    await this.page();
  }

  async crash(isStartedAgain = false, name?: string): Promise<void> {
    const { screen } = this.#system!;
    // Read before the stop, which goes to the home screen and leaves no app in front. The data of
    // the app survives, as its browser context stays open.
    const app = name ?? screen.front!;
    await screen.stop(app, 4);
    if (isStartedAgain) await screen.open(app);
  }

  lock(by?: 'swipe' | 'secret'): void {
    this.#system!.screen.lock = by;
  }

  /**
   * Closing a server ends no open connection, so the sockets are destroyed as well. The system is
   * let go before its screen ends: page() throws from then on, and whoever waits for stopped()
   * does not wait for the browser.
   */
  async quit(): Promise<void> {
    if (!this.running) return;
    for (const server of this.#servers) server.close();
    this.#servers = [];
    this.#hangUp();
    const system = this.#system;
    this.#system = undefined;
    this.#stopped.resolve();
    await system?.screen.end();
  }

  stopped(): Promise<void> {
    return this.#stopped.promise;
  }

  async returnAs(serial?: string): Promise<void> {
    await this.start(serial);
    await this.listed();
  }

  async end(): Promise<void> {
    await this.quit();
    await this.#settings.onEnd(this);
  }

  /** The console's port gives the phone its name, and adb finds it one port higher. */
  async #listen(wanted?: number | ''): Promise<void> {
    const { first, last } = PORTS;
    // A drawn port is even: 0.5 gives 20000 + 2 * 2500 = 25000. The highest is 29998, with adb at
    // 29999.
    let port =
      wanted || this.#settings.firstPort || first + 2 * Math.floor((Math.random() * (last - first)) / 2);
    for (;;) {
      const servers = [
        createServer(socket => this.#serveConsole(socket)),
        createServer(socket => this.#serveAdb(socket)),
      ];
      try {
        // Another start is another serial, unless it is asked for.
        if (!wanted && port === this.#console) throw Object.assign(new Error(), { code: 'EADDRINUSE' });
        for (const [index, server] of servers.entries()) await listen(server, port + index);
        // Set when both ports are open; until then the phone does not count as running.
        this.#servers = servers;
        this.#console = port;
        return;
      } catch (error) {
        // The first port may be open already when the second turns out to be taken.
        for (const server of servers) server.close();
        // A serial that was asked for is had or the start fails. Otherwise a taken pair moves the
        // search on, from 25000 to 25002.
        if (wanted || (error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
        port += 2;
      }
    }
  }

  /** An adb server that starts anew has forgotten all phones. */
  async #keepAnnouncing(servers: Server[]): Promise<void> {
    // Quitting puts another array in place, so an old loop ends even if the phone runs again by
    // then.
    while (this.#servers === servers) {
      if (!this.#attached && this.#connection !== 'unplugged') {
        await askAdbServer(this.#settings.adbPort, `host:emulator:${this.#console + 1}`);
      }
      await wait(ANNOUNCE_MS, undefined, { ref: false });
    }
  }

  #hangUp(): void {
    for (const socket of this.#sockets) socket.destroy();
  }

  #hold(socket: Socket): void {
    this.#sockets.add(socket);
    // An error on a socket that nobody listens for would bring down the whole process.
    socket.on('error', () => {});
    socket.on('close', () => this.#sockets.delete(socket));
  }

  #serveConsole(socket: Socket): void {
    this.#hold(socket);
    // Once for the greeting, once for the password that it does not ask for.
    socket.write('Android Console\r\nOK\r\nOK\r\n');
    socket.on('data', data => {
      for (const line of String(data).split(/\r?\n/)) {
        if (line === 'avd name') socket.write(`${this.avdName}\r\nOK\r\n`);
        else if (line === 'kill') void this.quit();
        else if (line === 'quit') socket.end();
      }
    });
  }

  #serveAdb(socket: Socket): void {
    if (this.#connection === 'unplugged') {
      socket.destroy();
      return;
    }
    this.#hold(socket);
    // Holds for an offline phone too: it sends no greeting, but its socket is open and needs no
    // further announcement.
    this.#attached = true;
    socket.on('close', () => {
      this.#attached = false;
    });
    // An adb server that gets no greeting calls the phone offline.
    if (this.#connection === 'offline') return;
    serveAdb(socket, {
      banner: BANNER,
      authorized: this.#connection === 'device',
      service: (name, channel) =>
        name.startsWith('localabstract:')
          ? servePages(name, channel, this.#system!.screen)
          : serveShell(name, channel, words => this.#run(words, channel)),
    });
  }

  async #run(words: string[], channel: Channel): Promise<Reply> {
    const text = words.join(' ');
    const system = this.#system!;
    this.commands.push({ text, serial: this.serial, at: Date.now() });
    const met = [...this.#disturbances].find(({ commands, left }) => left > 0 && commands.test(text));
    if (met) met.left -= 1;
    const { hang, answer, delayMs } = met?.trouble ?? {};
    // A ready answer and a hang "before" both keep the command from being carried out. With any
    // other hang it takes effect and the reply alone is held back; a delay, too, comes after the
    // effect.
    const reply = answer
      ? { out: answer.text, exitCode: answer.exitCode }
      : hang === 'before'
        ? {}
        : await runCommand(words, system, channel);
    if (delayMs) await wait(delayMs);
    // Until whoever waits for the answer gives up.
    while (hang && (await channel.read()));
    return reply;
  }
}
