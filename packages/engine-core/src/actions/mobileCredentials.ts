// Stored credentials are typed for the agent, which knows them by name alone.
import type { ISecretsService } from '../contracts/services.ts';

export async function credentialSecret(
  secretsService: ISecretsService | undefined,
  projectId: string | undefined,
  credentialName: unknown,
): Promise<string> {
  const name = typeof credentialName === 'string' ? credentialName.trim() : '';
  if (!name) throw new Error('credentialName is required');
  if (!projectId) throw new Error('projectId is required for credentials');
  if (secretsService?.getProjectCredentialSecret) {
    return secretsService.getProjectCredentialSecret(projectId, name);
  }
  if (!secretsService?.getProjectCredentialsWithSecrets) throw new Error('Credential storage not available');
  const credentials = await secretsService.getProjectCredentialsWithSecrets(projectId);
  const credential = credentials.find(known => known.name === name);
  if (!credential) throw new Error(`Credential not found: ${name}`);
  return credential.secret;
}

const HIDDEN = '[REDACTED]';

/**
 * An error may quote the command that typed the secret, with escapes between its characters: so every run of letters
 * and digits goes, too. A code is typed digit by digit and then quoted so.
 */
export function hideCredential(text: string, secret: string | undefined): string {
  if (!secret) return text;
  const runs = secret.match(/[\p{L}\p{N}]{3,}/gu) ?? [];
  const hidden = [secret, ...runs].reduce((rest, part) => rest.replaceAll(part, HIDDEN), text);
  return /^\d+$/.test(secret) ? hidden.replace(/\b\d\b/g, HIDDEN) : hidden;
}
