// Opens sessions of agents that do not run on this machine. Lives for minutes, and in memory only.
import { askWebService } from '../bridge/webClient.ts';

/** An older one might end on its way. */
const SHORTEST_LIFE_MS = 30_000;

let held: { token: string; endsAt: number } | undefined;
let asking: Promise<string> | undefined;

/** Whoever asks while another request is under way gets its answer. */
export function getEngineSessionToken(): Promise<string> {
  if (held && held.endsAt - Date.now() > SHORTEST_LIFE_MS) return Promise.resolve(held.token);
  asking ??= askForToken();
  return asking;
}

/** For another user, and for one that was refused. What is still on its way is not kept. */
export function clearEngineSessionToken(): void {
  held = undefined;
  asking = undefined;
}

function askForToken(): Promise<string> {
  const path = '/api/auth/session-token';
  const answer: Promise<string> = askWebService<EngineSessionToken>(path, { method: 'POST' })
    .then(({ token, expiresInSeconds }) => {
      if (asking === answer) held = { token, endsAt: Date.now() + expiresInSeconds * 1000 };
      return token;
    })
    .finally(() => {
      if (asking === answer) asking = undefined;
    });
  return answer;
}

interface EngineSessionToken {
  token: string;
  expiresInSeconds: number;
}
