// How a child has to approach its area. A plan, the model's own call and what earlier children met all have a say; the
// provenance tells who decided each field.
import type {
  AreaIntent,
  AreaIntentProvenance,
  AuthMode,
  AuthSurfaceKind,
  ExternalCapability,
  IdentityPosture,
  RevealedFact,
  SessionConfig,
} from '@zorvanta/shared-types';
import { getTestingEmailPolicy, hasEmailVerificationCapability } from '../../accounts/testingEmailPolicy.ts';
import { areaIntentFields } from '../../tools/areaIntentFields.ts';

/** What a plan or a call may say about an area, checked already. */
interface AreaControls {
  authMode?: AuthMode;
  authSurfaceKind?: AuthSurfaceKind;
  identityPosture?: IdentityPosture;
  /** A list of names, or a record that holds one. */
  requiredCapabilities?: unknown;
  allowExternalNavigation?: boolean;
  isDiscovery?: boolean;
  startUrl?: string;
  scope?: readonly string[];
}

interface AreaIntentSources {
  plan?: AreaControls;
  spawnArgs?: AreaControls & { tests_logged_out?: boolean };
}

/** For each field the first source that has a value decides. */
export function normalizeAreaIntent({ plan = {}, spawnArgs = {} }: AreaIntentSources): AreaIntent {
  const { authMode, from: authModeFrom } = resolveAuthMode(plan, spawnArgs);
  const isUnderTest = authMode === 'under_test';
  const firstOf = <Key extends keyof AreaControls>(key: Key) => {
    const source = [plan, spawnArgs].find(controls => controls[key] !== undefined);
    const from = source === plan ? 'explicit_plan' : 'spawn_arg';
    return source && { value: source[key]!, from: from as 'explicit_plan' | 'spawn_arg' };
  };
  const planned = readCapabilities(plan.requiredCapabilities);
  const requested = readCapabilities(spawnArgs.requiredCapabilities);
  const external = firstOf('allowExternalNavigation');
  const isDiscovery = firstOf('isDiscovery');
  const identityPosture = firstOf('identityPosture');
  const authSurfaceKind =
    firstOf('authSurfaceKind') ??
    (authMode === 'precondition'
      ? { value: 'authenticated_area' as const, from: 'explicit_plan' as const }
      : undefined);
  const scope = readScope(plan.scope ?? spawnArgs.scope);
  const startUrl = resolveNavigableStartUrl([plan.startUrl ?? spawnArgs.startUrl, ...(scope ?? [])]);

  return {
    ...(authMode && { authMode }),
    startState: isUnderTest ? 'logged_out' : 'default',
    ...(isDiscovery && { isDiscovery: isDiscovery.value }),
    ...(startUrl && { startUrl }),
    ...(scope && { scope }),
    requiredCapabilities: planned.length > 0 ? planned : requested,
    allowExternalNavigation: external?.value ?? false,
    ...(authSurfaceKind && { authSurfaceKind: authSurfaceKind.value }),
    ...(identityPosture && { identityPosture: identityPosture.value }),
    provenance: {
      authMode: authModeFrom,
      startState: isUnderTest ? 'derived_from_auth_mode' : 'default',
      ...(isDiscovery && { isDiscovery: isDiscovery.from }),
      requiredCapabilities:
        planned.length > 0 ? 'explicit_plan' : requested.length > 0 ? 'spawn_arg' : 'default',
      allowExternalNavigation: external?.from ?? 'default',
      ...(authSurfaceKind && { authSurfaceKind: authSurfaceKind.from }),
      ...(identityPosture && { identityPosture: identityPosture.from }),
    },
  };
}

function resolveAuthMode(
  plan: AreaControls,
  spawnArgs: NonNullable<AreaIntentSources['spawnArgs']>,
): { authMode?: AuthMode; from: AreaIntentProvenance['authMode'] } {
  if (plan.authMode) return { authMode: plan.authMode, from: 'explicit_plan' };
  if (spawnArgs.authMode) return { authMode: spawnArgs.authMode, from: 'spawn_auth_mode' };
  if (spawnArgs.tests_logged_out) return { authMode: 'under_test', from: 'spawn_flag' };
  return { from: 'default' };
}

/** The first candidate that a browser can open; a path needs a web address to start from. */
export function resolveNavigableStartUrl(
  candidates: readonly (string | undefined)[],
  baseUrl?: string,
): string | undefined {
  const base = WEB_ADDRESS.test(baseUrl ?? '') ? baseUrl : undefined;
  for (const candidate of candidates) {
    const text = candidate?.trim() ?? '';
    if (WEB_ADDRESS.test(text)) return text;
    const resolved = text.startsWith('/') && base ? URL.parse(text, base)?.href : undefined;
    if (resolved) return resolved;
  }
  return undefined;
}

const WEB_ADDRESS = /^https?:\/\//i;

/** What earlier children met in the same place corrects the intent; without news it is the very same record. */
export function reResolveAreaIntentFromFacts({
  base,
  revealedFacts,
}: {
  base: AreaIntent;
  revealedFacts: readonly RevealedFact[];
}): AreaIntent {
  const observed = revealedFacts.filter(({ provenance }) => provenance === 'runtime_observed');
  const wrongStart = observed.find(
    ({ kind, data }) => kind === 'wrong_start_state' && data?.expectedStartState === 'logged_out',
  );
  const revealed = observed.flatMap(({ kind, data }) =>
    kind === 'capability_required' ? [data?.capability] : [],
  );
  const requiredCapabilities = readCapabilities([...base.requiredCapabilities, ...revealed]);
  const needsMore = requiredCapabilities.length > base.requiredCapabilities.length;
  const startsWrong = wrongStart !== undefined && base.startState !== 'logged_out';
  if (!needsMore && !startsWrong) return base;

  const authSurfaceKind = startsWrong ? readAreaAuthSurfaceKind(wrongStart.data?.authSurfaceKind) : undefined;
  return {
    ...base,
    ...(startsWrong && { authMode: 'under_test', startState: 'logged_out' }),
    ...(authSurfaceKind && { authSurfaceKind }),
    ...(needsMore && { requiredCapabilities }),
    provenance: {
      ...base.provenance,
      ...(startsWrong && { authMode: 'spawn_flag', startState: 'derived_from_auth_mode' }),
      ...(authSurfaceKind && { authSurfaceKind: 'spawn_arg' }),
      ...(needsMore && { requiredCapabilities: 'runtime_revealed' }),
    },
  };
}

// ---- What the app alone does not offer

/**
 * An area is tested without what the session lacks: most of it works in the browser. The instruction goes to the child,
 * which has to know where its way ends.
 */
export function withoutMissingCapabilities(
  intent: AreaIntent,
  config: Partial<SessionConfig>,
): { intent: AreaIntent; missing: ExternalCapability[]; instruction?: string } {
  const missing = intent.requiredCapabilities.filter(name => !isAvailable(name, intent, config));
  if (missing.length === 0) return { intent, missing };
  return {
    intent: {
      ...intent,
      requiredCapabilities: intent.requiredCapabilities.filter(name => !missing.includes(name)),
    },
    missing,
    instruction: `${missing.map(name => WALLS[name]).join(' ')}${needsAddress(missing, config) ? ANY_ADDRESS : ''} Test everything up to the step that needs it. When the flow cannot go on from there, stop and report what you tested and which step stays untested. That is no defect of the app.`,
  };
}

function isAvailable(
  capability: ExternalCapability,
  { identityPosture }: AreaIntent,
  config: Partial<SessionConfig>,
): boolean {
  // Whether an outside provider lets the agent in shows only there.
  if (capability === 'oauth_redirect') return true;
  if (capability !== 'email_verification')
    return readCapabilities(config.availableCapabilities).includes(capability);
  // Users read their own mail, and are asked for it.
  return identityPosture === 'user_provided_identity' || hasEmailVerificationCapability(config);
}

const WALLS: Record<ExternalCapability, string> = {
  email_verification: 'No inbox can be read in this session: do not wait for an e-mail, link or code.',
  oauth_redirect: 'No account of an outside sign-in provider is available in this session.',
  sms_verification: 'No phone can receive a code in this session.',
};

/** Agents have read the session's own, and would wonder which of the two is meant. */
const needsAddress = (missing: readonly ExternalCapability[], config: Partial<SessionConfig>): boolean =>
  missing.includes('email_verification') && !getTestingEmailPolicy(config) && !config.userProvidedTestEmail;
const ANY_ADDRESS = ' To register, use test-{{timestamp}}@example.com.';

// ---- Readers of what models send

const ALLOWED_EXTERNAL_CAPABILITIES: readonly ExternalCapability[] =
  areaIntentFields.requiredCapabilities.unwrap().shape.capabilities.element.options;

/** Known names, each once, out of a list or a record that holds one. */
export function readCapabilities(value: unknown): ExternalCapability[] {
  const names = Array.isArray(value) ? value : (value as { capabilities?: unknown } | null)?.capabilities;
  if (!Array.isArray(names)) return [];
  return [...new Set(names)].filter(name => ALLOWED_EXTERNAL_CAPABILITIES.includes(name));
}

export const readAreaAuthMode = (value: unknown): AuthMode | undefined =>
  areaIntentFields.authMode.safeParse(value).data;
export const readAreaAuthSurfaceKind = (value: unknown): AuthSurfaceKind | undefined =>
  areaIntentFields.authSurfaceKind.safeParse(value).data;
export const readAreaIdentityPosture = (value: unknown): IdentityPosture | undefined =>
  areaIntentFields.identityPosture.safeParse(value).data;

/** Trimmed entries; nothing when none is left. */
export function readScope(value: unknown): string[] | undefined {
  const entries = (Array.isArray(value) ? value : [])
    .filter(entry => typeof entry === 'string')
    .map(entry => entry.trim())
    .filter(Boolean);
  return entries.length > 0 ? entries : undefined;
}
