/*
 * Describes and checks the settings of a simulated printer. One list of faults feeds the type, the
 * titles and the accepted values; the schema built on it serves both the parser and the binding's
 * configuration.
 */
import { defineConfiguration } from '@zorlen/runtime';
import { z } from 'zod';
import { wireForms } from '../models/device-values.ts';

/** Ways in which a simulated printer can misbehave. They concern what changes it, never what only asks. */
const simulatorFaults = [
  /** Fails as a printer that gets a command nobody approved. */
  'approval-required-not-honored',
  'ack-but-ignore',
  'reply-lost-after-accept',
  'push-lag',
] as const;
export type SimulatorFault = (typeof simulatorFaults)[number];

/**
 * A fault added to the list doesn't compile until it has a title here.
 */
const faultTitles: Readonly<Record<SimulatorFault, string>> = {
  'approval-required-not-honored': 'Fails at every change',
  'ack-but-ignore': 'Confirms changes, and ignores them',
  'reply-lost-after-accept': 'Makes changes without an answer',
  'push-lag': 'Reports changes late',
};

const faultChoice = z.enum(simulatorFaults).meta({
  anyOf: simulatorFaults.map((fault) => ({ const: fault, title: faultTitles[fault] })),
});

/**
 * Unknown keys are refused, and so is a speed outside 1 to 1000. Only `wireForm` has no default
 * and may stay undefined.
 */
const schema = z.strictObject({
  speed: z
    .number()
    .min(1)
    .max(1000)
    .default(10)
    .meta({ title: 'How many times faster than a real printer' }),
  developerMode: z.boolean().default(true).meta({ title: 'Developer Mode' }),
  wireForm: z.enum(wireForms).optional().meta({ title: 'How slots are named' }),
  faults: z.array(faultChoice).max(8).default([]).meta({ title: 'Faults' }),
});
export type BambuSimulatorConfiguration = z.infer<typeof schema>;

/**
 * Throws on values that don't fit. An empty object gives speed 10, Developer Mode on and no
 * faults.
 */
export const readSimulatorConfiguration = (values: unknown) => schema.parse(values);

/**
 * These defaults repeat those of the schema, so a change to one has to be made in the other.
 */
export const simulatorBindingConfiguration = defineConfiguration({
  id: 'bambu.simulator.binding',
  version: '1',
  schema,
  defaults: { speed: 10, developerMode: true, faults: [] },
  ui: { version: 1 },
});
