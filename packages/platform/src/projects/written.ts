// What the user has written in a project. Others may write in the same records, and those do not tell who has written which
// words: a plan names whoever has saved it last, which everybody does who runs it. So this machine remembers its user's own.
import { ensureUrlProtocol } from '@zorvanta/engine-core';
import type { PlanStep, ProjectRecord } from '@zorvanta/shared-types';
import { appStore } from '../state/appStore.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import type { PerProject } from '../state/recordLists.ts';

/** Only signs of the texts, which may hold what nobody else should read. */
export const writtenSignsAtom = persistedAtom<PerProject<string[]>>('cache:written', {});

const MOST_SIGNS = 2000;
/** Agents go nowhere by the others. */
const NAMES_PLACE = /[\p{L}\p{N}\]][.:/\\]+[\p{L}\p{N}~[]|[~/\\][\p{L}\p{N}]/u;

/** Says nothing of the text to whoever does not know it. */
export async function signOf(projectId: string, text: string): Promise<string> {
  const bytes = new TextEncoder().encode(JSON.stringify([projectId, text]));
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  return Array.from(hash.subarray(0, 12), byte => byte.toString(16).padStart(2, '0')).join('');
}

export async function noteWritten(projectId: string, texts: readonly string[]): Promise<void> {
  const signs = await Promise.all(
    texts.filter(text => NAMES_PLACE.test(text)).map(text => signOf(projectId, text)),
  );
  const known = appStore.get(writtenSignsAtom)[projectId] ?? [];
  if (signs.every(sign => known.includes(sign))) return;
  appStore.set(writtenSignsAtom, all => ({
    ...all,
    [projectId]: [...new Set([...(all[projectId] ?? []), ...signs])].slice(-MOST_SIGNS),
  }));
}

/** Those of the texts that the user has written. */
export async function writtenAmong(projectId: string, texts: readonly string[]): Promise<string[]> {
  const known = new Set(appStore.get(writtenSignsAtom)[projectId]);
  if (known.size === 0) return [];
  const signs = await Promise.all(texts.map(text => signOf(projectId, text)));
  return texts.filter((_, index) => known.has(signs[index]!));
}

/** The steps that the user has changed or added by hand. */
export function noteWrittenSteps(
  projectId: string,
  before: readonly PlanStep[],
  now: readonly PlanStep[],
): Promise<void> {
  const textsOf = (steps: readonly PlanStep[]) =>
    steps.flatMap(({ text, verbatimInput = '' }) => [text, verbatimInput]);
  const known = new Set(textsOf(before));
  return noteWritten(
    projectId,
    textsOf(now).filter(text => !known.has(text)),
  );
}

// ---- The app under test: on the web by its address, on phones by its identifier

type AddressedProject = Pick<ProjectRecord, 'id' | 'defaultUrl' | 'orgShared' | 'isOwner' | 'sharedVia'>;
type TestedApp = Partial<Pick<ProjectRecord, 'defaultUrl' | 'mobileConfig'>>;

/** Whether others can write in the project, or could: what they wrote stays there when its owner shares it no longer. */
export async function isSharedProject({
  id,
  orgShared,
  isOwner,
  sharedVia,
}: AddressedProject): Promise<boolean> {
  const isShared = orgShared === true || isOwner === false || sharedVia !== undefined;
  if (isShared) await noteWritten(id, [SHARED]);
  return isShared || (await writtenAmong(id, [SHARED])).length > 0;
}
const SHARED = 'shared://once';

/** The second one says that an app of this kind is known. */
type Marks = readonly [app: string, any: string];

/** Another page of the same site is the same app; a file is only itself. */
function marksOfSite(address: string): Marks {
  const url = URL.parse(address) ?? URL.parse(`https://${address}`);
  return [`app://${url?.host || address}`, 'app://any'];
}

const marksOfPhoneApp = (identifier: string): Marks => [`phone://${identifier}`, 'phone://any'];

/** Where the user chooses the app. The identifier that stood there before may be others' choice. */
export async function noteApp(projectId: string, now: TestedApp, before: TestedApp = {}): Promise<void> {
  const { defaultUrl, mobileConfig } = now;
  const isKept = mobileConfig?.appIdentifier === before.mobileConfig?.appIdentifier;
  await noteAccountsFor(projectId, isKept ? { defaultUrl } : now);
}

/** Where the user stores an account for it, whoever has chosen it. */
export async function noteAccountsFor(
  projectId: string,
  { defaultUrl, mobileConfig }: TestedApp,
): Promise<void> {
  const { appIdentifier } = mobileConfig ?? {};
  await noteWritten(projectId, [
    ...(defaultUrl ? [ensureUrlProtocol(defaultUrl), ...marksOfSite(defaultUrl)] : []),
    ...(appIdentifier ? marksOfPhoneApp(appIdentifier) : []),
  ]);
}

/** The first app counts, and after it only what the user takes. */
async function isOwnApp(project: AddressedProject, marks: Marks, mayBeFirst = true): Promise<boolean> {
  if (!(await isSharedProject(project))) return true;
  const known = await writtenAmong(project.id, marks);
  if (known.length > 0 || !mayBeFirst) return known.includes(marks[0]);
  await noteWritten(project.id, marks);
  return true;
}

/**
 * The project's address, unless somebody else has put it there since the user knows it. Nobody else leads agents to the
 * files of this machine.
 */
export async function ownAddressOf(project: AddressedProject): Promise<string | undefined> {
  const { defaultUrl } = project;
  if (!defaultUrl) return undefined;
  const isOwn = await isOwnApp(project, marksOfSite(defaultUrl), !/^file:/i.test(defaultUrl));
  return isOwn ? defaultUrl : undefined;
}

/** Whether the user's accounts are for this app. Somebody else may have named it, in the project or in a plan. */
export const isOwnPhoneApp = (project: AddressedProject, identifier: string): Promise<boolean> =>
  isOwnApp(project, marksOfPhoneApp(identifier));

// ---- Files of this machine

type ProjectFiles = Pick<ProjectRecord, 'extensionPath' | 'mobileConfig'>;

const filesOf = ({ extensionPath, mobileConfig }: ProjectFiles): string[] =>
  [extensionPath, mobileConfig?.apkPath, mobileConfig?.appPath].filter(path => path !== undefined);
const fileMark = (path: string): string => `file://${path}`;
const ANY_FILE = 'file://any';

/** Where the user chooses the extension or the app that agents install. What stood there before may be others' choice. */
export async function noteFiles(
  projectId: string,
  now: ProjectFiles,
  before: ProjectFiles = {},
): Promise<void> {
  const known = new Set(filesOf(before));
  const chosen = filesOf(now).filter(path => !known.has(path));
  if (chosen.length > 0) await noteWritten(projectId, [ANY_FILE, ...chosen.map(fileMark)]);
}

/** Agents then fail with these words in place of the file: without it, they would test something else. */
const OF_OTHERS = '(chosen by somebody else: choose it on this machine)';

/** The project without the files that others want to have opened on this machine. */
export async function withOwnFiles<Project extends AddressedProject & ProjectFiles>(
  project: Project,
): Promise<Project> {
  const { id, isOwner, extensionPath, mobileConfig } = project;
  const files = filesOf(project);
  if (files.length === 0 || !(await isSharedProject(project))) return project;
  const known = await writtenAmong(id, [ANY_FILE, ...files.map(fileMark)]);
  // The owner has chosen them before anybody else could.
  if (known.length === 0 && isOwner !== false) {
    await noteFiles(id, project);
    return project;
  }
  const own = (path: string | undefined) => path && (known.includes(fileMark(path)) ? path : OF_OTHERS);
  const { apkPath, appPath } = mobileConfig ?? {};
  return {
    ...project,
    extensionPath: own(extensionPath),
    ...(mobileConfig && {
      mobileConfig: {
        ...mobileConfig,
        ...(apkPath && { apkPath: own(apkPath) }),
        ...(appPath && { appPath: own(appPath) }),
      },
    }),
  };
}
