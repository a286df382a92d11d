export { definePythonKernel, type PythonKernel, type PythonKernelFacts } from './kernel.ts';
export type { PythonKernelContext } from './context.ts';
export type { PythonModelHandle } from './evaluation.ts';
export type { MeshedModel, PythonMeshRequest } from './worker-files.ts';
