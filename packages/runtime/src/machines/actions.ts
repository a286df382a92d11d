/*
 * Builds the frozen declarations of machine controls that drivers offer. The general function
 * checks the id, derives a configuration manifest from the schema and adds a default
 * qualification. The two others go through it: one fills in a standard family's effects, scope and
 * safety, the other describes jogging while a control is held. Drivers can add to a family's
 * safety but not lower its floor.
 */
import { z } from 'zod';
import { defineConfiguration } from '../configuration/define-configuration.ts';
import type {
  MachineAction,
  MachineActionEffect,
  MachineComponent,
  MachineHold,
  MachineQualification,
  MachineSafety,
} from './manifest.ts';
import {
  isLowRisk,
  isStandardActionId,
  standardMachineActions,
  standardMachineHolds,
  stricterAuthority,
  type StandardActionId,
} from './standard-actions.ts';

/** A control as its driver has it: with the schema that checks its parameters. */
export interface DeclaredControl<Schema extends z.ZodType = z.ZodType> {
  readonly schema: Schema;
}

/**
 * The configuration is left out because it is derived from the schema, and the qualification may
 * be missing because a default steps in.
 */
type Declaration = Omit<MachineAction, 'configuration' | 'qualification'> & {
  readonly qualification?: MachineQualification;
};

/**
 * Frozen because the declarations without a qualification of their own share this one object.
 */
const designedOnly: MachineQualification = Object.freeze({
  status: 'designed',
  reason: 'It hasn’t been tried on a real machine yet.',
});

/** Declares any control. Its id is a standard family, or the driver's own such as "grbl.lid.press". */
export function defineMachineAction<Schema extends z.ZodType>(
  declaration: Declaration,
  schema: Schema,
): MachineAction & DeclaredControl<Schema> {
  const { componentId, id, version, qualification = designedOnly } = declaration;
  // A driver's own id needs at least two parts between dots, without spaces: "grbl.lid.press"
  // passes, while "press" and "grbl..press" throw.
  if (!isStandardActionId(id) && !/^[^.\s]+(?:\.[^.\s]+)+$/.test(id)) {
    throw new TypeError(`defineMachineAction: ${id} is neither a standard family nor namespaced.`);
  }
  // The component is part of the id, so that one family on two components gives two
  // configurations: "motion.jog" on "motion" becomes "motion.motion.jog".
  const { manifest: configuration } = defineConfiguration({
    id: `${componentId}.${id}`,
    version: String(version),
    schema,
    ui: { version: 1 },
  });
  // The freeze is shallow: nested objects such as safety are not frozen here.
  return Object.freeze({ ...declaration, qualification, configuration, schema });
}

export interface StandardActionInput<Schema extends z.ZodType = z.ZodType> {
  readonly componentId: string;
  readonly componentKind: MachineComponent['kind'];
  readonly id: StandardActionId;
  readonly label: string;
  readonly description?: string;
  /** Further effects than those of the family. */
  readonly effects?: readonly MachineActionEffect[];
  readonly when: MachineAction['when'];
  /** Safety that is stricter than the family's, never laxer. */
  readonly safety?: Partial<MachineSafety>;
  readonly requires?: MachineAction['requires'];
  readonly consequence?: string;
  readonly outcome?: MachineAction['outcome'] & {};
  readonly confirms?: MachineAction['confirms'];
  readonly qualification?: MachineQualification;
  /** Narrower parameters than the family's. */
  readonly schema?: Schema;
}

/** Declares a control that many machines have, under the safety that all of them share. */
export function standardMachineAction<Schema extends z.ZodType = z.ZodType>(
  input: StandardActionInput<Schema>,
): MachineAction & DeclaredControl<Schema> {
  // Takes out what needs merging or serves only the lookup; the rest goes into the declaration as
  // it is.
  const { componentKind, effects = [], safety, schema, ...declared } = input;
  const base = standardMachineActions[input.id];
  // A low-risk pairing of component kind and action lowers the floor to "agent"; otherwise the
  // family's authority is the floor.
  const floor = isLowRisk(componentKind, input.id) ? 'agent' : base.authority;
  // The order of the spreads decides who wins. An input may replace requires and confirms, which
  // stand before it, but not version, effects or scope, which follow. In the same way authority
  // and attended come after the input's safety: attended can be switched on but never off, so
  // false on an attended family stays true. Effects are joined without duplicates.
  return defineMachineAction(
    {
      requires: [],
      confirms: 'observation',
      ...declared,
      version: 1,
      effects: [...new Set([...base.effects, ...effects])],
      scope: base.scope,
      safety: {
        interlocks: [],
        ...safety,
        authority: stricterAuthority(floor, safety?.authority),
        attended: base.attended || safety?.attended === true,
      },
    },
    (schema ?? base.schema) as Schema,
  );
}

/**
 * Offers no authority or attendance to set, since a hold is fixed to a person who is at the
 * machine.
 */
export interface JogHoldInput<Schema extends z.ZodType = z.ZodType> {
  readonly componentId: string;
  readonly interlocks?: readonly string[];
  readonly qualification?: MachineQualification;
  readonly schema?: Schema;
  readonly lease: number;
  readonly bound: number;
}

/** Declares moving an axis for as long as a person keeps the control pressed. */
export function machineJogHold<Schema extends z.ZodType = z.ZodType>(
  input: JogHoldInput<Schema>,
): MachineHold & DeclaredControl<Schema> {
  const { componentId, interlocks = [], qualification, lease, bound } = input;
  // Borrows the checks and the configuration of an action. That needs a scope, which is taken off
  // again because the result is a hold.
  const { scope: _scope, ...hold } = defineMachineAction(
    {
      componentId,
      id: 'motion.jog',
      version: 1,
      label: 'Jog while held',
      effects: ['motion'],
      scope: 'idle',
      when: ['ready'],
      safety: { authority: 'person', attended: true, interlocks },
      requires: [{ componentId, group: 'position' }],
      confirms: 'observation',
      ...(qualification && { qualification }),
    },
    (input.schema ?? standardMachineHolds['motion.jog'].schema) as Schema,
  );
  // The spread makes a new object, which has to be frozen again. The lease and the bound are
  // passed on unchanged.
  return Object.freeze({ ...hold, lease, bound });
}
