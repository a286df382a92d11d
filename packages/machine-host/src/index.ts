export {
  createHostAdmissionAuthority,
  HostAdmissionRefusal,
  type HostActor,
  type HostAdmission,
  type HostAdmissionAuthority,
  type HostGrant,
  type HostSession,
} from './admission/authority.ts';
export { observeAdmissionRefusals, type AdmissionRefusalReport } from './admission/observed.ts';
export type {
  Admitted,
  AdmittedOperation,
  JobsHost,
  MachineJobs,
  RunOperation,
} from './jobs/contract.ts';
