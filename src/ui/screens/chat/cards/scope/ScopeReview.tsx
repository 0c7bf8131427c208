/*
 * Lets the user tick areas and give a login, and offers the approval as suggestions above the
 * message box. Ticks, login choice and accounts form one draft under the message's id, and each
 * edit is a function of the newest draft. Either the login choice or the accounts are in use,
 * depending on `asksForAuth`, and the one in use is what goes to `useScopeApproval`.
 */
import type { ScopeMessageArgs } from '@zorvanta/engine-core';
import { appStore, credentialsAtom, loadCredentialsAction } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { ListChecks } from 'lucide-react';
import { useEffect } from 'react';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import { InfoCard } from '../../../../parts/transcript/InfoCard.tsx';
import {
  type AuthChoice,
  closedSuggestionsAtom,
  DEFAULT_AUTH_CHOICE,
  useSuggestions,
} from '../../panels/suggestions.ts';
import { useCardDraft } from '../useCardDraft.ts';
import { ScopeAreaList } from './ScopeAreaList.tsx';
import styles from './ScopeCheckpoint.module.css';
import type { ScopeNeedValue } from './ScopeNeedInput.tsx';
import { ScopeNeeds } from './ScopeNeeds.tsx';
import { asksForAuthMethod, defaultSelectedAreaIndices, firstEmailIn } from './scopeApproval.ts';
import { useScopeApproval } from './useScopeApproval.ts';

interface Entered {
  /** Places of the ticked areas. */
  ticked: number[];
  auth: AuthChoice;
  /** One for each need. */
  accounts: ScopeNeedValue[];
}

/**
 * Names and the `saved` mark stay, passwords are emptied. `showSecret` and `saving` are left out,
 * so a save under way is not remembered as still running.
 */
const withoutSecrets = ({ ticked, auth, accounts }: Entered): Entered => ({
  ticked,
  auth: { ...auth, password: '' },
  accounts: accounts.map(({ name, saved }) => ({ name, saved, secret: '' })),
});

/** The scope as it waits for its approval, which is given above the message box. */
export function ScopeReview({ message, canApprove }: { message: ChatMessage; canApprove: boolean }) {
  const { projectId } = useCardChat();
  const { data } = message.actionArgs as unknown as ScopeMessageArgs;
  const { areas = [], initial_plans, notices = [] } = data;
  // Places of accounts count within this filtered list, not within `data.needs`.
  const needs = (data.needs ?? []).filter(({ type }) => type === 'credentials');
  const asksForAuth = asksForAuthMethod(areas, useHasAccount(projectId, data.hasExistingCredentials));
  // Starts with the risky areas ticked, or all if none is, and with one account for each need in
  // the same order. An address found in the need's description is filled in as its name.
  const [entered, change] = useCardDraft<Entered>(
    message.id,
    {
      ticked: defaultSelectedAreaIndices(areas),
      auth: DEFAULT_AUTH_CHOICE,
      accounts: needs.map(({ description }) => ({ name: firstEmailIn(description), secret: '' })),
    },
    withoutSecrets,
  );
  const { ticked, auth, accounts } = entered;
  // Follows what is on screen: the account forms below are drawn only when `asksForAuth` is false.
  const approve = useScopeApproval(message, asksForAuth ? auth : accounts);

  const { nameLabel = 'Email', secretLabel = 'Password' } = needs[0] ?? {};
  const chosen = `${ticked.length} ${ticked.length === 1 ? 'area' : 'areas'}`;
  const suggestions = {
    items: [
      {
        label: 'Test all',
        description: `Run every discovered area (${areas.length}).`,
        // Takes each place whatever is ticked, so three areas give 0, 1 and 2.
        onClick: () => approve([...areas.keys()], 'scope_start_testing'),
      },
      {
        label: 'Test selected',
        description: ticked.length
          ? `Run only the ${chosen} you ticked above.`
          : 'Tick areas above to run only those.',
        disabled: ticked.length === 0,
        onClick: () => approve(ticked, 'scope_test_selected'),
      },
    ],
    counter: { selected: ticked.length, total: areas.length },
    ...(asksForAuth && {
      authChoice: {
        nameLabel,
        secretLabel,
        choice: auth,
        onChange: (next: AuthChoice) => change(now => ({ ...now, auth: next })),
      },
    }),
  };
  // The hook runs on every render; without `canApprove` it gets undefined in place of the two
  // buttons.
  useSuggestions(message.id, canApprove ? suggestions : undefined);

  const tick = (place: number) => {
    // Whoever goes on choosing wants to send it after all.
    appStore.set(closedSuggestionsAtom, null);
    // A newly ticked place goes to the end, so ticking 2 and then 0 gives 2, 0. `approvedScope`
    // only asks whether a place is included, and keeps the order of the areas.
    change(now => ({
      ...now,
      ticked: now.ticked.includes(place) ? now.ticked.filter(each => each !== place) : [...now.ticked, place],
    }));
  };
  const changeAccount = (place: number, changed: Partial<ScopeNeedValue>) =>
    change(now => ({
      ...now,
      accounts: now.accounts.map((account, each) => (each === place ? { ...account, ...changed } : account)),
    }));
  return (
    <InfoCard icon={ListChecks} label="scope review - PICK ITEMS TO TEST">
      {notices.map(notice => (
        <p key={notice.message} className={styles.notice}>
          {notice.message}
        </p>
      ))}
      <ScopeAreaList
        messageId={message.id}
        areas={areas}
        plans={initial_plans}
        ticked={ticked}
        onTick={tick}
      />
      {needs.length > 0 && !asksForAuth && (
        <ScopeNeeds needs={needs} accounts={accounts} onChange={changeAccount} />
      )}
    </InfoCard>
  );
}

/**
 * What the card says comes first, even when it is false. Otherwise the loaded credentials of the
 * project decide.
 */
function useHasAccount(projectId: string, known: boolean | undefined): boolean {
  const credentials = useAtomValue(credentialsAtom)[projectId];
  // Loading is needed only if the card says nothing and the project has no entry yet; an empty
  // list counts as loaded.
  const isNeeded = known === undefined && credentials === undefined;
  useEffect(() => {
    // A failed load is passed over, and the project then counts as having no account, just as it
    // does while loading.
    if (isNeeded) appStore.set(loadCredentialsAction, projectId).catch(() => {});
  }, [isNeeded, projectId]);
  return known ?? Boolean(credentials?.length);
}
