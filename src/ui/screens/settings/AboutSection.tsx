import { getPlatform } from '@zorvanta/platform';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { IS_MAC } from '../../kit/keyNames.ts';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { useQuestionBeforeEnd } from '../../parts/account/useQuestionBeforeEnd.tsx';
import styles from './sections.module.css';

/** What applications with a menu show there. A Mac has one for every window. */
const WINDOW_KEYS =
  'Ctrl and + or − changes the size of everything, Ctrl and 0 resets it. F11 fills the screen. F12 opens the developer tools.';

export function AboutSection() {
  const [version, setVersion] = useState('...');
  useEffect(() => {
    getPlatform()
      .app.getVersion()
      .then(setVersion, () => setVersion('Unknown'));
  }, []);
  const { question, ask } = useQuestionBeforeEnd();
  return (
    <CollapsibleSection label="About">
      <div className={styles.rows}>
        <SettingRow title={`Version ${version}`} description="Local data: IndexedDB">
          <Button onClick={() => ask('Reload App', () => location.reload())}>Reload App</Button>
        </SettingRow>
        {!IS_MAC && <SettingRow title="Keys of this window" description={WINDOW_KEYS} />}
      </div>
      {question}
    </CollapsibleSection>
  );
}
