import type { MemoryCategory, ProjectMemoryItem } from '@zorvanta/shared-types';
import type { CredentialSummary } from '../contracts/services.ts';

export const CATEGORY_ORDER: readonly MemoryCategory[] = [
  'navigation',
  'interaction',
  'data',
  'auth',
  'general',
];

export const CATEGORY_LABELS: Readonly<Record<MemoryCategory, string>> = {
  navigation: 'Navigation',
  interaction: 'Interaction',
  data: 'Data',
  auth: 'Auth',
  general: 'General',
};

type MemoryItem = Pick<ProjectMemoryItem, 'text' | 'category'>;

/** What the project remembers, one line a fact. Empty when there is nothing. */
export function buildGroupedMemorySection(items: readonly MemoryItem[]): string {
  return CATEGORY_ORDER.map(category => {
    const facts = items.filter(item => categoryOf(item) === category);
    if (facts.length === 0) return '';
    return `\n**${CATEGORY_LABELS[category]}**:\n${facts.map(({ text }) => `- ${text}\n`).join('')}`;
  }).join('');
}

/** A stored fact is never lost for a category that this version does not know. */
function categoryOf({ category }: Pick<ProjectMemoryItem, 'category'>): MemoryCategory {
  return category && CATEGORY_ORDER.includes(category) ? category : 'general';
}

/** The tool that types a stored secret on the session's platform. */
export type CredentialTool = 'type_project_credential_at' | 'mobile_type_credential';

/** Names an account without its secret. */
export function credentialMemoryLine({ name, login }: CredentialSummary, tool: CredentialTool): string {
  const identity = typeof login === 'string' ? login.trim() : '';
  return identity
    ? `- Stored credential for role "${name}": sign in as "${identity}" — type that login into the email/username field, then use ${tool} for the password`
    : `- Stored credential: "${name}" (use ${tool})`;
}

/** Everything that the project knows. */
export function buildProjectMemorySection(
  items: readonly MemoryItem[],
  credentials: readonly CredentialSummary[],
  tool: CredentialTool,
): string {
  if (items.length === 0 && credentials.length === 0) {
    return `${HEADING}(empty - no memories or credentials stored)\n\n`;
  }
  const accounts = credentials.map(credential => credentialMemoryLine(credential, tool));
  if (accounts.length === 0) accounts.push('- No credentials stored');
  return `${HEADING}${buildGroupedMemorySection(items)}\n${accounts.join('\n')}\n\n`;
}

/** The accounts alone, for a prompt that is to be short. */
export function compactMemorySection(
  credentials: readonly CredentialSummary[],
  tool: CredentialTool,
): string {
  if (credentials.length === 0) return '';
  return `${HEADING}${credentials.map(credential => credentialMemoryLine(credential, tool)).join('\n')}\n\n`;
}

const HEADING = 'PROJECT MEMORY:\n';
