import type { MobileConfig } from './sessionConfig.ts';

/** An app under test with its settings. */
export interface ProjectRecord {
  id: string;
  name: string;
  /** Absent means `web`. */
  targetType?: 'web' | 'mobile';
  defaultUrl: string | null;
  mobileConfig?: MobileConfig;
  extensionPath?: string;
  /** Absent counts as true. */
  persistBrowserProfile?: boolean;
  /** Shared with the owner's organisation. */
  orgShared?: boolean;
  /** `false` on a project that another member owns. */
  isOwner?: boolean;
  sharedVia?: 'org';
  createdAt: number;
  updatedAt: number;
}

/** Sorts test plans; a plan may carry several. */
export interface LabelRecord {
  id: string;
  projectId: string;
  name: string;
  /** `#rrggbb`. */
  color: string;
  createdAt: number;
  updatedAt: number;
}

/** A test account of a project. Plans and agents name it by `name` and never see the secret. */
export interface CredentialRecord {
  id: string;
  projectId: string;
  name: string;
  secret: string;
  login?: string;
  /** One of several accounts that a team shares under one name; the settings list it elsewhere. */
  pooled?: boolean;
  createdAt: number;
  updatedAt: number;
}

/** A file kept with a project, which plans and messages name as `{{name}}`. */
export interface ProjectFileRecord {
  id: string;
  name: string;
  mimeType: string;
  sizeBytes: number;
  /** Key and address of the content. */
  r2Key: string;
  r2Url: string;
  /** Counts up with every replacement. */
  version: number;
  updatedAt: number;
}
