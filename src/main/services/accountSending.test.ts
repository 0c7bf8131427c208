import { afterEach, expect, test, vi } from 'vitest';
import { json, webPage } from '../../../tests/stand/service/index.ts';
import { sendAccount } from './accountSending.ts';

afterEach(() => vi.unstubAllGlobals());

test('an account counts as stored only when the web service says so, and not the sign-in page of a hotel', async () => {
  const account = { id: 'c1', projectId: 'p1', name: 'shopper' };
  const auth = { getWebApiUrl: () => 'https://service.test', getAuthData: async () => null };
  const secrets = { getProjectCredentialSecret: async () => 'hunter2' };
  const answerWith = (response: Response) => {
    vi.stubGlobal('fetch', async () => response);
    return sendAccount(account, auth, secrets);
  };
  expect(await answerWith(json({}))).toEqual({ status: 200, body: '' });
  await expect(answerWith(webPage())).rejects.toThrow('web page');
  await expect(answerWith(webPage(403))).rejects.toThrow('web page');
});
