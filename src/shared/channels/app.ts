// The window's own buttons, the machine, the application.
import type { HostQuestion } from '../records.ts';
import { type Check, event, nothing, request } from './rows.ts';

/** Only web addresses leave the application: a "file:" or a custom scheme could start a program. */
const webAddress: Check = ([url]) => {
  if (typeof url !== 'string' || url === '') return 'URL is required';
  return url.startsWith('http://') || url.startsWith('https://')
    ? undefined
    : 'Only http/https URLs are allowed';
};

export const windowControls = {
  minimize: request('window:minimize', nothing).answers<void>(),
  maximize: request('window:maximize', nothing).answers<void>(),
  close: request('window:close', nothing).answers<void>(),
};

export const system = {
  getMemoryInfo: request('system:get-memory-info', nothing).answers<{ totalMemBytes: number }>(),
};

export const app = {
  getVersion: request('app:get-version', nothing).answers<string>(),
  /** True in an installed build, false when run from a development tree. */
  isPackaged: request('app:is-packaged', nothing).answers<boolean>(),
  onQuestion: event('app:question', { waits: true }).carries<HostQuestion>(),
  answerQuestion: request('app:answer-question', (id: number, accepted: boolean) => [
    id,
    accepted,
  ]).answers<void>(),
  /** What the product's public pages say. Null when none is set, or none can be read. */
  getProductInfo: request('app:get-product-info', nothing).answers<string | null>(),
  openExternal: request('app:open-external', (url: string) => [url], webAddress).answers<void>(),
};
