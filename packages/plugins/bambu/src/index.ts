/*
 * Gathers the real and the simulated Bambu printers, exported one by one and as a single list.
 */
import { bambuA1MiniMachine, bambuMachine } from './printers.ts';
import {
  bambuA1MiniSimulatorMachine,
  bambuSimulatorMachine,
} from './simulator/simulated-printers.ts';

export { bambuA1MiniMachine, bambuA1MiniSimulatorMachine, bambuMachine, bambuSimulatorMachine };
export const machines = [
  bambuMachine,
  bambuA1MiniMachine,
  bambuSimulatorMachine,
  bambuA1MiniSimulatorMachine,
];
