/*
 * Holds two small parts of a plan's page: the switch for team access and the badge that tells of
 * the last edit. The switch keeps no state: a click asks changePlan for the opposite value, and
 * the new look comes with the changed plan prop.
 */
import { appStore, getWebClient, hostFailureText, showToast } from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { Building2, Lock } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import { useAuth } from '../../parts/account/useAuth.ts';
import { changePlan } from '../../parts/plan/changePlan.ts';
import { lastEditedByBadge } from '../../parts/run/runBadges.ts';
import styles from './TestPlanPage.module.css';

/** Whether the links to the plan's runs open for the user's organisation. Only a web service knows of one. */
export function TeamAccess({ plan: { id, teamAccess = true } }: { plan: TestPlanRecord }) {
  // This component calls no hooks, so it may return early here; a hook added later has to go above
  // this line.
  if (!getWebClient()) return null;
  const toggle = async () => {
    try {
      // A record without teamAccess counts as on, so the first click on such a plan stores false.
      await changePlan(id, { teamAccess: !teamAccess });
    } catch (error) {
      showToast(appStore, `Couldn't change the team access: ${hostFailureText(error)}`, { kind: 'error' });
    }
  };
  return (
    <Button
      variant="ghost"
      role="switch"
      aria-checked={teamAccess}
      aria-label="Team access"
      title={
        teamAccess ? 'Team access on — org members can open run links' : 'Team access off — private to you'
      }
      data-testid="team-access-toggle"
      data-team-access={teamAccess ? 'on' : 'off'}
      onClick={toggle}
    >
      {teamAccess ? <Building2 size={16} /> : <Lock size={16} />}
    </Button>
  );
}

export function LastEditedBy({ plan }: { plan: TestPlanRecord }) {
  const { user } = useAuth();
  // Without a user the id is undefined; without a badge nothing is drawn.
  const badge = lastEditedByBadge(plan, user?.id);
  if (!badge) return null;
  return (
    <span className={styles.facts} title={badge.title} data-testid="plan-last-edited-by">
      <Building2 size={12} /> {badge.label}
    </span>
  );
}
