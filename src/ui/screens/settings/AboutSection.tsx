import { getPlatform } from '@zorvanta/platform';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { useQuestionBeforeEnd } from '../../parts/account/useQuestionBeforeEnd.tsx';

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
      <SettingRow title={`Version ${version}`} description="Local data: IndexedDB">
        <Button onClick={() => ask('Reload App', () => location.reload())}>Reload App</Button>
      </SettingRow>
      {question}
    </CollapsibleSection>
  );
}
