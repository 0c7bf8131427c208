import { getDesktopApi, llmAccessAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { KEY_PROVIDERS } from './keyProviders.ts';
import { ManagedAccess } from './ManagedAccess.tsx';
import { ProviderKey } from './ProviderKey.tsx';
import styles from './sections.module.css';

/** Whose models agents can use. */
export function ModelKeysSection() {
  const access = useAtomValue(llmAccessAtom);
  const { localKeys, serverMode, preferByok } = access;
  const isManaged = serverMode === 'managed';
  // A page without a host reaches Google alone, and with a managed key not even that with a key of the user.
  const isDesktop = getDesktopApi() !== undefined;
  const providers = isDesktop ? KEY_PROVIDERS : isManaged ? [] : KEY_PROVIDERS.slice(0, 1);
  return (
    <CollapsibleSection label="AI model keys">
      <p className={styles.intro}>
        One key is enough to start. Keys are stored securely on this device and never sent to our servers.
      </p>
      <ul className={styles.providers}>
        {isManaged && (
          <li className={styles.rows}>
            <ManagedAccess {...access} />
          </li>
        )}
        {providers.map(provider => (
          <li key={provider.id}>
            <ProviderKey
              provider={provider}
              isStored={localKeys?.[provider.id] ?? false}
              isInactive={provider.id === 'google' && isManaged && !preferByok}
            />
          </li>
        ))}
      </ul>
    </CollapsibleSection>
  );
}
