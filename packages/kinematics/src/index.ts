export {
  admitMechanism,
  analyzeMechanism,
  validateMechanismMotion,
  type MechanismRefusal,
} from './analysis.ts';
export { sampleAnimation } from './animation.ts';
export { isPartAlone, resolveMechanismComponents } from './components.ts';
export {
  findNamesakesLeft,
  readMechanismExport,
  type GivenNames,
  type MechanismExport,
} from './export.ts';
export { toMechanismKernelIssue } from './kernel-issue.ts';
export type { DegreeOfFreedom, MechanismPlan } from './plan.ts';
export { evaluatePose, type MechanismPose, type PoseResult } from './pose.ts';
export { transformMechanism } from './transform.ts';
