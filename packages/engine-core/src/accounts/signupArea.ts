import type { AuthSurfaceKind } from '@zorvanta/shared-types';

/** What tells about an area of the tested app whether accounts are created there. */
export interface AreaDescription {
  area: string;
  authSurfaceKind?: AuthSurfaceKind;
  /** A list of names, or a record that holds one, as plans and tool calls have it. */
  requiredCapabilities?: unknown;
  focus?: string | string[];
}

export const SIGNUP_AREA_NAME_RE =
  /\b(?:sign[ -]?up|register(?:ed)?|registration|create[ -]?account|new[ -]?account)\b/i;
export const SIGNUP_FOCUS_HINT_RE =
  /\b(?:email[ -]?(?:verification|verify|link|confirmation)|verify[ -]?email|verification[ -]?link|activate[ -]?(?:the[ -]?)?(?:new[ -]?)?account|confirm[ -]?(?:the[ -]?)?email|sign[ -]?up|registration|register[ -]?(?:a|the|new)|create[ -]?account|new[ -]?account|end[ -]?to[ -]?end[ -]?registration)\b/i;

export function planRequiresEmailVerification(plan: Pick<AreaDescription, 'requiredCapabilities'>): boolean {
  const required = plan.requiredCapabilities;
  const names = Array.isArray(required)
    ? required
    : (required as { capabilities?: unknown } | null | undefined)?.capabilities;
  return Array.isArray(names) && names.includes('email_verification');
}

export function isSignupClassArea(plan: AreaDescription): boolean {
  return (
    plan.authSurfaceKind === 'signup' ||
    planRequiresEmailVerification(plan) ||
    SIGNUP_AREA_NAME_RE.test(plan.area) ||
    [plan.focus ?? []].flat().some(focus => SIGNUP_FOCUS_HINT_RE.test(focus))
  );
}
