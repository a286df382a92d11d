export { validateExport, type ExportValidation } from './container/validate-export.ts';
export { createRuntimeAgentClients } from './create-runtime-agent-clients.ts';
export type { AdmissionLimits } from './evaluate/admission.ts';
export type { EvaluateOptions } from './evaluate/evaluate-model.ts';
export { messageOfIssues } from './issues.ts';
export { withRuntime } from './with-runtime.ts';
