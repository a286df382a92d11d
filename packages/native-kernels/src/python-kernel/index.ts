export type { PythonModelFacts, PythonModelHandle } from './evaluation.ts';
export { definePythonKernel, type PythonKernelFacts } from './kernel.ts';
export type { MeshPresentation, PresentedMesh, PythonMeshForm } from './presentation.ts';
