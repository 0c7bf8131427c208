import { getDesktopApi } from '@zorvanta/platform';
import type { MobileConfig, ProjectRecord } from '@zorvanta/shared-types';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { MobileTarget } from '../../parts/devices/MobileTarget.tsx';
import { changeMobileConfig, editedMobileConfig } from '../../parts/devices/mobileConfig.ts';
import { useFormDraft } from '../../parts/page/useFormDraft.ts';
import { SaveForm } from './SaveForm.tsx';

/** The device on which the project's app is tested, and the app. */
export function MobileSection({ project: { id, mobileConfig } }: { project: ProjectRecord }) {
  const [changes, setChanges, empty] = useFormDraft<Partial<MobileConfig>>(`mobile:${id}`, kept => kept);
  const save = async () => {
    await changeMobileConfig(id, changes);
    empty();
    return 'Settings saved. They apply from the next message on, in every chat.';
  };
  return (
    <CollapsibleSection label="Mobile configuration">
      {getDesktopApi() ? (
        <SaveForm onSave={save} canSave label="Save mobile config">
          <MobileTarget
            isPlatformFixed
            config={{ ...editedMobileConfig(mobileConfig), ...changes }}
            onChange={next => setChanges(before => ({ ...before, ...next }))}
          />
        </SaveForm>
      ) : (
        'Devices are chosen in the desktop app.'
      )}
    </CollapsibleSection>
  );
}
