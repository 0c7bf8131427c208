// What an Explorer remembers while it works.
import type { AttachmentMeta, FileAsset } from '@zorvanta/shared-types';
import type { ExplorerResult, ReportedIssue } from '../contracts/explorer.ts';
import type { ClassifiedBrowserError } from '../errors/browserErrors.ts';

/**
 * State of one turn, under the names that its readers know. Every turn begins with a new one, so nothing of an
 * earlier turn can pass for a result of this one.
 */
export class ExplorerTurn {
  /** Null until a handler, the end of the loop or a failure has settled how the turn ended. */
  lastResult: ExplorerResult | null = null;
  reportedIssues: ReportedIssue[] = [];
  loggedObservationCheckpoints: ObservationCheckpoint[] = [];
  /** One list for every upload that used stored files, in the order of the uploads. */
  uploadAssetBatches: FileAsset[][] = [];
  /** What the user attached to this turn's message. */
  currentAttachments: AttachmentMeta[] = [];

  // How often the report was sent back, by reason: after a few times the turn ends all the same.
  _observationCoverageRejections = 0;
  _invalidDraftPlanRejections = 0;
  _verificationConflictRejections = 0;

  /** Latest selection of each role, by the role in lower case. */
  _credentialRoleSelections = new Map<string, CredentialRoleSelection>();
  /** Roles, in lower case, that a refused report used and that still have to be selected. */
  _pendingCredentialRoleSelections = new Set<string>();
  _lastCredentialRoleSelection: CredentialRoleSelection | undefined;

  /** The site could not be reached, as an action's result said while the turn itself went on. */
  lastUnreachableToolError: ClassifiedBrowserError | undefined;
  lastToolProviderRegionUnsupported = false;
}

export interface CredentialRoleSelection {
  role: string;
  /** "busy": every account of the role is in use by another run. */
  status: 'configured' | 'busy' | 'not_configured';
}

/** What the agent noted about one screen before it left it. */
export interface ObservationCheckpoint {
  page?: string;
  url?: string;
  observations: LoggedObservation[];
}

export interface LoggedObservation {
  fact: string;
  purpose: 'include_in_plan' | 'context_only';
  subject?: string;
  /** Earlier facts that no longer hold. */
  replaces?: string[];
}
