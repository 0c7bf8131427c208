/*
 * Holds the declared channel rows against a list of spellings written out by hand. Both sides
 * become texts of kind and channel, such as "request window:minimize", and are compared as sorted
 * lists. A renamed, missing, additional or doubled channel therefore fails, and so does an event
 * declared as a request. A new channel needs a row, an entry in `protocol` and a higher total.
 */
import { api, logNotice } from '@zorvanta/shared/channels';
import { downloadError } from '@zorvanta/shared/channels/services';
import { expect, test } from 'vitest';

/** Requests and events by namespace. Installed pages and hosts know each other by these spellings. */
const protocol: Record<string, [requests: string, events: string]> = {
  window: ['minimize maximize close', ''],
  system: ['get-memory-info', ''],
  app: ['get-version is-packaged get-product-info open-external answer-question', 'question'],
  auth: ['get-config get-data set-data clear-data is-authenticated open-sign-in', 'callback'],
  secrets: [
    `has-gemini-key get-user-gemini-key set-user-gemini-key clear-user-gemini-key set-managed-gemini-key
     get-managed-gemini-key clear-managed-gemini-key clear-all list-project-credentials upsert-project-credential
     send-project-credential delete-project-credential find-project-secrets get-provider-key set-provider-key has-provider-key clear-provider-key
     get-openai-base-url set-openai-base-url get-all-api-keys set-site-sign-in open-for`,
    '',
  ],
  llm: ['generate-content generate-text do-generate', 'waiting'],
  'computer-use': [
    `invoke seed-credentials clear-credentials cleanup cleanup-session save-extension-template evaluate
     get-storage-state check-auth-state`,
    'browser-install-status',
  ],
  'browser-profile': ['get save clear', ''],
  screencast: ['start stop', 'frame started stopped'],
  sync: ['', 'restore-request'],
  'image-storage': [
    'save get exists delete delete-session clear-project get-stats run-cleanup get-settings update-settings',
    '',
  ],
  video: ['save', ''],
  'video-storage': ['save save-metadata get get-path get-metadata delete-session', ''],
  attachments: [
    'store storeFromPath read readBinary getAbsolutePath fetchRemoteCopy addRef removeRef deleteUnreferenced',
    '',
  ],
  'test-asset': ['get-absolute-path delete-multiple', ''],
  'sample-files': ['list', ''],
  'file-read': ['read image', ''],
  extension: ['pick-directory list-installed read-manifest clear-state', ''],
  device: [
    `list list-avds pick-apk pick-app validate-apk get-apk-package install-apk launch-app stop-app uninstall-app
     clear-app-data list-apps get-foreground-package find-running-avd list-simulators check-go-ios-installed
     list-real-ios-devices check-tunnel-running check-wda-status get-simulator-foreground-app
     get-real-ios-foreground-app take-screenshot`,
    '',
  ],
  'mobile-mcp': [
    `connect set-device call-tool get-screen-size take-screenshot get-active-device clear-focused-input
     release disconnect`,
    '',
  ],
  'mobile-session': ['initialize', ''],
  analytics: ['fetch', ''],
  desktop: ['track-event', 'analytics-forward'],
  updater: [
    'check download install getInfo forceCheck',
    `checking-for-update update-available update-not-available download-started download-progress
     update-downloaded update-error download-error`,
  ],
};

test('the rows declare each channel of the protocol once, as the right kind', () => {
  // The keys of `protocol` are channel prefixes, not members of `api`: `computerUse`, for one,
  // also holds the "browser-profile" channels.
  const expected = Object.entries(protocol).flatMap(([namespace, [requests, events]]) => [
    ...words(requests).map(action => `request ${namespace}:${action}`),
    ...words(events).map(action => `event ${namespace}:${action}`),
  ]);
  // `logNotice` and `downloadError` are no part of `api`, so they have to be added by hand.
  const rows = [logNotice, downloadError, ...Object.values(api).flatMap(member => Object.values(member))];
  const declared = rows.map(row => `${row.kind} ${row.channel}`);
  // Sorting makes the order of declaration irrelevant but keeps duplicates, which a set would
  // hide. The log notice is added here because its channel has no namespace.
  expect(declared.sort()).toEqual([...expected, 'notice log'].sort());
  // 128 requests, 17 events and the log notice. The fixed number catches a channel that is dropped
  // from the rows and from `protocol` alike.
  expect(declared).toHaveLength(146);
});

/**
 * Splitting at any run of white space lets the long lists break across lines. An empty text splits
 * into one empty word, which the filter removes, so a namespace without events adds no "event
 * sync:"-like entry. The constant may stand below the test because the test's body runs after the
 * module has loaded.
 */
const words = (text: string) => text.split(/\s+/).filter(word => word !== '');
