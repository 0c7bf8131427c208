// Nothing here calls it: the application menu, for a shell that can show one. Today's cannot. The global settings have its
// entries, with updates and the window's keys, and fields have their own menu for editing.
import { APPLICATION_NAME } from '@zorvanta/shared/settings';
import type { AutoUpdaterService } from './services/autoUpdater.ts';

export interface Menu {
  label: string;
  items: MenuItem[];
}

/** A role is an entry that every shell has ready, with its usual text and key. */
export type MenuItem = 'separator' | { role: string } | { label: string; click(): void };

type Updater = Pick<AutoUpdaterService, 'isUpdateDownloaded' | 'installUpdate' | 'checkForUpdates'>;

/** To be built anew whenever the updater's state changes. */
export function buildAppMenu(updater: Updater): Menu[] {
  return [
    {
      label: APPLICATION_NAME,
      items: [
        ...roles('about'),
        'separator',
        updateEntry(updater),
        'separator',
        ...roles('hide', 'hideOthers', 'unhide'),
        'separator',
        ...roles('quit'),
      ],
    },
    {
      label: 'Edit',
      items: [...roles('undo', 'redo'), 'separator', ...roles('cut', 'copy', 'paste', 'selectAll')],
    },
    {
      label: 'View',
      items: [
        ...roles('reload', 'forceReload', 'toggleDevTools'),
        'separator',
        ...roles('resetZoom', 'zoomIn', 'zoomOut'),
        'separator',
        ...roles('toggleFullScreen'),
      ],
    },
    { label: 'Window', items: [...roles('minimize', 'zoom'), 'separator', ...roles('bringAllToFront')] },
  ];
}

function updateEntry(updater: Updater): MenuItem {
  if (updater.isUpdateDownloaded) {
    return { label: 'Restart to Update', click: () => void updater.installUpdate() };
  }
  // The updater itself tells the user what went wrong.
  return { label: 'Check for Updates…', click: () => void updater.checkForUpdates(false).catch(() => {}) };
}

const roles = (...names: string[]): MenuItem[] => names.map(role => ({ role }));
