import { setTimeout as pause } from 'node:timers/promises';
import type { MobileMcpToolResult } from '@zorvanta/engine-core';
import type { SecretsStore } from '../secretsStore.ts';
import type { Adb } from './adb.ts';
import { canTypeOnAndroid, pressEnter, typeOnAndroid } from './androidKeys.ts';
import { says, textIn } from './answers.ts';
import type { SessionPhone } from './sessionPhone.ts';

type Args = Record<string, unknown>;

/** Code fields have one box for each digit, and jump to the next one only when they see a key. */
const CODE = /^\d{4,8}$/;
const DIGIT_DELAY_MS = 150;

export interface KeyboardOptions {
  adb: Adb;
  secrets: Pick<SecretsStore, 'getProjectCredentialSecret'>;
  /** Calls a tool of the device server. */
  ask(phone: SessionPhone, tool: string, args: Args, signal?: AbortSignal): Promise<MobileMcpToolResult>;
}

/** Types texts and stored secrets into whatever has the focus on a phone. */
export class Keyboard {
  readonly #options: KeyboardOptions;
  /** A field may go on showing what was typed into it. */
  readonly #typedSecrets = new Set<string>();

  constructor(options: KeyboardOptions) {
    this.#options = options;
  }

  async type(
    phone: SessionPhone,
    text: string,
    submit: boolean,
    signal?: AbortSignal,
  ): Promise<MobileMcpToolResult> {
    const { adb, ask } = this.#options;
    const isCode = CODE.test(text);
    const parts = isCode ? [...text] : [text];
    // The server loses what stands behind a "#", and more of the kind.
    const isTypedHere = phone.platform === 'android' && canTypeOnAndroid(text);
    for (const [index, part] of parts.entries()) {
      if (index > 0) await pause(DIGIT_DELAY_MS, undefined, { signal });
      if (isTypedHere) {
        await typeOnAndroid(adb, phone.deviceId, part, signal);
        continue;
      }
      const isLast = index === parts.length - 1;
      const answer = await ask(phone, 'mobile_type_keys', { text: part, submit: submit && isLast }, signal);
      if (answer.isError) return answer;
    }
    if (isTypedHere && submit) await pressEnter(adb, phone.deviceId, signal);
    return says(isCode ? `Typed OTP code: ${text}` : `Typed text: ${text}`);
  }

  /** The agent knows it by name alone, and so does the page. */
  async typeCredential(
    phone: SessionPhone,
    { projectId, credentialName, submit }: Args,
    signal?: AbortSignal,
  ): Promise<MobileMcpToolResult> {
    const name = typeof credentialName === 'string' ? credentialName.trim() : '';
    if (!name) throw new Error('credentialName is required');
    if (typeof projectId !== 'string' || !projectId) throw new Error('projectId is required for credentials');
    const secret = await this.#options.secrets.getProjectCredentialSecret({ projectId, name });
    this.#typedSecrets.add(secret);
    try {
      const answer = await this.type(phone, secret, submit === true, signal);
      return answer.isError ? { ...says(withoutCommand(textIn(answer))), isError: true } : says('');
    } catch (error) {
      if (!(error instanceof Error)) throw error;
      error.message = withoutCommand(error.message);
      throw error;
    }
  }

  /** Listings name each text of the screen in quotes. */
  withoutTypedSecrets(answer: MobileMcpToolResult): MobileMcpToolResult {
    const hide = (text: string) =>
      [...this.#typedSecrets].reduce(
        (rest, secret) => rest.replaceAll(JSON.stringify(secret), '"[hidden]"'),
        text,
      );
    const content = answer.content.map(item =>
      item.type === 'text' ? { ...item, text: hide(item.text) } : item,
    );
    return { ...answer, content };
  }
}

/** A message that quotes the failed command would tell the secret, in the spelling of one shell or another. */
const withoutCommand = (message: string): string =>
  message.replace(/Command failed[\s\S]*/, 'The phone did not take the text.');
