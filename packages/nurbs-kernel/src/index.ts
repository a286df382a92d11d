export type * from './contract.ts';
export { enumerations, signatures } from './contract.ts';
