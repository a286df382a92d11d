export { canonicalizeComputeAction, contentAction, digestAction } from './canonical-action.ts';
export {
  createComputeCapabilityHost,
  type ComputeCapabilityHost,
  type ComputeCapabilityHostOptions,
} from './capability-host.ts';
export type {
  ActionDigest,
  CanonicalAction,
  ComputeCapability,
  ComputeCodec,
  ComputeDiscovery,
  ComputeRetention,
  ComputeStoreEntry,
} from '../contracts/compute.ts';
export type {
  ComputeBinding,
  ComputeEngine,
  ComputeGetAnswer,
  ComputeGetRequest,
  ComputeOmission,
  ComputePinAnswer,
  ComputePinRequest,
  ComputePutAnswer,
  ComputePutRequest,
  ComputeStoreControl,
  ComputeStoreInspection,
  ComputeStoreSession,
} from './store-contract.ts';
export type { SettledPublication } from './deferred-publications.ts';
export { contentDigest, digestContent } from './digests.ts';
export { CacheCorruptionError } from './errors.ts';
export type { ComputeEngineOwner } from './memory-engine.ts';
export type { ScopeSettlement, SettledScope } from './publication-scopes.ts';
export {
  admitComputePut,
  answerComputeGet,
  computeDiscoveryKey,
  maximumDiscoveryCandidates,
  validateComputeGetInput,
} from './store-requests.ts';
