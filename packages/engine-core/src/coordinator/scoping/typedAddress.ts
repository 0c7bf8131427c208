// An address that the user typed counts more than the one that a plan found out for itself.
import type { PlanItem, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import { areaLabelKey, hasAnyTokenMatch } from '../project/areaNames.ts';
import { comparableUrl, hasNonRootHttpPath, sameHttpOrigin } from '../project/webAddresses.ts';

/** The one plan that the typed address corrects; none when a plan has it already, or when it may mean any of several. */
export function findLatestExplicitUrlOverridePlanIndex(
  plans: readonly Pick<PlanItem, 'area' | 'url'>[],
  latestExplicitUrl: string | undefined,
): number | undefined {
  if (!hasNonRootHttpPath(latestExplicitUrl)) return undefined;
  const latest = comparableUrl(latestExplicitUrl);
  if (plans.some(({ url }) => comparableUrl(url, latestExplicitUrl) === latest)) return undefined;
  const onSameOrigin = plans.filter(({ url }) => sameHttpOrigin(url, latestExplicitUrl));
  const path = latestExplicitUrl!.replace(/^\s*https?:\/\/[^/?#]*/i, '');
  const named = onSameOrigin.find(({ area }) => hasAnyTokenMatch(path, [area]));
  const meant = named ?? (onSameOrigin.length === 1 ? onSameOrigin[0] : undefined);
  return meant && plans.indexOf(meant);
}

/** The scope with the typed address in the plan that it corrects and in that plan's area. The given scope stays as it is. */
export function withLatestExplicitUrl(
  data: ScopeCheckpointData,
  latestExplicitUrl: string | undefined,
): ScopeCheckpointData {
  const { initial_plans: plans = [], areas = [] } = data;
  const index = findLatestExplicitUrlOverridePlanIndex(plans, latestExplicitUrl);
  if (index === undefined || !latestExplicitUrl) return data;
  const corrected = plans[index]!;
  const former = comparableUrl(corrected.url, latestExplicitUrl);
  const area = [
    areas.find(({ name }) => areaLabelKey(name) === areaLabelKey(corrected.area)),
    areas.find(({ url }) => comparableUrl(url, latestExplicitUrl) === former),
  ].find(candidate => candidate && (!candidate.url || sameHttpOrigin(candidate.url, latestExplicitUrl)));
  return {
    ...data,
    initial_plans: plans.with(index, { ...corrected, url: latestExplicitUrl }),
    areas: areas.map(other => (other === area ? { ...other, url: latestExplicitUrl } : other)),
  };
}
