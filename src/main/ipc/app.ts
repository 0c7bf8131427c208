import { totalmem } from 'node:os';
import type { Handlers, MemberHandlers } from '@zorvanta/shared/channels';
import { getProductInfo } from '../productInfo.ts';
import type { UserDialogs } from '../userDialogs.ts';

export interface AppInfo {
  version: string;
  /** True in an installed build, false when run from a development tree. */
  packaged: boolean;
  /** Hands a web address to the user's default browser. */
  openExternal(url: string): Promise<void>;
}

export function createAppHandlers(
  app: AppInfo,
  questions: UserDialogs,
): MemberHandlers<'app'> & MemberHandlers<'system'> & Pick<Handlers, 'log'> {
  return {
    'app:get-version': () => app.version,
    'app:is-packaged': () => app.packaged,
    'app:get-product-info': () => getProductInfo(),
    'app:open-external': url => app.openExternal(url),
    'app:answer-question': (id, accepted) => questions.answer(id, accepted),
    'system:get-memory-info': () => ({ totalMemBytes: totalmem() }),
    log: (level, ...values) => {
      const print = level === 'error' ? console.error : level === 'warn' ? console.warn : console.log;
      print('[renderer]', ...values);
    },
  };
}
