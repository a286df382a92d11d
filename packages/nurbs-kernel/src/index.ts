export type * from './bodies/record.ts';
export type * from './contract.ts';
export { enumerations, signatures } from './contract.ts';
export { createKernelModule } from './module.ts';
