export {
  createHostAdmissionAuthority,
  HostAdmissionRefusal,
  type Admitted,
  type HostActor,
  type HostAdmission,
  type HostAdmissionAuthority,
  type HostGrant,
  type HostSession,
} from './admission/authority.ts';
export { observeAdmissionRefusals, type AdmissionRefusalReport } from './admission/observed.ts';
export {
  createNodeMachineHost,
  machinesRoute,
  type MachineHost,
  type MachineHostOptions,
  type StreamingMachine,
} from './host/host.ts';
export { MachineHostStartInFlightError, machineStartWaitMilliseconds } from './host/starts.ts';
export type { JobsHost, MachineJobs } from './jobs/contract.ts';
export type { BindingCompletion, BindingOutcome } from './machines/bindings.ts';
export type { AdmittedOperation, OperationReport, RunOperation } from './operations/run.ts';
export { openMachineHostIdentity, type MachineHostIdentity } from './secrets/identity.ts';
export { openSecretVault } from './secrets/open-vault.ts';
export { createMachineSecretStore, type MachineSecretStore } from './secrets/secret-store.ts';
export {
  createNodeMachineRuntime,
  type MachineRuntime,
  type MachineRuntimeOptions,
} from './services/runtime.ts';
