// What agents get to see after an action: the page, and what the browser noticed meanwhile.
import type { ActionEventDigest, CaptureMode, FileAsset, SnapshotKind } from '@zorvanta/shared-types';

export type { CaptureMode, SnapshotKind };

/** The app after an action. Screenshot, outline and canvas flag show the same moment. */
export interface EnvState {
  /** Base64 PNG; empty when none could be taken. */
  screenshot: string;
  /** Empty on a phone. */
  url: string;
  /** Accessibility outline; absent when nothing changed, or for the reason that `unread` gives. Of a phone, its elements. */
  aiSnapshot?: string;
  /** Nothing could be read, so that no earlier outline holds: the page gave none in time, or an empty one. */
  unread?: 'late' | 'blank';
  /** Comes with an outline. */
  snapshotKind?: SnapshotKind;
  /** What appeared, vanished, scrolled or navigated since the last state, for the model to read. */
  domChanges?: string;
  /** What is other than on the last picture, whoever looked at it. Only the runtime reads it. */
  changes?: PageChange[];
  /** Every load of a page brings another one. Only the runtime reads it. */
  documentId?: string;
  /** A canvas covers much of the viewport, so the outline tells little. */
  canvasDominant?: boolean;
  /** More lies further down, where nobody has looked. Of phones only: a browser tells all of a page. */
  goesOn?: boolean;
  /** Full-page screenshots only. */
  captureMode?: CaptureMode;
  metadata?: EnvStateMetadata;
}

/** One thing on a page that came, went or became another since the last look. */
export interface PageChange {
  /** "dialog" is one of the browser's own, such as an alert. "more" stands for all that are not listed. */
  what: 'came' | 'gone' | 'text' | 'value' | 'state' | 'order' | 'address' | 'dialog' | 'download' | 'more';
  /** As the outline names it; "text" for mere text. */
  role: string;
  /** Its text or label, as it is now if it is still there. */
  name: string;
  before?: string;
  after?: string;
}

/** Which of these the model reads, `actions/actionResponse.ts` says. */
export interface EnvStateMetadata {
  error?: string;
  note?: string;

  /** "select", "file", "download", "not-file-input" or the type of the input that was written. */
  elementType?: string;
  valueBefore?: string;
  /** Empty after a write: the field refused the format. Also what the page has made of the text, such as its suggestion. */
  valueAfter?: string;
  /** The field does not hold what was written. */
  valueMismatch?: boolean;
  /** Name of the field that received the input. */
  typedIntoField?: string;
  /** As the browser reports it; "password" keeps the value out of everything stored. */
  inputType?: string;
  /** Every option of a select. */
  availableOptions?: string[];

  /** File inputs: the allowed types, and sample files that fit them (absolute paths). */
  accept?: string;
  multiple?: boolean;
  suggestedFiles?: string[];
  fileCount?: number;
  /** Kept copies of the uploaded files, for plans that repeat the upload. */
  storedAssets?: FileAsset[];

  clickedElement?: ClickedElement;
  clickTarget?: ClickTarget;
  httpResponse?: PageHttpResponse;
  jsResult?: ScriptResult;
  /** A download was detected; nothing is saved. */
  downloadFilename?: string;
  downloadUrl?: string;

  /** Sessions with two tabs: "tab1" or "tab2", and the addresses in that order. */
  activeTab?: string;
  tabCount?: number;
  tabUrls?: string[];
  /** The extension waits for an approval. */
  pendingExtensionPopup?: boolean;

  scopedNavigation?: ScopedNavigation;
  crossEnvironmentContainment?: CrossEnvironmentContainment;
  incidentalExternalLogin?: IncidentalExternalLogin;
  navigateMeta?: NavigateMeta;
  events?: PageEvents;

  /** Navigations: the page reached a ready DOM in time. */
  pageSettled?: boolean;
  /** A click at a point that hit nothing interactive and changed nothing. A wrong true invents a dead control. */
  noObservedEffect?: boolean;
  /** Whether a click had an effect; absent when nobody looked. */
  effectObserved?: boolean;
}

/** The element that a click reached. */
export interface ClickedElement {
  tag: string;
  /** At most 80 characters. */
  text: string;
  /** The role attribute, or empty. */
  role: string;
}

/**
 * The control that a click was for: the button around an icon, not the icon. `tag`, `role`, `accessibleName` and
 * `text` identify it, so they stay the same from click to click on an unchanged control.
 */
export interface ClickTarget extends ClickedElement {
  /** Empty for a control without any name. */
  accessibleName: string;
  /** The words that tell it from others of the same name. Only of phones, where agents aim by pictures and may miss a row. */
  beside?: string;
  disabled: boolean;
  nativeDisabled?: boolean;
  ariaDisabled?: boolean;
  inert?: boolean;
  disabledReason?: 'native-disabled' | 'aria-disabled' | 'inert';
  /** Links only, resolved. */
  href?: string;
  /** Signs that the page means the element to be clicked. */
  affordance?: ClickAffordance;
  /** The click was moved from a dead spot to an interactive element next to it. */
  retargeted?: boolean;
  retargetedTo?: ClickedElement & { linkHref?: string };
  /** Why a submit button may do nothing. */
  form?: {
    unmetRequiredFields: {
      label: string;
      name: string;
      type: string;
      /** What the browser says about it next to the field. */
      reason?: string;
      /** Nobody can see it, and the browser says nothing about it. */
      isHidden?: true;
    }[];
    /** The control sends the form, and the browser refuses to because of these fields. */
    isHeldBack?: true;
  };
}

export interface ClickAffordance {
  inlineHandler: boolean;
  frameworkHandler: 'react' | 'vue' | null;
  /** Null when nobody looked. */
  directListener: boolean | null;
  cursorPointer: boolean;
}

/** What the page's console and network did during one action. */
export interface PageEvents extends ActionEventDigest {
  /** Without an answer when the state was captured. */
  pendingRequests?: { url: string }[];
}

export interface PageHttpResponse {
  status: number;
  headers: Record<string, string>;
  body: string;
  truncated: boolean;
}

export interface ScriptResult {
  /** Indented JSON, or "undefined" when the script returned nothing. */
  value: string;
  truncated: boolean;
}

export interface NavigateMeta {
  /** With the protocol that was added to an address without one. */
  requestedUrl: string;
  finalUrl: string;
  originChanged: boolean;
  /** Oldest first. */
  redirectChain: string[];
  previousUrl?: string;
  /** Only the part behind the "#" has changed, so the document is the old one. */
  staysLoaded?: true;
}

/** A navigation that the session's scope does not allow, so the page stayed. */
export interface ScopedNavigation {
  status: 'blocked';
  targetUrl: string;
  reason: string;
}

/** The agent was brought back from another environment than the one under test. */
export interface CrossEnvironmentContainment {
  status: 'contained';
  destUrl: string;
  targetOrigin: string;
  reason: string;
}

/** The agent was brought back from an outside sign-in page that its task does not need. */
export interface IncidentalExternalLogin {
  externalHost: string;
  /** How the agent got back. */
  route: string;
  necessity?: { necessity: 'required' | 'incidental' | 'uncertain'; confidence: number; reason: string };
}
