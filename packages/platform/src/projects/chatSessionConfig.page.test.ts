/*
 * Checks that a certificate accepted in one chat gets into the default configuration of its
 * project, but not into that of a second project.
 */
import { expect, test } from 'vitest';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { chatRepo } from '../records/index.ts';
import { DEFAULT_SESSION_CONFIG, defaultProjectSessionConfig } from './chatSessionConfig.ts';

test('a certificate that the user has accepted in a chat is accepted in plans and later chats', async () => {
  await startPlatform();
  const acceptedCertificateOf = 'stage.shop.test';
  await chatRepo.createSession('p1', { ...DEFAULT_SESSION_CONFIG, acceptedCertificateOf });
  // This chat lacks the field, so the search for the last chat that has it passes over this one.
  await chatRepo.createSession('p1', DEFAULT_SESSION_CONFIG);
  expect(await defaultProjectSessionConfig('p1')).toMatchObject({ acceptedCertificateOf });
  expect(await defaultProjectSessionConfig('p2')).not.toHaveProperty('acceptedCertificateOf');
});
