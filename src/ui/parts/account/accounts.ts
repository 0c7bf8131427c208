import {
  addMemoryAction,
  appStore,
  type CredentialEntry,
  deleteCredentialAction,
  deleteMemoryAction,
  isProjectSharedWithUser,
  listMemory,
  projectByIdAtom,
  saveCredentialAction,
} from '@zorvanta/platform';

export interface Account {
  /** What plans and agents call it. */
  name: string;
  secret: string;
  /** Absent when it is the name. */
  login?: string;
}

// Agents plan with what they remember of a project, and can do without it: such a note never fails anything.
const noteOf = (name: string) => `Stored credential available: ${name}`;

/** What is remembered of a project is its owner's. */
const isShared = (projectId: string) => isProjectSharedWithUser(appStore.get(projectByIdAtom)(projectId));

export async function saveAccount(projectId: string, account: Account): Promise<void> {
  const { name } = await appStore.set(saveCredentialAction, { projectId, ...account });
  if (isShared(projectId)) return;
  appStore.set(addMemoryAction, { projectId, text: noteOf(name), source: 'system' }).catch(() => {});
}

export async function deleteAccount({ id, projectId, name }: CredentialEntry): Promise<void> {
  await appStore.set(deleteCredentialAction, { projectId, credentialId: id });
  if (isShared(projectId)) return;
  try {
    const known = await listMemory(projectId, { fromHere: true });
    const note = known.find(({ text }) => text === noteOf(name));
    if (note) await appStore.set(deleteMemoryAction, { projectId, memoryId: note.id });
  } catch (error) {
    console.warn('[accounts] A deleted account is still remembered:', error);
  }
}
