import { pageSettings } from '../bridge/pageSettings.ts';

const PATIENCE_MS = 30_000;

/** Has the engine name a chat after its first message: a browser may have no model of its own. */
export async function askEngineForChatTitle(text: string): Promise<string> {
  const { engineUrl, engineToken } = pageSettings;
  const response = await fetch(`${engineUrl}/api/engine/chat-title`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      ...(engineToken && { Authorization: `Bearer ${engineToken}` }),
    },
    body: JSON.stringify({ text }),
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  if (!response.ok) throw new Error(`The engine answered ${response.status}`);
  const { title }: { title?: unknown } = await response.json();
  return typeof title === 'string' ? title : '';
}
