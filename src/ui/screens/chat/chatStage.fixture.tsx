// The whole chat page, with agents that play recorded turns.
import {
  addOutgoingMessage,
  appStore,
  chatTabsOfProjectAtom,
  openProjectChats,
  type PlatformContextValue,
  PlatformProvider,
  startPlatform,
  upsertProjectAction,
} from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { StrictMode } from 'react';
import { createMemoryRouter, RouterProvider, useParams } from 'react-router';
import { render } from 'vitest-browser-react';
import { installReplayAgents } from '../../../../tests/stand/replay/replayAgent.ts';
import '../../kit/base.css';
import { routePaths } from '../../routePaths.ts';
import { ToastRegion } from '../../shell/ToastRegion.tsx';
import { ChatTabsHost } from './ChatTabsHost.tsx';

/**
 * The promise itself is kept, not its result, so that calls made while the platform is still
 * starting wait for the same start.
 */
let platform: Promise<PlatformContextValue> | undefined;

/** Gives the id of a new project. */
export async function createProject(): Promise<string> {
  if (!platform) {
    platform = startPlatform();
    // Runs once, right behind the start and before that has finished, however many projects are
    // created.
    installReplayAgents({ stepMs: 10 });
  }
  await platform;
  // All tests of a page share `appStore`, so a random id keeps their projects apart.
  const id = `p_${crypto.randomUUID()}`;
  const now = Date.now();
  await appStore.set(upsertProjectAction, {
    id,
    name: 'Shop',
    defaultUrl: 'https://shop.test',
    createdAt: now,
    updatedAt: now,
  });
  return id;
}

/** As the start page does it. */
export async function beginChat(projectId: string, text: string): Promise<void> {
  // Has to finish first: the active chat is read from the store right after it, and the `!` below
  // relies on there being one.
  await openProjectChats(projectId);
  const { activeSessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  addOutgoingMessage(activeSessionId!, { text, attachments: [] });
}

/** `message` is sent in a new chat; without one, the project's latest chat is opened. */
export async function openChatPage(projectId: string, message?: string) {
  // `createProject` must have been called before, since nothing else sets `platform`.
  const services = await platform!;
  if (message) await beginChat(projectId, message);
  // Kept in memory, so the address of the test page stays as it is. Any other path ends at the
  // second route, which shows that the user has left the chat.
  const router = createMemoryRouter(
    [
      { path: '/projects/:projectId/v2', element: <ChatRoute /> },
      { path: '*', element: <p>Another page</p> },
    ],
    { initialEntries: [routePaths.projectAssistant(projectId)] },
  );
  // The page reads the very store that `createProject` and `beginChat` write to, so their project
  // and message are there at the first render.
  const page = await render(
    <StrictMode>
      <StoreProvider store={appStore}>
        <PlatformProvider {...services}>
          <div style={{ height: '100vh' }}>
            <RouterProvider router={router} />
            <ToastRegion />
          </div>
        </PlatformProvider>
      </StoreProvider>
    </StrictMode>,
  );
  return { page, router };
}

function ChatRoute() {
  // The route has a `:projectId`, so the empty default only satisfies the type.
  const { projectId = '' } = useParams();
  return <ChatTabsHost projectId={projectId} />;
}
