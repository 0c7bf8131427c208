import type { SessionConfig, TestPlanRecord } from '@zorvanta/shared-types';

const OPEN_FIELDS = [
  'layoutPreset',
  'screenWidth',
  'screenHeight',
  'happyPathOnly',
  'snapshotOnly',
  'userProvidedTestEmail',
] as const satisfies (keyof SessionConfig)[];

/**
 * What a plan says of the sessions in which it runs. No screen shows it, and anybody who shares the plan may have written it:
 * which app is tested, and what its browser may do, is not for a plan to say.
 */
export function configOfPlan({ config }: Pick<TestPlanRecord, 'config'>): Partial<SessionConfig> {
  const given = OPEN_FIELDS.flatMap(field => (config?.[field] === undefined ? [] : [[field, config[field]]]));
  return Object.fromEntries(given);
}

/** As agents get it. */
export const forAgents = <Plan extends TestPlanRecord>(plan: Plan): Plan =>
  plan.config ? { ...plan, config: configOfPlan(plan) } : plan;
