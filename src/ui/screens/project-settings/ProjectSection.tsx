import { ensureUrlProtocol } from '@zorvanta/engine-core';
import { appStore, changeProject, getDesktopApi, projectsAtom } from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { Field, Input } from '../../kit/Input.tsx';
import { useFormDraft } from '../../parts/page/useFormDraft.ts';
import { demandFreeName } from '../../parts/start/projectName.ts';
import { START_PAGE_TEXTS } from '../../parts/start/startPageTexts.ts';
import { readTargetUrl } from '../../parts/start/targetUrl.ts';
import { SaveForm } from './SaveForm.tsx';
import styles from './settings.module.css';

/** What is tested, and what it is called. */
export function ProjectSection({ project }: { project: ProjectRecord }) {
  return (
    <CollapsibleSection label="Project">
      <div className={styles.fields}>
        <NameForm project={project} />
        <AddressForm project={project} />
      </div>
    </CollapsibleSection>
  );
}

interface Typed {
  /** None while nobody has changed it. */
  typed?: string;
}

function NameForm({ project: { id, name } }: { project: ProjectRecord }) {
  const [{ typed }, setDraft, empty] = useFormDraft<Typed>(`name:${id}`, kept => kept);
  const next = (typed ?? name).trim();
  const save = async () => {
    const others = appStore.get(projectsAtom).filter(project => project.id !== id);
    demandFreeName(next, others);
    await changeProject(id, () => ({ name: next }));
    empty();
    return 'Name saved';
  };
  return (
    <SaveForm isLine onSave={save} canSave={next !== name}>
      <Field label="Name">
        {field => (
          <Input
            {...field}
            value={typed ?? name}
            onChange={({ target }) => setDraft({ typed: target.value })}
          />
        )}
      </Field>
    </SaveForm>
  );
}

function AddressForm({ project: { id, defaultUrl } }: { project: ProjectRecord }) {
  const [{ typed }, setDraft, empty] = useFormDraft<Typed>(`address:${id}`, kept => kept, withoutPassword);
  const stored = defaultUrl ?? '';
  const next = (typed ?? stored).trim();
  const save = async () => {
    const defaultUrl = next ? await withoutSignIn(id, next) : null;
    await changeProject(id, () => ({ defaultUrl }));
    empty();
    return 'Default URL saved';
  };
  return (
    <SaveForm isLine onSave={save} canSave={next !== stored} testId="project-default-url-save">
      <Field label="Default URL">
        {field => (
          <Input
            {...field}
            placeholder="https://example.com"
            spellCheck={false}
            data-testid="project-default-url-input"
            value={typed ?? stored}
            onChange={({ target }) => setDraft({ typed: target.value })}
          />
        )}
      </Field>
    </SaveForm>
  );
}

/** Half of an address may be a password as well: "https://anna:hunter2@…" */
const withoutPassword = ({ typed }: Typed): Typed => (typed && /@|\/\/[^/]*:\D/.test(typed) ? {} : { typed });

/** A password in an address is for the host alone: what the project's record says is shown, and told to models. */
async function withoutSignIn(projectId: string, typed: string): Promise<string> {
  const address = ensureUrlProtocol(typed);
  if (!URL.parse(address)?.username) return address;
  const target = readTargetUrl(typed);
  if ('refusal' in target) throw new Error(target.refusal);
  const { url, signIn } = target;
  const secrets = getDesktopApi()?.secrets;
  if (!secrets) throw new Error(START_PAGE_TEXTS.noPlaceForPasswords);
  if (signIn) await secrets.setSiteSignIn(projectId, signIn);
  return url;
}
