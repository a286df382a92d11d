// What the engine says of a claim that it could not confirm. Callers tell by these codes whether geometry is at fault.

export const metrovaCodes = {
  /** The geometry doesn't meet the claim. */
  claimFailed: 'METROVA_CLAIM_FAILED',
  /** The test itself threw. */
  testFailed: 'TEST_FAILED',
  testTimeout: 'METROVA_TEST_TIMEOUT',
  moduleTimeout: 'METROVA_MODULE_TIMEOUT',
  moduleFailed: 'METROVA_MODULE_FAILED',
  expectationInvalid: 'METROVA_EXPECTATION_INVALID',
  meshTooCoarse: 'METROVA_MESH_TOO_COARSE',
  analysisLimit: 'METROVA_ANALYSIS_LIMIT',
  admissionLimit: 'METROVA_ADMISSION_LIMIT',
  workBudget: 'METROVA_WORK_BUDGET',
  evidenceUnsupported: 'METROVA_EVIDENCE_UNSUPPORTED',
  kernelBrepUnsupported: 'METROVA_KERNEL_BREP_UNSUPPORTED',
  regionScope: 'METROVA_REGION_SCOPE',
  modelFailed: 'METROVA_MODEL_FAILED',
  modelRegionUnsupported: 'METROVA_MODEL_REGION_UNSUPPORTED',
  engineFailed: 'METROVA_ENGINE_FAILED',
  noTests: 'METROVA_NO_TESTS_SELECTED',
  runnerAborted: 'METROVA_RUNNER_ABORTED',
  runnerBailed: 'METROVA_RUNNER_BAILED',
} as const;

export type MetrovaCode = (typeof metrovaCodes)[keyof typeof metrovaCodes];

export function isTimeoutCode(code: string): boolean {
  return code === metrovaCodes.testTimeout || code === metrovaCodes.moduleTimeout;
}
