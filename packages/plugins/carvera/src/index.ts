/*
 * Gathers the mill and its simulator into one list of machines.
 */
import { carveraMachine } from './carvera.ts';
import { carveraSimulatorMachine } from './simulated-carvera.ts';

export { carveraMachine, carveraSimulatorMachine };
export const machines = [carveraMachine, carveraSimulatorMachine];
