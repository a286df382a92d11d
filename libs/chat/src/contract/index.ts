export type { AgentTool, ToolEffect, ToolNeed } from './agent-tool.ts';
export {
  agentToolNamed,
  agentTools,
  isMachineTool,
  toolNames,
  type MachineToolName,
  type ToolName,
} from './agent-tools.ts';
export {
  allowInChatOption,
  type ApprovalRequest,
  type ApprovalResolution,
  type Approve,
  type RecalledApproval,
} from './approvals.ts';
export { fileChangesOf, type FileChange } from './file-change.ts';
export type { InstallAnswer, InstallIssue, InstallRequest } from './installation.ts';
export type {
  AgentToolRpc,
  ApprovalAnswer,
  InputIssue,
  ResultBudget,
  RpcAnswer,
  RpcRefusal,
  RpcSuccess,
  ToolErrorContent,
  ToolInvocation,
  ToolProgress,
  ToolRegistry,
  ToolResult,
} from './invocation.ts';
export {
  getProviderFacingToolInputSchemas,
  normalizeTupleItems,
  type ProviderFacingOptions,
  type ProviderFacingTool,
} from './provider-schemas.ts';
export {
  rpcClientErrorCode,
  rpcClientErrorCodeSchema,
  type RpcClientErrorCode,
} from './refusals.ts';
export { shellInputSchema, type ShellInput } from './schemas/shell.ts';
export type { Todo } from './schemas/update-todos.ts';
export type { ShadowedSkill, SkillMetadata } from './skills.ts';
export {
  countsOf,
  formatTestModelCounts,
  isUndecidedFailure,
  summarizeTestModelOutput,
  testModelLoadedModels,
  type TestCounts,
  type TestSummary,
} from './test-results.ts';
export { normalizeToolInput } from './tool-input.ts';
export { readWrittenInput } from './written-input.ts';
