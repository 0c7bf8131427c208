import { getPlatform } from '@zorvanta/platform';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { IS_MAC } from '../../kit/keyNames.ts';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { useQuestionBeforeEnd } from '../../parts/account/useQuestionBeforeEnd.tsx';
import { windowKeys } from '../../parts/page/windowKeys.ts';
import styles from './sections.module.css';

/** Beside a project's own keys, what applications with a menu show there. A Mac has one for every window. */
const MENU_KEYS =
  'Ctrl and + or − changes the size of everything, Ctrl and 0 resets it. F5 reloads the window. F11 fills the screen. F12 opens the developer tools.';
const projectKeys = () =>
  windowKeys()
    .map(({ keys, meaning }) => `${meaning}: ${keys}.`)
    .join(' ');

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
        <SettingRow title="Keys of this window" description={`${projectKeys()} ${IS_MAC ? '' : MENU_KEYS}`} />
      </div>
      {question}
    </CollapsibleSection>
  );
}
