import { type ApiMember, api, type Handlers, type MemberHandlers } from '@zorvanta/shared/channels';
import { notBuilt } from '@zorvanta/shared-types';
import { type AppInfo, createAppHandlers } from './app.ts';
import { createWindowHandlers, type WindowControl } from './window.ts';

/** What the channels' handlers call. */
export interface HostServices {
  app: AppInfo;
  window: WindowControl;
}

/** To build a member, put its handlers in the place of its "unbuilt" line; the compiler names what is missing. */
export function createHandlers(services: HostServices): Handlers {
  return {
    ...createAppHandlers(services.app),
    ...createWindowHandlers(services.window),
    ...unbuilt('auth'),
    ...unbuilt('secrets'),
    ...unbuilt('llm'),
    ...unbuilt('computerUse'),
    ...unbuilt('screencast'),
    ...unbuilt('extension'),
    ...unbuilt('imageStorage'),
    ...unbuilt('video'),
    ...unbuilt('videoStorage'),
    ...unbuilt('attachments'),
    ...unbuilt('testAssetStorage'),
    ...unbuilt('sampleFiles'),
    ...unbuilt('fileRead'),
    ...unbuilt('device'),
    ...unbuilt('mobileMcp'),
    ...unbuilt('analytics'),
    ...unbuilt('updater'),
  };
}

function unbuilt<Member extends ApiMember>(member: Member): MemberHandlers<Member> {
  const requests = Object.values(api[member]).filter(row => row.kind === 'request');
  const handlers = requests.map(({ channel }) => [channel, () => notBuilt(channel)]);
  return Object.fromEntries(handlers) as MemberHandlers<Member>;
}
