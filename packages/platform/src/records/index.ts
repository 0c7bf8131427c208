// The user's data on this machine.
// - Projects, test plans, runs, issues, labels, memory and so on, for screens and agents: `EntityRepositories`.
//   `createLocalEntityRepositories()` makes them where there is no web service, `createEntityRepositories()` over
//   one; the latter needs `connectivityMonitor`, `startSyncDrain` and `countSyncEntries` started and shown.
// - Chats: `chatRepo`. Screens call `listMessages(id, { withOutlines: false })`.
// - The stores beneath, hardly used yet: `projectsLocalRepo`, `chatRunRepo`, `memoryLocalRepo`, `testPlanLocalRepo`,
//   `issueLocalRepo`, `labelLocalRepo`.
// - Clearing: `deleteLocalDatabase`, `clearCachedLocalStorage`; at sign-out `deleteAccountRecords`, `deleteCloudCache` and
//   `clearSyncEntries`.
// - Changes on their way to the web service: `onRefusedChange` and `onOvertakenChange` tell of those that only the user can
//   decide on.
// - What went wrong, in words for the user: `onLocalDataProblem` (the errors are `LocalDataError`).
// - `safetyCopy.ts` writes everything a second time, because one damaged file can cost a whole database.
// - `owners.ts` keeps apart what lies here of several users: each has databases of their own.
// - Rules of stored records: `fileTags.ts`, `testPlanOrder.ts`, `shownTexts.ts`.
export * from './chatRepo.ts';
export { deleteCloudCache, openCloudCache } from './cloud/cloudCache.ts';
export { createEntityRepositories } from './cloud/cloudEntityRepositories.ts';
export { connectivityMonitor } from './cloud/connectivityMonitor.ts';
export type { ShownRecord } from './cloud/offlineEntityAdapter.ts';
export { onOvertakenChange } from './cloud/overtakenChanges.ts';
export { onRefusedChange } from './cloud/sendChanges.ts';
export { forgetSent } from './cloud/sentChanges.ts';
export {
  drainSyncQueue,
  type SyncDrainConfig,
  type SyncDrainState,
  startSyncDrain,
} from './cloud/syncDrain.ts';
export { clearSyncEntries, countSyncEntries } from './cloud/syncQueue.ts';
export type {
  AppMapRecord,
  EntityQuery,
  EntityRepositories,
  EntityRepository,
} from './entityRepositories.ts';
export * from './fileTags.ts';
export {
  clearCachedLocalStorage,
  deleteAccountRecords,
  deleteLocalDatabase,
  openLocalDatabase,
  othersHaveChats,
} from './localDatabase.ts';
export { LocalDataError, type LocalDataProblem, onLocalDataProblem } from './localDataError.ts';
export { createLocalEntityRepositories, deleteProjectRecords } from './localEntityRepository.ts';
export * from './localRepos.ts';
export { leavePlace, openPlaceOf } from './owners.ts';
export * from './shownTexts.ts';
export * from './storageUse.ts';
export * from './testPlanOrder.ts';
