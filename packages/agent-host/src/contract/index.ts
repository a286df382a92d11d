export { answeredApprovals, askedApprovalOf, type AskedApproval } from './approvals.ts';
export {
  attachmentExtensionOf,
  attachmentMedia,
  isAttachmentMediaType,
  isAttachmentPath,
  maxUploadBytes,
} from './attachments.ts';
export {
  agentWireVersion,
  chatCalls,
  chatListens,
  type AttachDetails,
  type CatchUpRequest,
  type RunSnapshot,
} from './channel.ts';
export { isChatId, requireChatId } from './chat-id.ts';
export { classifyLogJson, classifyLogRow, type ClassifiedRow } from './classify.ts';
export {
  commandPayloads,
  type AttachPayload,
  type ChatCommand,
  type CommandAnswer,
  type CommandOf,
  type CommandPayload,
  type RunCommand,
  type RunCommandType,
} from './commands.ts';
export { describeInvalidRow } from './describe-row.ts';
export { foldChatLedger, foldPhysicalChatLedger } from './fold.ts';
export { historyAfter, HistoryFold, type History } from './history.ts';
export { externalTurnOf, settledMarkerEnvelope } from './interrupted-turns.ts';
export {
  currentRunOf,
  emptyChatLedger,
  unresolvedInvocations,
  type ChatLedger,
  type InterruptAnswer,
  type InvocationEntry,
  type RunEntry,
} from './ledger.ts';
export { canResume, chatRunState, endsRun } from './legality.ts';
export type { ProjectSnapshot } from './project-snapshot.ts';
export type {
  AgentSessionEvent,
  AnswerEvent,
  LeftOutEvent,
  LiveEvent,
  ModelWait,
} from './live-events.ts';
export {
  fileRefBlockSchema,
  providerMessageSchema,
  userMessageSchema,
  type AssistantBlock,
  type AssistantMessage,
  type AssistantMetadata,
  type Diagnostic,
  type FileRefBlock,
  type ImageBlock,
  type InternalMark,
  type MessageMetadata,
  type ProviderMessage,
  type ReasoningTiming,
  type SentMessage,
  type TextBlock,
  type ThinkingBlock,
  type ToolCallBlock,
  type ToolInputMessage,
  type ToolOutputMessage,
  type ToolOutputMetadata,
  type UploadBlock,
  type UserBlock,
  type UserMessage,
} from './messages.ts';
export {
  prefixBreakCauses,
  readPrefixStamp,
  type PrefixBreakCause,
  type PrefixStamp,
} from './prefix-stamp.ts';
export { admissionOf, projectLogRow, type ProjectedRow } from './project-row.ts';
export { foldReadAnswer, type FoldedAnswer } from './read-answer.ts';
export {
  chatReadRequestSchema,
  type ChatReadAnswer,
  type ChatReadRequest,
  type SourceHealth,
} from './reads.ts';
export {
  isHistoryType,
  isSettlement,
  type Admission,
  type ApprovalOutcome,
  type ChatLogRow,
  type ChatLogRowOf,
  type CompactionDetails,
  type FailureDetail,
  type HistoryBody,
  type InterruptRequest,
  type InterruptResolution,
  type OpaqueRow,
  type RowBody,
  type RowBodyOf,
  type RowEnvelope,
  type RowKey,
  type RowType,
  type RunState,
} from './rows.ts';
export {
  completeLimits,
  findModel,
  leastContextWindow,
  modelSelectionSchema,
  runConfigurationSchema,
  type BillingMode,
  type KnownLimits,
  type ModelLimits,
  type ModelSelection,
  type OutsideAgentConfiguration,
  type OwnAgentConfiguration,
  type RunConfiguration,
} from './run-configuration.ts';
export { shownContentOf, ShownMessages, shownWordsOf } from './shown-messages.ts';
export { isCompactionSummaryRow, summaryTextOf } from './summary.ts';
export {
  steerCommandOf,
  steerMessageId,
  type AbortReason,
  type ApprovalPrompt,
  type ApprovalResolution,
  type InterruptCall,
  type Turn,
  type TurnChat,
  type TurnDriver,
  type TurnEngine,
  type TurnReport,
} from './turn-engine.ts';
export { callsOf, openToolCalls } from './tool-calls.ts';
export {
  abandonedTurnOf,
  isAbandonedTurn,
  isHostReminder,
  isPersonsMessage,
  outsideAgentMarkOf,
  type OutsideAgentMark,
} from './whose-words.ts';
