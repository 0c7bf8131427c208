// Services and local data of the page. No component and no styles in here, but hooks are welcome.
//
// Start-up: `const platform = await startPlatform()`, then the screens inside `<PlatformProvider {...platform}>` and
// a store provider over `appStore`. Screens read atoms and call actions:
//   const projects = useAtomValue(projectsByRecencyAtom);
//   const openChat = useSetAtom(openChatTabAction);
export * from './agents/chatActivity.ts';
export * from './agents/chatAttachments.ts';
export * from './agents/chatDrafts.ts';
export * from './agents/outgoingMessages.ts';
export * from './agents/turnEndings.ts';
export * from './agents/turnsUnderWay.ts';
export * from './bridge/activityReports.ts';
export * from './bridge/desktopApi.ts';
export * from './bridge/desktopServices.ts';
export * from './bridge/objectUrls.ts';
export * from './bridge/PlatformProvider.ts';
export * from './bridge/platformServices.ts';
export * from './bridge/telemetry.ts';
export * from './bridge/videoDownloads.ts';
export * from './bridge/webClient.ts';
export * from './local/index.ts';
export * from './store/account.ts';
export * from './store/appStore.ts';
export * from './store/chatAgents.ts';
export * from './store/chatSessionConfig.ts';
export * from './store/chatSessions.ts';
export * from './store/chatTabs.ts';
export * from './store/deleteProject.ts';
export * from './store/labels.ts';
export * from './store/layout.ts';
export * from './store/models.ts';
export * from './store/projectFiles.ts';
export * from './store/projects.ts';
export * from './store/runs.ts';
export * from './store/screenshots.ts';
export * from './store/startPlatform.ts';
export * from './store/storedImages.ts';
export * from './store/syncStatus.ts';
export * from './store/testPlanLists.ts';
export * from './store/testPlans.ts';
export * from './store/toasts.ts';
