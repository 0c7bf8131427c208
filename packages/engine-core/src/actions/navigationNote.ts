/*
 * Turns a finished navigation into a note for the model, or null if there is nothing to tell, and
 * logs the event along with it. A changed origin is dealt with first and returns at once, so a
 * dropped query is looked for only where the origin stayed the same.
 */
import type { NavigateMeta } from '../contracts/browserService.ts';
import type { LogLevel } from '../contracts/sink.ts';
import {
  detectPreviewRequiresAuth,
  formatCrossOriginNavigateNote,
  formatSamePageNavigateNote,
} from '../scope/navigateNotes.ts';
import { withoutNamedSecrets } from './namedSecrets.ts';

interface Logger {
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

/** What the model should know about a navigation that ended elsewhere than it may think; also logged. */
export function explainNavigation(logger: Logger, meta: NavigateMeta | undefined): string | null {
  if (!meta) return null;
  // Addresses may carry a sign-in.
  const log = (source: string, msg: string, data: object) =>
    logger.log('info', source, msg, withoutNamedSecrets(data));
  if (meta.originChanged) {
    const signIn = detectPreviewRequiresAuth(meta);
    // Logged only if a sign-in was detected, while the note is written either way.
    if (signIn) log('PreviewAuthDetector', 'preview_requires_auth', signIn);
    return formatCrossOriginNavigateNote(meta, signIn);
  }
  const note = formatSamePageNavigateNote(meta);
  const { previousUrl, requestedUrl, finalUrl } = meta;
  if (note) log('NavigateQueryDrop', 'navigate_dropped_query', { previousUrl, requestedUrl, finalUrl });
  return note;
}
