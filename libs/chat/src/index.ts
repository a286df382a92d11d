export {
  artifactsDirectory,
  writeArtifactSet,
  type ArtifactReference,
  type ArtifactSet,
} from './artifacts/write-artifact-set.ts';
export * from './contract/index.ts';
export { applyClientTextMutation } from './edit/apply-client-text-mutation.ts';
export { createFileEditDiffStats } from './edit/diff-stats.ts';
export { createJobPlanner, type BambuStudioPlanning } from './machines/planning/planner.ts';
export type { PlanningDependencies } from './machines/planning/plan.ts';
export { MachineSettingsOwner } from './machines/settings-owner.ts';
export { createMachineToolRegistry } from './machines/tools.ts';
export { recordAsk, settleAsk, type QuestionsStore } from './questions/record.ts';
export {
  areAllAnswered,
  askOutcomeOf,
  isQuestionAnswerValid,
  resolveAnswers,
} from './questions/resolve-answers.ts';
export { waitForAnswers } from './questions/wait-for-answers.ts';
export { readOptional } from './records/read-optional.ts';
export {
  createChatToolRegistry,
  type ChatToolRegistryOptions,
} from './registry/chat-tool-registry.ts';
export type { ShellCallOutput, ShellClient, ShellRunRequest } from './registry/invoke-shell.ts';
export { revisionMismatches, type RevisionMismatch } from './registry/revision-mismatches.ts';
export { shellHostDescription, type ShellIdentity } from './registry/shell-host-description.ts';
export { createRpcDispatcher, type RpcClients, type RpcDispatcher } from './rpc/dispatcher.ts';
export { installPackages, type InstallContext } from './packages/install-packages.ts';
export { createNpmRegistry, type PackageRegistry } from './packages/registry.ts';
export type { ModelParameters, ParametersClient } from './rpc/handlers/handle-parameters.ts';
export type { TestModelInput, TestsClient } from './rpc/handlers/handle-run-metrova-tests.ts';
export { toRpcError } from './rpc/errors.ts';
export type {
  CapturedView,
  CaptureRequest,
  EvaluateModelInput,
  GraphicsClient,
  ImagesClient,
  KernelClient,
  ModelClients,
  ModelExport,
  ModelExportRequest,
  RpcContext,
} from './rpc/model-clients.ts';
export { createSkillBundleRegistry, type SystemSkillBundle } from './skills/bundles.ts';
export { discoverSkills } from './skills/project-skills.ts';
export { readShippedSkills, type ShippedSkills } from './skills/shipped-skills.ts';
export type { WebResearchClient } from './web/gateway-web-research-client.ts';
export {
  createHostWebResearchClient,
  type HostCredential,
} from './web/host-web-research-client.ts';
