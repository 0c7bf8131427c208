import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { SignInPanel } from '../../parts/account/SignInPanel.tsx';
import { SignOutDialog } from '../../parts/account/SignOutDialog.tsx';
import { useAuth } from '../../parts/account/useAuth.ts';

export function AccountSection() {
  return (
    <CollapsibleSection label="Account">
      <Account />
    </CollapsibleSection>
  );
}

function Account() {
  const { isAuthDisabled, isLoading, user } = useAuth();
  if (isAuthDisabled) {
    return (
      <SettingRow
        mark="muted"
        title="Authentication disabled"
        description="Running in local-only mode. All features are available without signing in."
      />
    );
  }
  // While a sign-in is being renewed, a question that stands here must not vanish.
  if (isLoading && !user) return <SettingRow title="Checking authentication..." />;
  if (!user) {
    return (
      <SettingRow mark="off" title="Not signed in">
        <SignInPanel />
      </SettingRow>
    );
  }
  return (
    <SettingRow mark="on" title={user.email}>
      <SignOut />
    </SettingRow>
  );
}

function SignOut() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button onClick={() => setOpen(true)}>Sign out</Button>
      {isOpen && <SignOutDialog deletes onClose={() => setOpen(false)} />}
    </>
  );
}
