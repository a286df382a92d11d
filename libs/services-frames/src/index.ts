export type { QuestionRow } from './asked.ts';
export type { ServicesHostEnvironment } from './environment.ts';
export type {
  MainToServicesFrame,
  ServicesConcern,
  ServicesControlFrame,
  ServicesQuiesceOutcome,
  ServicesToMainFrame,
} from './frames.ts';
export type { AgentHostConfiguration } from './frames/agents.ts';
export type { KernelFramesToHost, NativeKernelPreparation } from './frames/kernels.ts';
export type { PublishedImportGrant } from './frames/projects.ts';
export {
  answerHostQuestion,
  hostQuestions,
  isHostQuestion,
  type HostAnswerFrame,
  type HostAnswers,
  type HostQuestion,
  type HostQuestionFrame,
} from './host-questions.ts';
export {
  machineBindingSchema,
  permissionRequestSchema,
  type MachineBinding,
  type PermissionRequest,
} from './page-requests.ts';
export { Questions, type Question } from './questions.ts';
