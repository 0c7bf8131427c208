import { setTimeout as pause } from 'node:timers/promises';
import type { MobileMcpToolResult, ScreenElement } from '@zorvanta/engine-core';
import { isLogin, READABLE_SECRET, TypedSecrets, withoutStored } from '@zorvanta/engine-core/browser';
import type { SecretsStore } from '../secretsStore.ts';
import { emptyFocusedField, lettersWithoutKey, pressEnter, typeOnAndroid } from './androidKeys.ts';
import { inspect } from './androidScreen.ts';
import { says, textIn } from './answers.ts';
import type { DeviceManagerService } from './deviceManager.ts';
import { type PlaceOptions, refuseField, refuseOnPhone, type Sight, shownAddress } from './secretPlace.ts';
import type { SessionPhone } from './sessionPhone.ts';
import { FIELD } from './trail.ts';

type Args = Record<string, unknown>;

/** Code fields have one box for each digit, and jump to the next one only when they see a key. */
const CODE = /^\d{4,8}$/;
const DIGIT_DELAY_MS = 150;

/** An app of the device server's maker, which lets it paste what has no key. */
const PASTES = 'com.mobilenext.devicekit';

export interface Typing {
  text: string;
  /** Press Enter afterwards. */
  submit?: boolean;
  /** Empty the field first. Only on Android. */
  replaces?: boolean;
}

export interface KeyboardOptions extends PlaceOptions {
  devices: Pick<DeviceManagerService, 'listInstalledApps' | 'findProcess'>;
  secrets: Pick<SecretsStore, 'getProjectCredentialSecret' | 'listProjectSecrets'>;
  /** Nothing where the device server reads the screen itself, which leaves out password fields. */
  readIphone(phone: SessionPhone, signal?: AbortSignal): Promise<ScreenElement[] | undefined>;
  /** Calls a tool of the device server. */
  ask(phone: SessionPhone, tool: string, args: Args, signal?: AbortSignal): Promise<MobileMcpToolResult>;
}

/** Types texts and stored secrets into whatever has the focus on a phone. */
export class Keyboard {
  readonly #options: KeyboardOptions;
  /** A field may go on showing what was typed into it. */
  readonly #typedSecrets = new TypedSecrets();

  constructor(options: KeyboardOptions) {
    this.#options = options;
  }

  /** Nothing happens to the field when the phone cannot type all of the text. */
  async type(phone: SessionPhone, typing: Typing, signal?: AbortSignal): Promise<MobileMcpToolResult> {
    const { text, submit = false, replaces = false } = typing;
    const { adb, ask } = this.#options;
    const isAndroid = phone.platform === 'android';
    const keyless = isAndroid ? lettersWithoutKey(text) : [];
    if (keyless.length > 0 && !(await this.#canPaste(phone, signal))) {
      throw new Error(
        `This phone has no keys for ${keyless.map(letter => `"${letter}"`).join(', ')}, so nothing was typed and the field is as it was. That is a limit of the phone, and no fault of the app.`,
      );
    }
    if (isAndroid && replaces) await emptyFocusedField(adb, phone.deviceId, signal);
    const isCode = CODE.test(text);
    const enter = async () => {
      if (isAndroid) return pressEnter(adb, phone.deviceId, signal);
      await ask(phone, 'mobile_press_button', { button: 'ENTER' }, signal);
    };
    for (const [line, words] of text.split(/\r\n?|\n/).entries()) {
      if (line > 0) await enter();
      for (const [index, part] of (isCode ? [...words] : [words]).entries()) {
        if (index > 0) await pause(DIGIT_DELAY_MS, undefined, { signal });
        // The server loses what stands behind a "#", and more of the kind.
        if (isAndroid && lettersWithoutKey(part).length === 0) {
          await typeOnAndroid(adb, phone.deviceId, part, signal);
          continue;
        }
        const answer = await ask(phone, 'mobile_type_keys', { text: part, submit: false }, signal);
        if (answer.isError) return answer;
      }
    }
    if (submit) await enter();
    return says(isCode ? `Typed OTP code: ${text}` : `Typed text: ${text}`);
  }

  async #canPaste({ deviceId }: SessionPhone, signal?: AbortSignal): Promise<boolean> {
    return (await this.#options.devices.listInstalledApps(deviceId, signal)).includes(PASTES);
  }

  /** The agent knows it by name alone, and so does the page. */
  async typeCredential(
    phone: SessionPhone,
    { projectId, credentialName, submit, ...place }: Args,
    signal?: AbortSignal,
  ): Promise<MobileMcpToolResult> {
    const name = typeof credentialName === 'string' ? credentialName.trim() : '';
    if (!name) throw new Error('credentialName is required');
    if (typeof projectId !== 'string' || !projectId) throw new Error('projectId is required for credentials');
    const sight = await this.#look(phone, signal);
    const misplaced = await refuseOnPhone(this.#options, phone, place, sight, signal);
    if (misplaced) throw new Error(misplaced);
    const secret = await this.#options.secrets.getProjectCredentialSecret({ projectId, name });
    const visible = isLogin(phone.config ?? {}, secret) ? undefined : refuseField(sight, { name, secret });
    if (visible) throw new Error(visible);
    this.#typedSecrets.add(name, secret);
    phone.hasSecret ||= shownAddress(sight.dump) === undefined;
    try {
      const answer = await this.type(
        phone,
        { text: secret, submit: submit === true, replaces: true },
        signal,
      );
      return answer.isError ? { ...says(withoutSecret(textIn(answer))), isError: true } : says('');
    } catch (error) {
      if (!(error instanceof Error)) throw error;
      error.message = withoutSecret(error.message);
      throw error;
    }
  }

  /** Some screens cannot be told. */
  async #look(phone: SessionPhone, signal?: AbortSignal): Promise<Sight> {
    const { adb, readIphone } = this.#options;
    if (phone.platform === 'android') {
      return { dump: await inspect(adb, phone.deviceId, signal).catch(() => '') };
    }
    const elements = await readIphone(phone, signal).catch(() => undefined);
    return { dump: '', fields: elements?.filter(({ type = '' }) => FIELD.test(type)) };
  }

  /** What agents read of a screen. Listings name each text of it in quotes. */
  async withoutSecrets(answer: MobileMcpToolResult, { config }: SessionPhone): Promise<MobileMcpToolResult> {
    const { projectId, spelledOutCredentials = [] } = config ?? {};
    const stored = projectId ? await this.#options.secrets.listProjectSecrets(projectId) : [];
    const spelledOut = stored.flatMap(({ name, secret }) =>
      spelledOutCredentials.includes(name) ? secret : [],
    );
    const inFields = this.#typedSecrets.all.filter(
      secret => this.#typedSecrets.isIn(secret) && !spelledOut.includes(secret),
    );
    const hide = (text: string) =>
      inFields.reduce(
        (rest, secret) => rest.replaceAll(JSON.stringify(secret), JSON.stringify(READABLE_SECRET)),
        withoutStored(text, stored, config),
      );
    const content = answer.content.map(item =>
      item.type === 'text' ? { ...item, text: hide(item.text) } : item,
    );
    return { ...answer, content };
  }
}

/** Messages quote the failed command, in the spelling of one shell or another, or the letters that have no key. */
const withoutSecret = (message: string): string =>
  message
    .replace(/Command failed[\s\S]*/, 'The phone did not take the text.')
    .replace(/no keys for .*?, so/s, 'no keys for some letters of this secret, so');
