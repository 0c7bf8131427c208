// Services and local data of the page. No component and no styles in here, but hooks are welcome.
//
// Start-up: `const platform = await startPlatform()`, then the screens inside `<PlatformProvider {...platform}>` and
// a store provider over `appStore`. Screens read atoms and call actions:
//   const projects = useAtomValue(projectsByRecencyAtom);
//   const openChat = useSetAtom(openChatTabAction);

export { hidingPasswords, namingAccounts } from './agents/namingAccounts.ts';
export * from './bridge/activityReports.ts';
export * from './bridge/desktopApi.ts';
export * from './bridge/telemetry.ts';
export * from './bridge/videoDownloads.ts';
export * from './bridge/webClient.ts';
export { type CardName, type CardWith, cardNameOf, wishOf, wordsOfCard } from './chats/messages/cards.ts';
export { sortChatMessages, withMessage } from './chats/messages/chatMessages.ts';
export { chatNotes } from './chats/messages/chatNotes.ts';
export {
  type AgentStatus,
  agentLabel,
  childAgentIdOf,
  reportedStatus,
} from './chats/messages/childAgents.ts';
export {
  decide,
  decideOnIssue,
  decisionsUnderWayAtom,
  type IssueDecision,
  type IssueDecisions,
} from './chats/messages/decisions.ts';
export { type MessageKind, shownAs } from './chats/messages/messageKinds.ts';
export { removedResults } from './chats/messages/removedResults.ts';
export {
  firstAddress,
  isRetestRequest,
  retestRequest,
  withoutRetestMark,
} from './chats/messages/retestRequest.ts';
export { findWaitingCard } from './chats/messages/waiting.ts';
export { unreadSeveritiesAtom, useUnreadFindings } from './chats/news/chatFindings.ts';
export { VERDICT_TITLES } from './chats/news/turnResult.ts';
export { AssistantSessionController } from './chats/onScreen/assistantSessionController.ts';
export type { AssistantSessionState } from './chats/onScreen/assistantSessionState.ts';
export { cardDraftAtom, forgetCardDraftAction, saveCardDraftAction } from './chats/sending/cardDrafts.ts';
export {
  canStoreAttachments,
  type StoredAttachments,
  storeChatAttachments,
} from './chats/sending/chatAttachments.ts';
export {
  type ChatDraft,
  changeChatDraftAction,
  chatDraftOfSessionAtom,
  EMPTY_DRAFT,
  withReturnedMessage,
} from './chats/sending/chatDrafts.ts';
export { MessageSender } from './chats/sending/messageSender.ts';
export { addOutgoingMessage, outgoingOfSessionAtom } from './chats/sending/outgoingMessages.ts';
export { readProposals, takeUpProposal } from './chats/sending/proposals.ts';
export { cacheChatSessionAction, chatSessionCacheAtom } from './chats/tabs/chatSessions.ts';
export {
  activateChatTabAction,
  archiveChatSessionAction,
  chatLimitReachedAtom,
  chatTabsAtom,
  chatTabsOfProjectAtom,
  clearDraftFlagAction,
  closeChatTabAction,
  emptyChatAtom,
  MAX_OPEN_CHATS,
  openChatTabAction,
  openNonDraftSessionIds,
  unusedChatsShownAtom,
} from './chats/tabs/chatTabs.ts';
export { openProjectChats } from './chats/tabs/openProjectChats.ts';
export {
  CHAT_LIMIT_REACHED,
  chatToCloseAtom,
  closeChat,
  isUsersChat,
  showChatLimit,
  startNewChat,
} from './chats/tabs/projectChats.ts';
export {
  chatTitleOverridesAtom,
  provisionalTitlesAtom,
  setChatTitleOverrideAction,
  uniqueChatTitle,
} from './chats/titles/chatTitles.ts';
export { quickChatTitle } from './chats/titles/nameChat.ts';
export {
  browserInstallingAtom,
  type ChatActivity,
  chatActivityOf,
  IDLE,
  LEAD_AGENT,
  modelWaitAtom,
} from './chats/turns/chatActivity.ts';
export type { ChatAgent, ChatAgentEvents, ErrorRecovery } from './chats/turns/chatAgent.ts';
export {
  type AgentOrchestrator,
  getAgentOrchestrator,
  setAgentOrchestrator,
} from './chats/turns/chatAgents.ts';
export { followOtherWindows } from './chats/turns/otherWindowsTurns.ts';
export { type ChatNews, chatNewsAtom, showChatAction } from './chats/turns/turnEndings.ts';
export { turnsUnderWayAtom } from './chats/turns/turnsUnderWay.ts';
export * from './lifeCycle/createProject.ts';
export * from './lifeCycle/deleteProject.ts';
export * from './lifeCycle/deleteTestPlan.ts';
export { addToAccount, localProjectsAtom } from './lifeCycle/localWork.ts';
export { giveUp, type RefusedChange, refusedChangesAtom, sendAgain } from './lifeCycle/outbox.ts';
export * from './lifeCycle/signOut.ts';
export * from './lifeCycle/startPlatform.ts';
export * from './llm/hostModel.ts';
export * from './llm/llmAccess.ts';
export * from './llm/llmService.ts';
export * from './llm/sessionModel.ts';
export * from './media/childStreams.ts';
export * from './media/devicePreview.ts';
export * from './media/objectUrls.ts';
export * from './media/screencast.ts';
export * from './media/screenshots.ts';
export * from './media/storedImages.ts';
export * from './media/turnVideos.ts';
export * from './media/useDevicePreview.ts';
export * from './projects/agentSettings.ts';
export * from './projects/appKnowledge.ts';
export { changeProject } from './projects/changeProject.ts';
export * from './projects/chatSessionConfig.ts';
export * from './projects/credentialPool.ts';
export * from './projects/credentials.ts';
export * from './projects/deletedPlans.ts';
export * from './projects/issues.ts';
export * from './projects/labels.ts';
export * from './projects/memory.ts';
export { overtakenStepsAtom } from './projects/overtakenSteps.ts';
export * from './projects/planDrafts.ts';
export * from './projects/projectActivity.ts';
export * from './projects/projectFiles.ts';
export * from './projects/projects.ts';
export * from './projects/serviceKeys.ts';
export * from './projects/startAddress.ts';
export * from './projects/testPlanLists.ts';
export * from './projects/testPlans.ts';
export { noteWrittenSteps } from './projects/written.ts';
export * from './records/index.ts';
export * from './reports/appBuilders.ts';
export * from './runs/batches.ts';
export * from './runs/followRunner.ts';
export * from './runs/lastVerdicts.ts';
export * from './runs/latestRuns.ts';
export * from './runs/learnedValues.ts';
export * from './runs/oldBlocks.ts';
export * from './runs/planChats.ts';
export * from './runs/planMessages.ts';
export * from './runs/planRuns.ts';
export * from './runs/planStates.ts';
export { readBatch } from './runs/readBatch.ts';
export * from './runs/runLists.ts';
export * from './runs/runnerRegistry.ts';
export * from './runs/runsUnderWay.ts';
export * from './runs/whatRuns.ts';
export * from './services/desktopServices.ts';
export * from './services/PlatformProvider.ts';
export * from './services/platformServices.ts';
export * from './state/account.ts';
export * from './state/appStore.ts';
export * from './state/formDrafts.ts';
export * from './state/layout.ts';
export * from './state/notifications.ts';
export * from './state/shownChat.ts';
export * from './state/signInService.ts';
export * from './state/syncStatus.ts';
export * from './state/toasts.ts';
