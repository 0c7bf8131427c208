/** What an Explorer's rules depend on. */
export interface ExplorerSession {
  platform: 'web' | 'android' | 'ios';
  /** Web only: the agent works from page outlines and gets no screenshots. */
  snapshotOnly: boolean;
  /** The agent maps the app and must not change anything in it. */
  isDiscoveryRun: boolean;
  /** There is an address to sign up with, and a section that tells of it. */
  hasTestEmail: boolean;
}
