import { askWebService, getWebClient } from '@zorvanta/platform';

const RATINGS = ['positive', 'negative', 'neutral'] as const;
export type FeedbackRating = (typeof RATINGS)[number];

export interface FeedbackSubmission {
  messageId: string;
  sessionId: string;
  rating: FeedbackRating;
  freeText: string | null;
}

/** What this machine remembers of a rating: not the words. */
export interface StoredFeedback {
  rating: FeedbackRating;
  hasFreeText: boolean;
  submittedAt: number;
}

/** Without a web service a rating would reach nobody, so none is asked for. */
export const canRate = (): boolean => getWebClient() !== undefined;

/** Fails, in words for the user, when it does not arrive. */
export const postFeedback = (submission: FeedbackSubmission): Promise<void> =>
  askWebService('/api/feedback', { method: 'POST', credentials: 'include', json: submission });

const feedbackStorageKey = (sessionId: string, messageId: string) => `feedback:${sessionId}:${messageId}`;

export function loadStoredFeedback(sessionId: string, messageId: string): StoredFeedback | undefined {
  try {
    const stored = JSON.parse(localStorage.getItem(feedbackStorageKey(sessionId, messageId)) ?? 'null');
    return RATINGS.includes(stored?.rating) ? stored : undefined;
  } catch {
    return undefined;
  }
}

/** A full local storage costs the memory of a rating, nothing else. */
export function storeFeedback(sessionId: string, messageId: string, record: StoredFeedback): void {
  try {
    localStorage.setItem(feedbackStorageKey(sessionId, messageId), JSON.stringify(record));
  } catch {}
}
