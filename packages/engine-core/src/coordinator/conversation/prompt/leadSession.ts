/** What makes the prompts of two chats differ, apart from what is known of their projects. */
export interface LeadSession {
  platform: 'web' | 'android' | 'ios';
  /** Explorers may work side by side. */
  isParallel: boolean;
  /** Agents can read the mail that a registration sends. */
  hasInbox: boolean;
  /** The view is that of a desktop, in a browser that could also show a phone's. */
  canRetestOnPhoneView: boolean;
}
