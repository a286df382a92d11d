import {
  bambuA1MiniSimulatorMachine,
  bambuSimulatorMachine,
} from './simulator/simulated-printers.ts';

export { bambuA1MiniSimulatorMachine, bambuSimulatorMachine };
export const machines = [bambuSimulatorMachine, bambuA1MiniSimulatorMachine];
