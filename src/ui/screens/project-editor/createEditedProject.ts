import { ensureUrlProtocol } from '@zorvanta/engine-core';
import {
  addMemoryAction,
  appStore,
  createWhole,
  getDesktopApi,
  projectsAtom,
  saveAgentSettings,
} from '@zorvanta/platform';
import { type LayoutPreset, type MobileConfig, newId, type ProjectRecord } from '@zorvanta/shared-types';
import { type Account, saveAccount } from '../../parts/account/accounts.ts';
import { savedMobileConfig } from '../../parts/devices/mobileConfig.ts';
import { VIEWPORT_PRESETS } from '../../parts/project/viewportPresets.ts';
import { START_PAGE_TEXTS } from '../../parts/start/startPageTexts.ts';
import { parseTargetUrl, type Target } from '../../parts/start/targetUrl.ts';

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
  if (!name) throw new Error('Name is required');
  const isTaken = appStore.get(projectsAtom).some(other => other.name.toLowerCase() === name.toLowerCase());
  if (isTaken) throw new Error('A project with this name already exists');

  const isMobile = draft.targetType === 'mobile';
  const target = isMobile ? undefined : readAddress(draft.address);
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
    if (!isMobile) await saveScreen(project.id, draft.layoutPreset);
    // Nobody should lose an account for not having pressed "Add".
    const accounts = [...draft.accounts, ...(isComplete(draft.account) ? [draft.account] : [])];
    for (const account of accounts) await saveAccount(project.id, account);
    const text = draft.knowledge.trim();
    if (text) await appStore.set(addMemoryAction, { projectId: project.id, text });
  });
  return project;
}

function readAddress(typed: string): Target | undefined {
  if (!typed.trim()) return undefined;
  const url = ensureUrlProtocol(typed);
  // A file of this machine, which its agents may open, or nothing at first.
  if (['file:', 'about:'].includes(URL.parse(url)?.protocol ?? '')) return { url };
  const target = parseTargetUrl(typed);
  if ('refusal' in target) throw new Error(target.refusal);
  if (target.signIn && !getDesktopApi()) throw new Error(START_PAGE_TEXTS.noPlaceForPasswords);
  return target;
}

async function saveScreen(projectId: string, preset: LayoutPreset): Promise<void> {
  const { key, width, height } = VIEWPORT_PRESETS.find(({ key }) => key === preset)!;
  await saveAgentSettings(projectId, {
    screen: { layoutPreset: key, screenWidth: width, screenHeight: height },
  });
}
