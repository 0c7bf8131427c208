/*
 * Gives tests a web client that works in the name of one member of the stand service.
 */
import { SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import type { StandService } from '../../../../tests/stand/service/service.ts';
import { type ApiClient, createApiClient } from './webClient.ts';

/** The client of a member who stays signed in. */
export function clientOf({ accounts }: StandService, name: string): ApiClient {
  const member = accounts.named(name);
  const { accessToken } = accounts.issue(member);
  return createApiClient(SERVICE_URL, {
    userId: () => member.id,
    getToken: async () => accessToken,
    // With no second token to offer, a refusal reaches the caller as its 401.
    replaceToken: async () => null,
  });
}
