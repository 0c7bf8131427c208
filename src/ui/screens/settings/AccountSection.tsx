import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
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
  if (isLoading) return <SettingRow title="Checking authentication..." />;
  return user ? <SettingRow mark="on" title={user.email} /> : <SettingRow mark="off" title="Not signed in" />;
}
