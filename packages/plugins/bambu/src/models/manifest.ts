// What the printers are and can do.

import { defineConfiguration } from '@zorlen/runtime';
import {
  defineMachineAction,
  machineWorkAreaClearAttestation,
  standardMachineAction,
  standardMachineActions,
  type MachineDriverManifest,
  type MachineQualification,
} from '@zorlen/runtime/machines';
import { bambuPlates } from '@zorlen/bambu-studio-plugin/choices';
import { plateMember } from '@zorlen/bambu-studio-plugin/container';
import { z } from 'zod';
import {
  cameraPorts,
  materialPresets,
  mqttPort,
  uploadPort,
  type BambuModel,
} from './device-values.ts';
import { manifestFacts } from './facts.ts';
import { bambuAmsUnit, bambuExternalUnit, routesOf } from './material-units.ts';
import { bambuNozzle } from './nozzles.ts';

/**
 * Bounds for the nozzle and filament diameters that a program was made for: 0.4 and 1.75 pass, 0
 * doesn’t.
 */
const millimetres = z.number().min(0.1).max(10);
/**
 * The person’s choice, the saved setting and the program’s expected plate all take their ids from
 * here, so they can be compared as they are.
 */
const plateIds = bambuPlates.map(({ id }) => id);

/** What people and agents say of a print. */
const printChoices = z.strictObject({
  bedLeveling: z.boolean().default(true).meta({
    title: 'Level the bed first',
    description:
      'Prints that Qiv slices itself don’t do it. “Calibrate the printer” under “More controls”, or at the printer’s own screen, levels the bed.',
  }),
  flowCalibration: z.boolean().default(true).meta({
    title: 'Calibrate the flow first',
    description: 'Prints that Qiv slices itself don’t do it.',
  }),
  timelapse: z.boolean().default(false).meta({ title: 'Record a time-lapse' }),
  amsMapping: z.array(z.int().min(-1).max(254)).max(64).default([]).meta({
    title: 'Slot of each filament',
    description:
      'By slot number, -1 for an unused filament. Left out, the nearest colours are taken.',
  }),
  operatorConfirmedBedType: z
    .enum(plateIds)
    .optional()
    .meta({
      title: 'Plate that you see on the bed',
      oneOf: bambuPlates.map(({ id, name }) => ({ const: id, title: name })),
    }),
});

/**
 * Adds what was read from the program to what a person chose. The object stays strict, so a member
 * that is named in neither part is refused. The expected values are optional and the materials
 * fall back to an empty list, so a submission that holds only a person’s choices parses too.
 */
export const bambuSubmissionSchema = printChoices.extend({
  // What the program was made for, as the driver has read it.
  expectedModel: z.enum(['X1C', 'A1 mini']).optional(),
  expectedNozzleDiameter: millimetres.optional(),
  expectedFilamentDiameter: millimetres.optional(),
  expectedBedType: z.enum(plateIds).optional(),
  expectedMaterials: z
    .array(z.strictObject({ slot: z.int().min(0).max(254), materialId: z.string().max(512) }))
    .max(64)
    .default([]),
});
/**
 * The form after parsing: members with a default are present, while the expected values and the
 * confirmed plate may still be undefined.
 */
export type BambuSubmission = z.infer<typeof bambuSubmissionSchema>;

/**
 * Two schemas on purpose: the full one checks a submission, the narrower one describes it to
 * people. A member that people should choose belongs in printChoices; one that the driver fills in
 * belongs in the extension. The defaults repeat those of printChoices, so a change to one has to
 * be made in both.
 */
export const bambuSubmissionConfiguration = defineConfiguration({
  id: 'bambu.submission',
  version: '1',
  schema: bambuSubmissionSchema,
  jsonSchema: printChoices, // nobody is asked for what the driver finds out
  defaults: { bedLeveling: true, flowCalibration: true, timelapse: false },
  ui: { version: 1 },
});

/** What a person may save for a printer, real or simulated. */
export const bambuSettingsConfiguration = defineConfiguration({
  id: 'bambu.printer',
  version: '1',
  schema: z.strictObject({
    plate: z
      .enum(plateIds)
      .optional()
      .meta({
        title: 'Build plate',
        oneOf: bambuPlates.map(({ id, name }) => ({ const: id, title: name })),
      }),
  }),
  ui: { version: 1 },
});

/**
 * For controls that don’t depend on what the printer is doing: the light, and answers to its
 * questions.
 */
const always = ['ready', 'active', 'held', 'alarm', 'unknown'] as const;
/**
 * Taken from the standard load action, so that each control with a slot accepts the same values.
 * meta() returns a new schema, so the title doesn’t change the standard one.
 */
const slot = standardMachineActions['material.load'].schema.shape.slot.meta({ title: 'Slot' });
/**
 * Starts at 0 because it names a profile to delete. Only `select` below takes -1, which stands for
 * the printer’s own value and can’t be deleted.
 */
const profile = z.int().min(0).max(1_000_000).meta({ title: 'Number of the profile' });
/**
 * Strict, so an action without parameters refuses any that come with it.
 */
const nothing = z.strictObject({});

/**
 * Parameters of the filament actions that need more than a slot, handed to the actions in
 * bambuManifest. The materials come from materialPresets, so a preset that is added there can be
 * chosen here too. A colour is # and exactly six hex digits: "#1A2B3C" passes, "#1A2B3CFF" and
 * "red" don’t.
 */
export const filamentParameters = {
  set: z.strictObject({
    slot,
    material: z.enum(materialPresets.map(({ type }) => type)).meta({ title: 'Material' }),
    color: z
      .string()
      .regex(/^#[0-9a-fA-F]{6}$/)
      .meta({ title: 'Colour, such as #1A2B3C' }),
  }),
  measure: z.strictObject({
    slot,
    method: z.enum(['pressure-advance', 'flow-ratio']).meta({ title: 'What to measure' }),
  }),
  select: z.strictObject({
    slot,
    profile: z
      .int()
      .min(-1)
      .max(1_000_000)
      .meta({ title: 'Number of the profile, -1 for the printer’s own value' }),
  }),
  save: z.strictObject({
    slot,
    name: z.string().min(1).max(64).optional().meta({ title: 'Name of the profile' }),
  }),
  delete: z.strictObject({ profile }),
} as const;

/**
 * What the caller decides about a manifest; the rest follows from the model.
 */
export interface ManifestOptions {
  /** What is proven of every control. */
  readonly qualification: MachineQualification;
  /**
   * Goes into the manifest as a whole and unchanged, whereas `qualification` is put on the single
   * actions.
   */
  readonly qualifications: MachineDriverManifest['qualifications'];
  readonly isSimulated: boolean;
}

/**
 * Builds the description from the model’s facts and the options alone. Ids hold its parts
 * together: actions name their component, the motion component names its axes, the process names
 * the bed’s heater, and the routes name the toolhead. Whoever renames an id has to change it in
 * each of these places. The X1C ends up with three fans, a chamber and five filament units, the A1
 * mini with one fan, no chamber and two units.
 */
export function bambuManifest(
  model: BambuModel,
  { qualification, qualifications, isSimulated }: ManifestOptions,
): MachineDriverManifest {
  const facts = manifestFacts[model];
  // Gives standard actions the common qualification. `input` is spread last, so an action that
  // brings its own would keep it.
  const action = (input: Parameters<typeof standardMachineAction>[0]) =>
    standardMachineAction({ qualification, ...input });
  // For controls that are this plugin’s own and not standard ones. They belong to the filament
  // component and need a person’s authority. `declared` is spread last, but its type has no member
  // for safety, requirements or qualification, so these stay the same for each action that is
  // declared here.
  const own = (
    declared: Pick<
      Parameters<typeof defineMachineAction>[0],
      'id' | 'label' | 'effects' | 'scope' | 'when' | 'confirms'
    >,
    schema: z.ZodType,
  ) =>
    defineMachineAction(
      {
        componentId: 'filament',
        version: 1,
        safety: { authority: 'person', attended: false, interlocks: [] },
        requires: [],
        qualification,
        ...declared,
      },
      schema,
    );
  // AMS units by index, then the external spool: A to D and the spool for the X1C, A and the spool
  // for the A1 mini. bambuAmsUnit throws from index 4 on, so amsUnits can’t go above 4 before more
  // letters are added.
  const units = [
    ...Array.from({ length: facts.amsUnits }, (_, index) => bambuAmsUnit(index)),
    bambuExternalUnit,
  ];
  // Spread into the actions below. Id and kind repeat those of the entries in `components` and
  // have to change together with them.
  const filament = { componentId: 'filament', componentKind: 'material-system' } as const;
  const controller = { componentId: 'controller', componentKind: 'controller' } as const;
  // Read twice, once for the components and once for the level.set actions, so a fan that is added
  // here gets both.
  const fans = [
    { id: 'part-fan', label: 'Part fan' },
    ...(facts.hasChamber
      ? [
          { id: 'auxiliary-fan', label: 'Auxiliary fan' },
          { id: 'chamber-fan', label: 'Chamber fan' },
        ]
      : []),
  ];
  // All three axes share one travel, 256 mm for the X1C and 180 mm for the A1 mini. The label
  // tells people which axis moves the bed: "Z (bed)" on the first, "Y (bed)" on the second.
  const axes = ['x', 'y', 'z'].map((id) => ({
    id,
    label: id === facts.bedAxis ? `${id.toUpperCase()} (bed)` : id.toUpperCase(),
    travel: { min: 0, max: facts.travel },
  }));
  // A simulated printer is marked as such, only reports its identity, and has neither credential
  // nor services. A real one authenticates itself and lists three ports, of which the camera’s
  // depends on the model: 322 or 6000. Spreading `false` adds nothing, so these members are absent
  // rather than undefined. In `actions`, `when` lists the states that offer a control: loading
  // filament needs "ready", while cancelling is also offered in "unknown", when the state of a
  // print can’t be told.
  return {
    identity: facts.identity,
    ...(isSimulated && { simulated: true }),
    connection: {
      transport: 'network',
      exclusive: false,
      opening: 'nothing',
      identity: isSimulated ? 'reported' : 'authenticated',
      ...(!isSimulated && {
        credential: 'secret',
        services: [
          { id: 'mqtt', label: 'The control service', port: mqttPort },
          { id: 'upload', label: 'The file service', port: uploadPort },
          { id: 'camera', label: 'The camera', port: cameraPorts[model] },
        ],
      }),
    },
    axes,
    components: [
      { id: 'controller', label: 'Printer', kind: 'controller' },
      { id: 'motion', label: 'Axes', kind: 'motion', axes: ['x', 'y', 'z'] },
      { id: 'nozzle', label: 'Nozzle', kind: 'heater' },
      { id: 'bed', label: 'Bed', kind: 'heater' },
      ...(facts.hasChamber ? [{ id: 'chamber', label: 'Chamber', kind: 'sensor' } as const] : []),
      {
        id: 'tool-0',
        label: 'Toolhead',
        kind: 'toolhead',
        nozzles: [bambuNozzle(0.4, facts.hardenedNozzle)],
      },
      {
        id: 'filament',
        label: facts.materialLabel,
        kind: 'material-system',
        units,
        routes: routesOf(units),
      },
      { id: 'profiles', label: 'Pressure advance profiles', kind: 'sensor' },
      { id: 'light', label: 'Light', kind: 'light' },
      ...fans.map((fan) => ({ ...fan, kind: 'fan' }) as const),
      { id: 'camera', label: facts.cameraLabel, kind: 'camera' },
    ],
    processes: [
      {
        type: 'fff',
        bed: { heater: 'bed', plates: bambuPlates.map(({ id, name: label }) => ({ id, label })) },
      },
    ],
    actions: [
      action({ ...controller, id: 'run.pause', label: 'Pause', when: ['active'] }),
      action({ ...controller, id: 'run.resume', label: 'Resume', when: ['held'] }),
      action({
        ...controller,
        id: 'run.cancel',
        label: 'Cancel the print',
        when: ['active', 'held', 'unknown'],
      }),
      action({
        componentId: 'motion',
        componentKind: 'motion',
        id: 'motion.home',
        label: 'Home',
        description: 'Finds the ends of all axes.',
        when: ['ready'],
        confirms: 'acknowledgement',
      }),
      action({
        componentId: 'light',
        componentKind: 'light',
        id: 'switch.set',
        label: 'Light',
        when: always,
      }),
      ...fans.map(({ id: componentId, label }) =>
        action({
          componentId,
          componentKind: 'fan',
          id: 'level.set',
          label,
          when: ['ready', 'active', 'held'],
          schema: z.strictObject({
            ratio: z.number().min(0).max(1).meta({ title: 'Speed, from 0 to 1' }),
          }),
        }),
      ),
      action({
        ...filament,
        id: 'material.load',
        label: 'Load filament',
        consequence: 'The nozzle heats, and the old filament is cut off.',
        when: ['ready'],
        schema: z.strictObject({ slot }),
      }),
      action({ ...filament, id: 'material.unload', label: 'Unload filament', when: ['ready'] }),
      action({
        ...filament,
        id: 'interaction.respond',
        label: 'Answer',
        when: always,
        confirms: 'acknowledgement',
      }),
      own(
        {
          id: 'bambu.filament.abort',
          label: 'Stop changing filament',
          effects: [],
          scope: 'any',
          when: ['active', 'held'],
          confirms: 'observation',
        },
        nothing,
      ),
      action({
        ...filament,
        id: 'material.set',
        label: 'Say what is in a slot',
        when: ['ready', 'active', 'held'],
        schema: filamentParameters.set,
      }),
      own(
        {
          id: 'bambu.ams.read-tag',
          label: 'Read a spool’s tag',
          effects: ['material', 'motion'],
          scope: 'idle',
          when: ['ready'],
          confirms: 'acknowledgement',
        },
        z.strictObject({ slot }),
      ),
      action({
        ...filament,
        id: 'material.calibration.run',
        label: 'Measure a filament',
        consequence: facts.calibrationConsequence,
        when: ['ready'],
        schema: filamentParameters.measure,
      }),
      action({
        ...filament,
        id: 'material.calibration.save',
        label: 'Save what was measured',
        when: ['ready'],
        schema: filamentParameters.save,
      }),
      action({
        ...filament,
        id: 'material.calibration.select',
        label: 'Use a pressure advance profile',
        when: ['ready'],
        schema: filamentParameters.select,
      }),
      action({
        ...filament,
        id: 'material.calibration.delete',
        label: 'Delete a pressure advance profile',
        when: ['ready'],
        schema: filamentParameters.delete,
      }),
      action({
        ...controller,
        id: 'calibration.run',
        label: 'Calibrate the printer',
        when: ['ready'],
        consequence:
          'The printer levels its bed and measures its vibrations, for a quarter of an hour.',
      }),
    ],
    holds: [],
    jobs: {
      type: 'supported',
      accepts: [
        {
          contract: { id: 'gcode.3mf', version: 1 },
          mediaType: 'model/3mf',
          requiredMembers: [plateMember],
          payloadSelection: 'plate',
          technology: 'fff',
          extensions: ['.gcode.3mf'],
        },
      ],
      delivery: 'stored',
      start: 'remote',
      attestations: [machineWorkAreaClearAttestation],
      safety: { attended: false, interlocks: [] },
    },
    stop: {
      motion: 'halts',
      spindle: 'none',
      heaters: 'cool',
      position: 'kept',
      recovery: [],
    },
    observations: {},
    qualifications,
  };
}
