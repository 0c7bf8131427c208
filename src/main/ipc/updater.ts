import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { AutoUpdaterService } from '../services/autoUpdater.ts';

export function createUpdaterHandlers(updater: AutoUpdaterService): MemberHandlers<'updater'> {
  return {
    'updater:check': () => updater.check(),
    'updater:download': () => updater.download(),
    'updater:install': () => updater.install(),
    'updater:getInfo': () => updater.getInfo(),
    'updater:forceCheck': () => updater.forceCheck(),
  };
}
