/*
 * Answers the commands of a simulated phone's shell from state held in memory. runCommand looks up
 * the first word in COMMANDS and passes the other words, the system and the input channel to a
 * handler, which returns a Reply instead of writing output itself. The handlers share one
 * PhoneSystem: they drive its screen and change its apps and settings in place, so a later command
 * sees what an earlier one did. Unknown commands and refused arguments come back as a Reply with
 * an error text and an exit code.
 */
import { createHash } from 'node:crypto';
import type { Channel } from './adbTransport.ts';
import { packageOf } from './apk.ts';
import { findKey } from './keys.ts';
import { type App, BROWSER, DOTS_PER_INCH, LAUNCHER, PHYSICAL_SIZE, type Screen } from './screen.ts';

/**
 * serveShell takes a missing exitCode as 0 and sends nothing for absent or empty text, so `{}` is
 * a silent success.
 */
export interface Reply {
  out?: string | Buffer;
  error?: string;
  exitCode?: number;
}

/** What the commands of a phone's shell work on. */
export interface PhoneSystem {
  readonly screen: Screen;
  /**
   * Keyed by package name. The insertion order shows: ps numbers by it, and `am start -d` takes
   * the first match.
   */
  readonly apps: Map<string, App>;
  readonly properties: Record<string, string>;
  /** By "system user_rotation". */
  readonly settings: Map<string, string>;
  /** What apps show that are installed from a file. */
  readonly shopUrl: string;
}

type Command = (words: string[], system: PhoneSystem, input: Channel) => Promise<Reply> | Reply;

const KEYBOARD = 'com.google.android.inputmethod.latin';
const INSPECTED = '/sdcard/window_dump.xml';

/** Runs one command of the phone's shell; `words` are its name and its arguments. */
export async function runCommand(words: string[], system: PhoneSystem, input: Channel): Promise<Reply> {
  const [name, ...rest] = words;
  // hasOwn keeps inherited names such as "toString" from passing as commands.
  const command = Object.hasOwn(COMMANDS, name!) && COMMANDS[name!];
  if (!command) return { error: `/system/bin/sh: ${name}: inaccessible or not found\n`, exitCode: 127 };
  // getprop has to answer during the boot, because sys.boot_completed is read through it. Other
  // known commands fail with 20 until that property is '1'.
  if (name !== 'getprop' && system.properties['sys.boot_completed'] !== '1') {
    return { error: `cmd: Can't find service: ${name}\n`, exitCode: 20 };
  }
  return command(rest, system, input);
}

const COMMANDS: Record<string, Command> = {
  getprop: ([name], { properties }) => ({
    out: name
      ? `${properties[name] ?? ''}\n`
      : Object.entries(properties)
          .map(([key, value]) => `[${key}]: [${value}]\n`)
          .join(''),
  }),
  // Namespace and key are joined by a space, so `settings put system user_rotation 1` stores "1"
  // under "system user_rotation".
  settings: ([action, space, key, value = ''], system) => {
    if (action === 'get') return { out: `${system.settings.get(`${space} ${key}`) ?? 'null'}\n` };
    if (action === 'delete') {
      const isDeleted = system.settings.delete(`${space} ${key}`);
      return { out: `Deleted ${Number(isDeleted)} rows\n` };
    }
    if (action !== 'put') return refuse(`Unknown command: ${action}`);
    return changeSetting(system, `${space} ${key}`, value);
  },
  content: (words, system) => {
    const [, space] = /content:\/\/settings\/(\w+)/.exec(words.join(' ')) ?? [];
    const bound = (name: string) =>
      words.find(word => word.startsWith(`${name}:`))?.replace(/^\w+:\w:/, '') ?? '';
    return space
      ? changeSetting(system, `${space} ${bound('name')}`, bound('value'))
      : refuse('[ERROR] Unsupported operation');
  },
  wm: ([what], { screen }) => {
    if (what === 'dismiss-keyguard') {
      // Only a swipe lock gives way; a lock of another kind stays, and the reply is the same.
      if (screen.lock === 'swipe') screen.lock = undefined;
      return {};
    }
    return {
      out: what === 'size' ? `Physical size: ${PHYSICAL_SIZE}\n` : `Physical density: ${DOTS_PER_INCH}\n`,
    };
  },
  input: async ([kind, ...given], { screen }) => {
    // Words that are no numbers become NaN here, which is harmless for text and key names; the
    // check below therefore covers only tap and swipe. A swipe without a duration takes 300 ms.
    const [x = 0, y = 0, toX = 0, toY = 0, ms = 300] = given.map(Number);
    if (/^(tap|swipe)$/.test(kind!) && given.some(word => Number.isNaN(Number(word)))) {
      return refuse(`Error: Invalid arguments for command: ${kind}`, 255);
    }
    if (kind === 'tap') await screen.tap({ x, y });
    else if (kind === 'swipe') await screen.swipe({ x, y }, { x: toX, y: toY }, ms);
    else if (kind === 'text') {
      // `input text` writes a space as %s: "two%swords" is typed as "two words".
      const text = (given[0] ?? '').replaceAll('%s', ' ');
      // As Android: its keyboard has no key for them, and it types none of the text.
      if (/[^\x20-\x7e]/.test(text)) {
        return refuse('java.lang.NullPointerException: Attempt to get length of null array', 255);
      }
      await screen.type(text);
    } else if (kind === 'keyevent') {
      await pressKeys(
        given.filter(word => !word.startsWith('--')),
        screen,
      );
    } else if (kind === 'keycombination') {
      await screen.press(given.map(name => findKey(name)?.key ?? name).join('+'));
    } else return refuse(`Error: Unknown command: ${kind}`, 255);
    return {};
  },
  screencap: async (_, { screen }) => ({ out: await screen.picture() }),
  uiautomator: async ([, file = INSPECTED], { screen, settings }) => {
    const views = await screen.describe();
    // The spelling "hierchary" is that of Android's own tool, so a caller may be matching it.
    const said = `UI hierchary dumped to: ${file}\n`;
    if (file === '/dev/tty') return { out: views + said };
    // The settings map doubles as the file store: the path is the key, and `cat` reads the dump
    // back from there.
    settings.set(file, views);
    return { out: said };
  },
  cat: ([file = ''], { settings }) =>
    settings.has(file) ? { out: settings.get(file) } : refuse(`cat: ${file}: No such file or directory`),
  am: async ([action, ...words], system) => {
    if (action === 'broadcast') return { out: 'Broadcast completed: result=0\n' };
    if (action === 'force-stop') {
      if (system.apps.has(words[0]!)) await system.screen.stop(words[0]!);
      return {};
    }
    if (action !== 'start') return refuse(`Error: unknown command '${action}'`, 255);
    // With an option missing, indexOf gives -1 and this picks words[0], so `url` means something
    // only after the test for -d.
    const [component, url] = ['-n', '-d'].map(option => words[words.indexOf(option) + 1]);
    if (words.includes('-d')) {
      // "shop://cart" opens the app "com.stand.shop".
      const [scheme] = url!.split('://');
      // The scheme is compared with the last part of a package name, and the rest of the address
      // is dropped. An address whose scheme fits no app, as "https" normally would not, opens in
      // the browser in full.
      const named = [...system.apps.keys()].find(app => app.endsWith(`.${scheme}`));
      await (named ? system.screen.open(named) : system.screen.open(BROWSER, url));
      return { out: `Starting: Intent { act=android.intent.action.VIEW dat=${url} }\n` };
    }
    const [name = ''] = component?.split('/') ?? [];
    const out = `Starting: Intent { cmp=${component} }\n`;
    // The component must match in its long form: an app installed as com.stand.shop needs
    // com.stand.shop/com.stand.shop.MainActivity. The failure is told in the ordinary output, with
    // no exit code set.
    if (activityOf(name, system) !== component) {
      return { out: `${out}Error type 3\nError: Activity class {${component}} does not exist.\n` };
    }
    await system.screen.open(name);
    return { out };
  },
  monkey: async (words, system) => {
    const name = words[words.indexOf('-p') + 1]!;
    if (!system.apps.has(name)) {
      return { out: '** No activities found to run, monkey aborted.\n', exitCode: 252 };
    }
    await system.screen.open(name);
    return { out: 'Events injected: 1\n' };
  },
  pm: managePackages,
  // `cmd package list` and `pm list` are the same; slicing makes the action the first word again.
  cmd: (words, system, input) => {
    if (words[0] === 'package') return managePackages(words.slice(1), system, input);
    return refuse(`cmd: Can't find service: ${words[0]}`, 20);
  },
  // The second word is skipped: in `dumpsys activity exit-info com.stand.shop` the name is the
  // third. Without a third word, `activity` describes the view in front instead.
  dumpsys: async ([service, , name], { screen, apps }) => {
    if (service === 'input_method') {
      const isShown = (await screen.keyboardTop()) !== undefined;
      return { out: `  mInputShown=${isShown}\n  mIsInputViewShown=${isShown}\n` };
    }
    if (service === 'activity' && !name) {
      const view = (await screen.showsPage()) ? 'android.webkit.WebView' : 'android.widget.ScrollView';
      const head = `  ACTIVITY ${screen.front}/.MainActivity 7f3ab1c pid=2001\n    View Hierarchy:\n`;
      return { out: `${head}      ${view}{5a1d4e0 VFEDHVC.. ........ 0,0-720,1520}\n` };
    }
    if (service === 'activity') {
      const told = screen.exits
        .filter(exit => exit.name === name)
        .map(
          ({ process, reason }) => `  ApplicationExitInfo:\n    pid=${process} reason=${reason} status=0\n`,
        );
      return { out: told.reverse().join('') };
    }
    // A front app must have an entry in `apps`, or this lookup throws. With nothing in front, the
    // launcher counts as the activity.
    const activity = screen.front
      ? `${screen.front}/${apps.get(screen.front)!.activity}`
      : `${LAUNCHER}/${LAUNCHER}.Launcher`;
    if (service === 'window') {
      const top = await screen.keyboardTop();
      const keyboard = top
        ? `  Window #1 Window{9c0 u0 InputMethod}:\n      touchable region=SkRegion((0,${top},9999,9999))\n`
        : '';
      const toast = screen.toast
        ? '  Window #2 Window{7a1 u0 Toast}:\n    Frames: parent=[0,0][720,1600] frame=[180,1300][540,1400] last=[0,0][0,0]\n'
        : '';
      // A lock covers whatever app is in front, so it takes the focus.
      const focus = screen.lock ? 'NotificationShade' : activity;
      // Only `cur` turns with the screen: 720x1600 would become 1600x720, while `init` keeps the
      // physical size.
      const size = screen.landscape ? PHYSICAL_SIZE.split('x').reverse().join('x') : PHYSICAL_SIZE;
      return {
        out: `    init=${PHYSICAL_SIZE} ${DOTS_PER_INCH}dpi cur=${size}\n${keyboard}${toast}  mCurrentFocus=Window{5f1c3a2 u0 ${focus}}\n    mShowingDream=false mDreamingLockscreen=${!!screen.lock}\n`,
      };
    }
    if (service === 'notification') {
      const { app, text } = screen.toast ?? {};
      const queue = `  Toast Queue:\n    TextToastRecord{5d1 2000:${app}/u0a9 isSystemToast=false token=android.os.Binder@1 text=${text} duration=0}\n`;
      return { out: `Current Notification Manager state:\n${text ? queue : ''}` };
    }
    if (service === 'SurfaceFlinger') return { out: 'Display 4619827259835644672 (HWC display 0): port=0\n' };
    return refuse(`Can't find service: ${service}`);
  },
  sha1sum: ([place = ''], { apps }) => {
    // The package is the last folder of the path that `pm path` gives:
    // /data/app/com.stand.shop/base.apk yields com.stand.shop. For an installed file, `app.file`
    // is the SHA-1 that install computed.
    const app = apps.get(place.split('/').at(-2)!);
    return app ? { out: `${app.file}  ${place}\n` } : refuse(`sha1sum: ${place}: No such file or directory`);
  },
  pidof: ([name], { screen }) => {
    const process = screen.processOf(name!);
    return process ? { out: `${process}\n` } : { exitCode: 1 };
  },
  ps: (_, { apps }) => ({
    out: [
      'USER PID PPID VSZ RSS WCHAN ADDR S NAME',
      ...[...apps.keys()].map((name, index) => `u0_a${index} ${2000 + index} 300 0 0 0 0 S ${name}`),
      '',
    ].join('\n'),
  }),
};

async function managePackages(words: string[], system: PhoneSystem, input: Channel): Promise<Reply> {
  const [action] = words;
  const { apps, screen } = system;
  // Options may come before the package name, since the last word is taken for it, as in `pm
  // uninstall --user 0 com.stand.shop`.
  const named = words.at(-1)!;
  if (action === 'list' && words[1] === 'features') return { out: 'feature:android.hardware.touchscreen\n' };
  if (action === 'list') {
    const listed = [...apps].filter(([, app]) => !words.includes('-3') || !app.system);
    return { out: listed.map(([name]) => `package:${name}\n`).join('') };
  }
  if (action === 'query-activities') {
    return { out: [...apps.keys()].map(name => `    ActivityInfo:\n      packageName=${name}\n`).join('') };
  }
  if (action === 'resolve-activity') {
    if (named === 'android.intent.category.HOME') return { out: `${LAUNCHER}/.Launcher\n` };
    const activity = activityOf(named, system);
    return {
      out: activity ? `priority=0 preferredOrder=0 match=0x108000\n${activity}\n` : 'No activity found\n',
    };
  }
  if (action === 'path') {
    return apps.has(named) ? { out: `package:/data/app/${named}/base.apk\n` } : { exitCode: 1 };
  }
  if (action === 'clear') {
    // Answered before the lookup in `apps`, so clearing the keyboard succeeds whether or not it is
    // listed there, and changes nothing.
    if (named === KEYBOARD) return { out: 'Success\n' };
    if (!apps.has(named)) return { out: 'Failed\n', exitCode: 1 };
    await screen.forget(named);
    return { out: 'Success\n' };
  }
  if (action === 'uninstall') {
    if (!apps.has(named)) return { out: `Failure [DELETE_FAILED_INTERNAL_ERROR]\n`, exitCode: 1 };
    // The screen lets go of the app while its entry still exists; dumpsys relies on finding the
    // front app in `apps`.
    await screen.forget(named);
    apps.delete(named);
    return { out: 'Success\n' };
  }
  if (action === 'install') {
    // The package arrives on the input channel, and -S tells how many bytes to wait for.
    const content = await readFile(input, Number(words[words.indexOf('-S') + 1]));
    const name = packageOf(content);
    if (!name) return { out: 'Failure [INSTALL_PARSE_FAILED_NOT_APK]\n', exitCode: 1 };
    // What runs of the old build ends.
    if (apps.has(name)) await screen.stop(name);
    const file = createHash('sha1').update(content).digest('hex');
    const activity = `${name}.MainActivity`;
    // Setting an existing name replaces the app but keeps its place in the order. com.stand.shop
    // gets the short name "shop", and without `system` it is listed under -3.
    apps.set(name, { name: name.split('.').at(-1)!, activity, url: system.shopUrl, file });
    return { out: 'Success\n' };
  }
  return refuse(`Unknown command: ${action}`, 255);
}

function activityOf(name: string, { apps }: PhoneSystem): string | undefined {
  const app = apps.get(name);
  return app && `${name}/${app.activity}`;
}

/**
 * Reads until `size` bytes have come: for 10 bytes in parts of 4 and 6, `missing` goes 10, 6, 0.
 * If the channel ends early, the result is simply shorter.
 */
async function readFile(input: Channel, size: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  for (let missing = size; missing > 0; missing -= parts.at(-1)!.length) {
    const part = await input.read();
    if (!part) break;
    parts.push(part);
  }
  return Buffer.concat(parts);
}

function changeSetting({ settings, screen }: PhoneSystem, name: string, value: string): Reply {
  settings.set(name, value);
  // Rotations 1 and 3 are the quarter turns, so they alone mean landscape. Both `settings put` and
  // `content` come through here, which keeps the screen in step with the stored value.
  if (name === 'system user_rotation') screen.landscape = value === '1' || value === '3';
  return {};
}

/**
 * The first key alone decides on BACK or HOME. Otherwise the keys go to the screen as separate
 * arguments, and names without a key are dropped.
 */
async function pressKeys(names: string[], screen: Screen): Promise<void> {
  const keys = names.map(findKey);
  const [first] = keys;
  if (first?.name === 'BACK') await screen.back();
  else if (first?.name === 'HOME') await screen.home();
  else await screen.press(...keys.flatMap(key => key?.key ?? []));
}

const refuse = (error: string, exitCode = 1): Reply => ({ error: `${error}\n`, exitCode });
