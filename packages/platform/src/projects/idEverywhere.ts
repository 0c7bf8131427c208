import { getWebClient } from '../bridge/webClient.ts';

/** The same on every machine: what is added on two of them is one. Each member of a team has their own. */
export async function idEverywhere(kind: string, projectId: string, text: string): Promise<string> {
  const about = JSON.stringify([getWebClient()?.userId?.(), projectId, text]);
  const hash = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(about));
  const digits = Array.from(new Uint8Array(hash), byte => byte.toString(16).padStart(2, '0'));
  return `${kind}_${digits.join('').slice(0, 32)}`;
}
