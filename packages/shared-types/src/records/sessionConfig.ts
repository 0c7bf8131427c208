/** The address that agents type into sign-up forms, and the inbox behind it. */
export interface TestingEmailPolicy {
  /** The policy counts only when true. */
  enabled: boolean;
  /** The address agents type. */
  canonicalEmail: string;
  /** The inbox address it was derived from. */
  inboxEmail: string;
  canCheckInbox: boolean;
  source: 'environment';
}

/** Limits of the loop detector; an absent field takes its default. */
export interface LoopDetectorConfig {
  /** Same action without any effect that warns, and that stops the run. */
  warnThreshold?: number;
  forceBlockThreshold?: number;
  /** Waits for outstanding writes that time out on one address in a row. */
  drainTimeoutBlockThreshold?: number;
  /** Actions without any progress. */
  structuralNoProgressForceBlockThreshold?: number;
}

export type MobilePlatform = 'android' | 'ios';
/** `vision` works from screenshots alone, `vision_elements` adds the list of elements on the screen. */
export type MobileAgentMode = 'vision' | 'vision_elements';

/** The device and the app that a mobile project tests. Fields of the other device kinds are absent. */
export interface MobileConfig {
  platform?: MobilePlatform;
  /** Android: `avd` or `connected`; iOS: `simulator` or `device`. */
  deviceMode?: 'avd' | 'connected' | 'simulator' | 'device';
  avdName?: string;
  deviceId?: string;
  simulatorUdid?: string;
  simulatorName?: string;
  deviceUdid?: string;
  apkPath?: string;
  appPath?: string;
  /** Android package name or iOS bundle id. */
  appIdentifier?: string;
  /** Before each test, with the loss of all that it has stored. Read by `isReinstalled`. */
  shouldReinstallApp?: boolean;
  /** The phone and the app in use on it for which the user has chosen just that. */
  emptiedAppInUse?: string;
  appLoadWaitSeconds?: number;
  mobileAgentMode?: MobileAgentMode;
}

/** On a person's own phone, an app may hold their letters and pictures, also where a file brings its next build. */
function appInUse({ deviceMode, deviceId = '', appIdentifier }: MobileConfig): string | undefined {
  const isInUse = deviceMode === 'connected' && !deviceId.startsWith('emulator-');
  return isInUse ? `${deviceId} ${appIdentifier ?? ''}` : undefined;
}

/** Older projects have it ticked without anybody's choice, and others for another phone: no app in use is emptied for that. */
export function isReinstalled(config: MobileConfig): boolean {
  const { deviceMode, shouldReinstallApp = true, emptiedAppInUse } = config;
  const inUse = appInUse(config);
  // Nobody can empty an app on an iPhone.
  return shouldReinstallApp && deviceMode !== 'device' && (inUse === undefined || emptiedAppInUse === inUse);
}

/** What the user's choice changes. */
export const chooseReinstall = (config: MobileConfig, isChosen: boolean): Partial<MobileConfig> => ({
  shouldReinstallApp: isChosen,
  emptiedAppInUse: isChosen ? appInUse(config) : undefined,
});

/** Sizes of the browser in which agents test, in pixels. */
export const LAYOUT_SIZES = {
  mobile: { width: 390, height: 844 },
  tablet: { width: 834, height: 1112 },
  small_laptop: { width: 1366, height: 768 },
  big_laptop: { width: 1440, height: 900 },
} as const;
export type LayoutPreset = keyof typeof LAYOUT_SIZES;
export const LAYOUT_PRESETS = Object.keys(LAYOUT_SIZES) as LayoutPreset[];

/** How an app lays itself out in a window of that width. */
export const layoutAt = (width: number): LayoutPreset =>
  width < 600 ? 'mobile' : width < 1100 ? 'tablet' : 'big_laptop';

/** As configurations have it. */
export function screenOf(
  layoutPreset: LayoutPreset,
): Pick<SessionConfig, 'screenWidth' | 'screenHeight'> & { layoutPreset: LayoutPreset } {
  const { width, height } = LAYOUT_SIZES[layoutPreset];
  return { layoutPreset, screenWidth: width, screenHeight: height };
}

/** Something outside the app under test that a flow may need. */
export const EXTERNAL_CAPABILITIES = ['email_verification', 'oauth_redirect', 'sms_verification'] as const;
export type ExternalCapability = (typeof EXTERNAL_CAPABILITIES)[number];
export interface CapabilitySet {
  capabilities: ExternalCapability[];
}

/** Names of the project's accounts as a session sees them. */
export interface CredentialRoleCatalog {
  /** Every role configured for the project. */
  roles: string[];
  /** Roles whose account is ready in this session's browser. */
  seeded: string[];
  /** Roles whose accounts are all in use elsewhere. */
  busy: string[];
}

export interface SeedLocalStorage {
  /** Origin that the items belong to. */
  url: string;
  items: Record<string, string>;
}

/** How one chat session drives the app under test. Child agents and runs work with changed copies. */
export interface SessionConfig {
  /** Provider, colon, model name. */
  model: string;
  screenWidth: number;
  screenHeight: number;
  layoutPreset?: LayoutPreset;
  /** `about:blank` when the project has no address. */
  initialUrl?: string;
  /** The project's address, in whose place the user has named `initialUrl` for this chat. */
  replacedUrl?: string;
  /** The host whose certificate browsers refuse, and which the user wants tested all the same. */
  acceptedCertificateOf?: string;
  /** Kept with every chat for hosts whose agents search the web. Nothing here reads it. */
  searchEngineUrl?: string;
  highlightMouse?: boolean;
  headless?: boolean;
  /** Agents work from page outlines; screenshots stay out of the conversation. */
  snapshotOnly?: boolean;
  /** Absent counts as true. */
  happyPathOnly?: boolean;
  maxIterationsPerTurn?: number;
  /** Absent means `web`. */
  platform?: 'web' | 'mobile';
  mobileConfig?: MobileConfig;
  /** Folder of the browser extension under test. */
  extensionPath?: string;
  testPlanId?: string;

  parallelChildren?: boolean;
  /** Checkpoints and questions are answered without the user. */
  autoApprove?: boolean;

  // Nothing in this application sets the next ones. They are for other hosts, and for trying agents out.
  /** `false` makes discovery wait for the user's approval of its scope; absent leaves it to the flag. */
  resultFirstDiscovery?: boolean;
  /** `true` lets agents save verified facts; absent leaves it to the flag. */
  memoryWriteback?: boolean;
  loopDetector?: LoopDetectorConfig;
  preserveAllPageSnapshots?: boolean;
  /** Waiting for the page's outstanding writes before an action. */
  drainEnabled?: boolean;
  drainTimeoutMs?: number;

  /** Origin of the app under test; absent: taken from `initialUrl`. */
  appUnderTestOrigin?: string;
  /** Absolute web addresses and root-relative paths that a child agent may open; absent: no limit. */
  browserNavigationScope?: string[];
  allowExternalNavigation?: boolean;
  /** Only for a child that tests sign-in or role changes on request. */
  allowAuthStateMutation?: boolean;
  requiredCapabilities?: CapabilitySet;
  availableCapabilities?: CapabilitySet;
  isDiscoveryRun?: boolean;
  /** True while a saved plan is run. */
  isTestPlanReplay?: boolean;

  testingEmailPolicy?: TestingEmailPolicy;
  /** An address the user gave for this session; it wins over the policy's, and only the user reads its inbox. */
  userProvidedTestEmail?: string;

  credentialRoleCatalog?: CredentialRoleCatalog;
  /** Keep the browser's sign-in state for the project's next session. */
  persistBrowserProfile?: boolean;
  forceLoggedOut?: boolean;
  /** Cookies as the browser exported them. */
  seedCookies?: unknown[];
  seedLocalStorage?: SeedLocalStorage[];
  /** Logins of the project's accounts, trimmed and in lower case. */
  loginCredentialIdentities?: string[];
  hasProvisionedLoginIdentity?: boolean;
  /** Names of credentials whose secrets the plan itself spells out. Its agent has read them, and has to find them on pages. */
  spelledOutCredentials?: string[];
}
