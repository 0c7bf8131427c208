import type { ExternalCapability, LayoutPreset } from './sessionConfig.ts';

export const AUTH_MODES = ['precondition', 'under_test'] as const;
export type AuthMode = (typeof AUTH_MODES)[number];

export const AUTH_SURFACE_KINDS = [
  'login',
  'signup',
  'logout',
  'password_reset',
  'authenticated_area',
] as const;
export type AuthSurfaceKind = (typeof AUTH_SURFACE_KINDS)[number];

/** Whose account a child agent signs in with. */
export const IDENTITY_POSTURES = [
  'project_credential',
  'canonical_test_identity',
  'user_provided_identity',
] as const;
export type IdentityPosture = (typeof IDENTITY_POSTURES)[number];

/** Which source decided each field of an `AreaIntent`. */
export interface AreaIntentProvenance {
  authMode: 'explicit_plan' | 'spawn_auth_mode' | 'spawn_flag' | 'default';
  startState: 'derived_from_auth_mode' | 'default';
  isDiscovery?: 'explicit_plan' | 'spawn_arg';
  requiredCapabilities: 'explicit_plan' | 'spawn_arg' | 'default' | 'runtime_revealed';
  allowExternalNavigation: 'explicit_plan' | 'spawn_arg' | 'default';
  authSurfaceKind?: 'explicit_plan' | 'spawn_arg';
  identityPosture?: 'explicit_plan' | 'spawn_arg' | 'runtime_state';
}

/** How a child agent has to approach its area of the app. */
export interface AreaIntent {
  authMode?: AuthMode;
  /** `logged_out` exactly when sign-in itself is under test. */
  startState: 'logged_out' | 'default';
  isDiscovery?: boolean;
  /** Absolute web address. */
  startUrl?: string;
  /** Addresses and paths, or the names of screens on a phone. */
  scope?: string[];
  requiredCapabilities: ExternalCapability[];
  allowExternalNavigation: boolean;
  authSurfaceKind?: AuthSurfaceKind;
  identityPosture?: IdentityPosture;
  /** Where the area is to be seen in another size than the rest of the chat. */
  layout?: LayoutPreset;
  provenance: AreaIntentProvenance;
}

export interface ChildIntent {
  area: AreaIntent;
  taskText: string;
  label: string;
}

export type TurnIntentKind =
  'qa_task' | 'conversation' | 'capability_question' | 'control' | 'internal_info_request';
/** Which part of the lead agent handles a turn. */
export type TurnLane = 'answer' | 'explorer_direct' | 'control' | 'refuse' | 'coordinator';

/** What the user asked for in the latest turn, and how it was routed. */
export interface TurnIntent {
  turnId: string;
  /** The user's own words. */
  statedIntent: string;
  kind: TurnIntentKind;
  lane: TurnLane;
  scope?: 'broad' | 'specific';
  coveragePlanning: boolean;
  /** One for each child agent of the turn. */
  childIntents: ChildIntent[];
  provenance: { routing: 'turn_preflight' };
}
