import { getDesktopApi, llmAccessAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { KEY_PROVIDERS } from './keyProviders.ts';
import { ProviderKey } from './ProviderKey.tsx';
import styles from './sections.module.css';

/** Whose models agents can use. */
export function ModelKeysSection() {
  const { localKeys } = useAtomValue(llmAccessAtom);
  // A page without a host reaches Google alone.
  const providers = getDesktopApi() ? KEY_PROVIDERS : KEY_PROVIDERS.slice(0, 1);
  return (
    <CollapsibleSection label="AI model keys">
      <p className={styles.intro}>
        One key is enough to start. Keys are stored securely on this device and never sent to our servers.
      </p>
      <ul className={styles.providers}>
        {providers.map(provider => (
          <li key={provider.id}>
            <ProviderKey provider={provider} isStored={localKeys?.[provider.id] ?? false} />
          </li>
        ))}
      </ul>
    </CollapsibleSection>
  );
}
