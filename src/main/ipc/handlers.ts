import { type ApiMember, api, type Handlers, type MemberHandlers } from '@zorvanta/shared/channels';
import { notBuilt } from '@zorvanta/shared-types';
import type { HostServices } from '../hostServices.ts';
import { createAppHandlers } from './app.ts';
import { createAttachmentsHandlers } from './attachments.ts';
import { createAuthHandlers } from './auth.ts';
import { createBrowserHandlers } from './browser.ts';
import { createFileReadHandlers } from './fileRead.ts';
import { createSampleFilesHandlers } from './sampleFiles.ts';
import { createSecretsHandlers } from './secrets.ts';
import { createTestAssetsHandlers } from './testAssets.ts';
import { createWindowHandlers } from './window.ts';

/** To build a member, put its handlers in the place of its "unbuilt" line; the compiler names what is missing. */
export function createHandlers(services: HostServices): Handlers {
  return {
    ...createAppHandlers(services.app),
    ...createWindowHandlers(services.window),
    ...createAuthHandlers(services.auth),
    ...createSecretsHandlers(services.secrets),
    ...unbuilt('llm'),
    ...unbuilt('extension'),
    ...createBrowserHandlers(services.loadBrowser, services.emit),
    ...unbuilt('imageStorage'),
    ...unbuilt('video'),
    ...unbuilt('videoStorage'),
    ...createAttachmentsHandlers(services.attachments),
    ...createTestAssetsHandlers(services.testAssets),
    ...createSampleFilesHandlers(),
    ...createFileReadHandlers(services.agentFiles),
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
