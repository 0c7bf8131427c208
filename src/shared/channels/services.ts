// Outside services that the host calls for the page: model providers, product analytics, the release feed. Nothing in the page
// calls `trackFromMain` and `forceCheck`, or listens to `onDownloadStarted`: an update that is found is downloaded at once.
import type { ModelCallAnswer } from '@zorvanta/engine-core';
import type {
  AnalyticsRequest,
  DownloadProgress,
  GeminiRequest,
  ModelCallRequest,
  ModelWait,
  ProductEvent,
  TextGenerationRequest,
  TextGenerationResult,
  UpdateCheck,
  UpdateState,
  UpdateSummary,
  VisibleUpdateCheck,
} from '../records.ts';
import { event, nothing, record, request } from './rows.ts';

export const llm = {
  /** A raw Gemini request; answers the provider's response as it came. */
  generateContent: request(
    'llm:generate-content',
    (payload: GeminiRequest) => [payload],
    record('llm.generateContent missing payload'),
  ).answers<unknown>(),
  generateText: request(
    'llm:generate-text',
    (payload: TextGenerationRequest) => [payload],
    record(),
  ).answers<TextGenerationResult>(),
  /** One raw generation step of an agent's model. */
  doGenerate: request(
    'llm:do-generate',
    (payload: ModelCallRequest) => [payload],
    record(),
  ).answers<ModelCallAnswer>(),
  /** Nothing when calls wait no longer. */
  onWaiting: event('llm:waiting').carries<ModelWait | undefined>(),
};

export const analytics = {
  /** Answers the response's body when it is JSON, else nothing. */
  fetch: request('analytics:fetch', (payload: AnalyticsRequest) => [payload], record()).answers<unknown>(),
  /** Comes straight back through `onForward`, so that every product event leaves by one road. */
  trackFromMain: request('desktop:track-event', (productEvent: ProductEvent) => [
    productEvent,
  ]).answers<void>(),
  onForward: event('desktop:analytics-forward').carries<ProductEvent>(),
};

export const updater = {
  check: request('updater:check', nothing).answers<UpdateCheck>(),
  /** False when there is nothing to download or a download runs already. */
  download: request('updater:download', nothing).answers<boolean>(),
  install: request('updater:install', nothing).answers<true>(),
  getInfo: request('updater:getInfo', nothing).answers<UpdateState>(),
  forceCheck: request('updater:forceCheck', nothing).answers<VisibleUpdateCheck>(),
  onCheckingForUpdate: event('updater:checking-for-update').carries<undefined>(),
  onUpdateAvailable: event('updater:update-available').carries<UpdateSummary>(),
  onUpdateNotAvailable: event('updater:update-not-available').carries<undefined>(),
  onDownloadStarted: event('updater:download-started').carries<undefined>(),
  onDownloadProgress: event('updater:download-progress').carries<DownloadProgress>(),
  onUpdateDownloaded: event('updater:update-downloaded').carries<UpdateSummary>(),
  /** Carries a text for the user. */
  onUpdateError: event('updater:update-error').carries<string>(),
};

/** The host sends it, but the page has no way to listen: it learns of the failure from its own request. */
export const downloadError = event('updater:download-error').carries<{ message: string; canRetry: true }>();
