// What a session gives its agents to work with, as their prompts tell it: files, an extension, an address to sign up with.
import type { SessionConfig } from '@zorvanta/shared-types';
import { getTestingEmailPolicy, getUserProvidedTestEmail } from '../accounts/testingEmailPolicy.ts';
import type { ExtensionManifest, SampleFile } from '../contracts/files.ts';
import type { TesterDeps } from '../contracts/runtime.ts';
import { messageOf } from '../errors/errorText.ts';
import { getExtensionPromptSection } from '../prompts/browser/extension.ts';
import { buildUploadSection } from '../prompts/browser/files.ts';
import {
  buildTestingEmailPromptSection,
  buildUserProvidedEmailPromptSection,
  type EmailPromptOptions,
} from '../prompts/testingEmail.ts';
import type { RuntimeLog } from './runtimeLog.ts';

/** Empty where there is no such address. */
export function buildEmailSection(config: SessionConfig, options: EmailPromptOptions): string {
  const userEmail = getUserProvidedTestEmail(config);
  return userEmail
    ? buildUserProvidedEmailPromptSection(userEmail, options)
    : buildTestingEmailPromptSection(getTestingEmailPolicy(config), options);
}

interface EquipmentHost extends RuntimeLog {
  readonly runtimeName: string;
  readonly baseDeps: Pick<TesterDeps, 'sampleFilesService' | 'getExtensionManifest'>;
}

/** What a browser has besides the page. */
export async function buildEquipmentSections(
  host: EquipmentHost,
  { extensionPath }: SessionConfig,
  { mayUpload = true } = {},
): Promise<string> {
  const [sampleFiles, manifest] = await Promise.all([
    mayUpload ? listSampleFiles(host) : [],
    readExtensionManifest(host, extensionPath),
  ]);
  return (mayUpload ? buildUploadSection(sampleFiles) : '') + getExtensionPromptSection(manifest);
}

// An agent can do its work without either, so neither may cost the turn.

async function listSampleFiles(host: EquipmentHost): Promise<SampleFile[]> {
  try {
    return (await host.baseDeps.sampleFilesService?.list()) ?? [];
  } catch (error) {
    host.log('warn', host.runtimeName, 'Failed to fetch sample files', { error: messageOf(error) });
    return [];
  }
}

async function readExtensionManifest(
  host: EquipmentHost,
  extensionPath: string | undefined,
): Promise<ExtensionManifest | null> {
  if (!extensionPath) return null;
  try {
    return (await host.baseDeps.getExtensionManifest?.(extensionPath)) ?? null;
  } catch (error) {
    host.log('warn', host.runtimeName, 'Failed to read extension manifest', { error: messageOf(error) });
    return null;
  }
}
