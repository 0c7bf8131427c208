/*
 * Lets the user choose, inspect and remove the one browser extension stored as a path on the
 * project. That path decides the view: without it Choice offers ways to find an extension, with it
 * Chosen shows what lies there. Both write through changeProject and keep no copy of the choice,
 * so the view follows the project record. Names are looked up separately, as the record holds
 * nothing but the path.
 */
import { changeProject, getDesktopApi, hostFailureText } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { InstalledExtension } from '@zorvanta/shared/records';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { Select } from '../../kit/Select.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import styles from './settings.module.css';
import { showOutcome } from './showOutcome.ts';

/** The extension in the agents' browser. Only the desktop application can load one. */
export function ExtensionSection({ project: { id, extensionPath } }: { project: ProjectRecord }) {
  // Outside the desktop application there is no such interface, and the whole section is left out.
  const extension = getDesktopApi()?.extension;
  if (!extension) return null;
  return (
    <CollapsibleSection label="Browser extension">
      {extensionPath ? (
        <Chosen key={extensionPath} projectId={id} path={extensionPath} extension={extension} />
      ) : (
        <Choice projectId={id} extension={extension} />
      )}
    </CollapsibleSection>
  );
}

interface SectionProps {
  projectId: string;
  extension: DesktopAPI['extension'];
}

function Choice({ projectId, extension }: SectionProps) {
  const [installed, setInstalled] = useState<InstalledExtension[]>([]);
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    // A failed listing is ignored on purpose: the select is left out when nothing is listed, and
    // picking a manifest by hand still works.
    extension.listInstalled().then(setInstalled, () => {});
  }, [extension]);

  // Shared by the select, which already has its path, and the folder picker, which has to ask for
  // one. Errors from finding and from storing end up in the same notice, cleared at the next
  // attempt.
  const choose = async (find: () => Promise<string | undefined>) => {
    setFailure(undefined);
    try {
      // No path means that nothing was picked; the project then stays unchanged and no failure is
      // shown.
      const path = await find();
      if (path) await changeProject(projectId, () => ({ extensionPath: path }));
    } catch (error) {
      setFailure(hostFailureText(error));
    }
  };
  return (
    <>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <SettingRow
        title="None"
        description="Choose one to test it, or because your app needs it, as with a wallet. Agents then get a browser that has it."
      >
        {installed.length > 0 && (
          <Select
            className={styles.choice}
            ariaLabel="Extension from your browsers"
            placeholder="From your browsers…"
            options={installed.map(({ path, name, browser, version }) => ({
              value: path,
              label: name,
              description: `${browser}, version ${version}`,
            }))}
            value={null}
            onChange={path => choose(async () => path)}
          />
        )}
        <Button onClick={() => choose(async () => (await extension.pickDirectory())?.path)}>
          Choose manifest.json…
        </Button>
      </SettingRow>
    </>
  );
}

/**
 * Keyed by path in the parent, so another extension gets a new instance and doesn't briefly show
 * the name of the previous one.
 */
function Chosen({ projectId, path, extension }: SectionProps & { path: string }) {
  /** Null for a folder that holds none any more. */
  const [name, setName] = useState<string | null>(nameOfFolder(path));
  // The folder's name stands in until this answers. A failed read is treated like a missing
  // manifest: both give null, which turns the row to "Not found" and hides the button that deletes
  // its data.
  useEffect(() => {
    nameOf(path, extension).then(setName, () => setName(null));
  }, [path, extension]);

  const forget = () =>
    showOutcome(
      () => extension.clearState(path, projectId),
      'The next agent finds the extension as newly installed.',
      'Its data could not be deleted',
    );
  // Clears the path on the project; the extension's own data is left to the other button.
  const remove = () =>
    showOutcome(
      () => changeProject(projectId, () => ({ extensionPath: undefined })),
      'Removed. It applies from the next message on, in every chat.',
      'The extension could not be removed',
    );
  return (
    <SettingRow
      mark={name === null ? 'danger' : 'on'}
      title={name ?? 'Not found'}
      description={name === null ? `There is no extension in ${path} any more.` : path}
    >
      {name !== null && <Button onClick={forget}>Delete its data</Button>}
      <Button onClick={remove}>Remove</Button>
    </SettingRow>
  );
}

/**
 * Tries the manifest's own name, then the name that the browsers' listing gives, then the folder's
 * name. Null is kept for a folder without a manifest.
 */
async function nameOf(path: string, extension: DesktopAPI['extension']): Promise<string | null> {
  const manifest = await extension.readManifest(path);
  if (!manifest) return null;
  // The name in its manifest may stand for one of its translations.
  if (typeof manifest.name === 'string' && !manifest.name.startsWith('__MSG_')) return manifest.name;
  const installed = await extension.listInstalled();
  // By now that may be another version, which lies beside it.
  return installed.find(other => folderAround(other.path) === folderAround(path))?.name ?? nameOfFolder(path);
}

const nameOfFolder = (path: string): string => path.split(/[\\/]/).at(-1) ?? path;
/**
 * Cuts off the last part of the path, with either kind of slash: "/ext/abc/1.2" and "/ext/abc/1.3"
 * both give "/ext/abc", which is how two versions are known as the same extension.
 */
const folderAround = (path: string): string => path.replace(/[\\/][^\\/]*$/, '');
