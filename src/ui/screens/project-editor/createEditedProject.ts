import { ensureUrlProtocol } from '@zorvanta/engine-core';
import {
  addMemoryAction,
  appStore,
  createWhole,
  getDesktopApi,
  namingAccounts,
  projectsAtom,
  saveAgentSettings,
} from '@zorvanta/platform';
import {
  type LayoutPreset,
  type MobileConfig,
  newId,
  type ProjectRecord,
  screenOf,
} from '@zorvanta/shared-types';
import { type Account, saveAccount } from '../../parts/account/accounts.ts';
import { demandUsableApp, savedMobileConfig } from '../../parts/devices/mobileConfig.ts';
import { demandFreeName } from '../../parts/start/projectName.ts';
import { START_PAGE_TEXTS } from '../../parts/start/startPageTexts.ts';
import { readTargetUrl, type Target } from '../../parts/start/targetUrl.ts';

/** A project as it stands in the form. */
export interface ProjectDraft {
  name: string;
  targetType: 'web' | 'mobile';
  /** As typed; a project can do without. */
  address: string;
  layoutPreset: LayoutPreset;
  mobileConfig: MobileConfig;
  accounts: Account[];
  /** In its fields, and not added to the others. */
  account: Account;
  knowledge: string;
}

export const isComplete = ({ name, secret }: Account): boolean => Boolean(name.trim() && secret.trim());

/** Fails with a reason for the user, and then there is no project. */
export async function createEditedProject(draft: ProjectDraft): Promise<ProjectRecord> {
  const name = draft.name.trim();
  demandFreeName(name, appStore.get(projectsAtom));

  const isMobile = draft.targetType === 'mobile';
  const target = isMobile ? undefined : readAddress(draft.address);
  if (isMobile) await demandUsableApp(draft.mobileConfig);
  const now = Date.now();
  const project: ProjectRecord = {
    id: newId('proj'),
    name,
    targetType: draft.targetType,
    ...(isMobile && { mobileConfig: savedMobileConfig(draft.mobileConfig) }),
    defaultUrl: target?.url ?? null,
    createdAt: now,
    updatedAt: now,
  };
  await createWhole(project, target?.signIn, async () => {
    if (!isMobile) await saveAgentSettings(project.id, { screen: screenOf(draft.layoutPreset) });
    // Nobody should lose an account for not having pressed "Add".
    const accounts = [...draft.accounts, ...(isComplete(draft.account) ? [draft.account] : [])];
    for (const account of accounts) await saveAccount(project.id, account);
    const text = draft.knowledge.trim();
    if (!text) return;
    const note = await namingAccounts(project.id, text, true);
    await appStore.set(addMemoryAction, { projectId: project.id, text: note });
  });
  return project;
}

function readAddress(typed: string): Target | undefined {
  if (!typed.trim()) return undefined;
  const url = ensureUrlProtocol(typed);
  // A file of this machine, which its agents may open, or nothing at first.
  if (['file:', 'about:'].includes(URL.parse(url)?.protocol ?? '')) return { url };
  const target = readTargetUrl(typed);
  if ('refusal' in target) throw new Error(target.refusal);
  if (target.signIn && !getDesktopApi()) throw new Error(START_PAGE_TEXTS.noPlaceForPasswords);
  return target;
}
