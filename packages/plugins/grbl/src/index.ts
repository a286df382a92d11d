/*
 * Gathers the real and the simulated router, singly and as a list.
 */
import { grblMachine } from './router.ts';
import { grblSimulatorMachine } from './simulated-router.ts';

export { grblMachine, grblSimulatorMachine };
export const machines = [grblMachine, grblSimulatorMachine];
