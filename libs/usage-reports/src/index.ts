export {
  nodeTelemetryPreference,
  serverOriginOf,
  type TelemetryPreference,
} from './consent/preference.ts';
export {
  createNodeHostTelemetry,
  settledState,
  type HostIdentity,
  type HostTelemetry,
} from './host/host-telemetry.ts';
export { createDeploymentResolver, type DeploymentAnswer } from './origin-answers/deployments.ts';
export type { OriginAnswerResolver } from './origin-answers/resolver.ts';
export { preparationEntry, syncEntry } from './telemetry/entries.ts';
export { runtimeVocabulary } from './telemetry/vocabulary.ts';
