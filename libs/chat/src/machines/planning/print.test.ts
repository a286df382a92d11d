/*
 * Checks how a print is planned: how saved and chosen values merge, which slicer options and trays
 * come out, what the program is called, and what is refused. The simpler tests go through `plan`,
 * which merges the choices, derives the setup and builds the slicer options in the order the real
 * planning does. The spool tests run createJobPlanner, with stubs for settings, export and summary
 * that decide what the slicer seems to have made. Their printers come from withSpools, which swaps
 * the base printer's single external spool for a feeder.
 */
import type { JsonObject } from '@zorlen/core';
import type { MachineDirectoryEntry, MachineProviderDescriptor } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { jobQuestion } from '../texts.ts';
import { applyMachinePreferences, type SavedPreferences } from './preferences.ts';
import { compactSettings, createJobPlanner } from './planner.ts';
import { programNameOf, sliceFormatOf, sliceOptions } from './print.ts';
import { chosenSetup } from './setup.ts';

/** A printer with one spool and no eyes for its plate. */
const machine = {
  name: 'Printer',
  descriptor: {
    model: 'X1C',
    capabilities: {
      axes: [],
      processes: [
        { type: 'fff', bed: { plates: [{ id: 'cool', label: 'Cool Plate' }, { id: 'odd' }] } },
      ],
      components: [{ nozzles: [{ diameter: { value: 0.4 } }] }],
      jobs: {
        type: 'supported',
        attestations: [],
        safety: { attended: false },
        accepts: [{ mediaType: 'model/3mf', extensions: ['.gcode.3mf'] }],
        submission: {
          legacyProjection: {
            inputSchema: { properties: { amsMapping: {}, operatorConfirmedBedType: {} } },
          },
        },
      },
    },
  },
  snapshot: {
    components: [
      {
        value: {
          kind: 'material-system',
          slots: [
            {
              slot: { unitId: 'external', slotId: 'external' },
              state: 'loaded',
              material: { materialType: 'PETG' },
            },
          ],
        },
      },
    ],
  },
} as unknown as MachineDirectoryEntry;

/**
 * The plate is saved among the slicing choices themselves, so the profile needs no configurations.
 * `infill` is there to be overruled and `wall_loops` to survive.
 */
const saved = {
  status: 'current',
  path: '.qiv/machines/x1c.json',
  profileId: 'mine',
  record: { typeId: 'x1c', profiles: { mine: { name: 'Mine', configurations: {} } } },
  preferences: {
    plate: 'cool',
    process: 'Fine',
    printer: 'X1C 0.4',
    filaments: { PETG: 'My PETG' },
    settings: { wall_loops: 3, infill: 10 },
  },
} as unknown as SavedPreferences;

/**
 * The defaults describe a host with Bambu Studio that knows just the "cool" plate, although the
 * printer lists "odd" as well.
 */
const plan = (
  own: Parameters<typeof applyMachinePreferences>[2],
  bambuStudio = true,
  plates = ['cool'],
) => {
  const applied = applyMachinePreferences(saved, { machine, bambuStudio }, own);
  const { plate } = applied.choices;
  // Takes the plate after merging, so a saved one counts as requested when the agent names none.
  const setup = chosenSetup(machine, { requestedPlate: plate, preferences: saved.preferences });
  // An empty provider is enough, as sliceOptions hands it on to bambuHints, which reads only the
  // machine.
  const target = { machine, provider: {} as MachineProviderDescriptor };
  return { setup, applied, options: sliceOptions(target, setup, { applied, bambuStudio, plates }) };
};

test('what the agent chose is laid over what the person has saved', () => {
  // The printer accepts ".gcode.3mf", which is tried before plain ".gcode".
  expect(sliceFormatOf(machine)).toBe('gcode.3mf');
  // The agent sets one key, so the presets, the plate and `wall_loops` below have to come from the
  // saved profile.
  const { setup, applied, options } = plan({ bambuStudio: { settings: { infill: 20 } } });
  expect(options).toEqual({
    engine: 'bambu-studio',
    bambuStudio: {
      printer: 'X1C 0.4',
      process: 'Fine',
      filaments: ['My PETG'],
      plate: 'cool',
      settings: { wall_loops: 3, infill: 20 },
      hints: {
        model: 'X1C',
        nozzleDiameter: 0.4,
        plate: 'cool',
        materials: [{ slot: 254, materialId: 'PETG' }],
      },
    },
  });
  expect(applied.machinePreferences?.applied).toMatchObject({ settings: { wall_loops: 3 } });
  // The configuration answers the two inputs that the printer's legacy schema lists.
  expect(setup.configure([setup.loaded!])).toEqual({
    operatorConfirmedBedType: 'cool',
    amsMapping: [254],
  });
  // The saved process belongs to "X1C 0.4", so naming another printer must leave it out.
  const other = plan({ bambuStudio: { profiles: { printer: 'A1 0.4' } } }).options;
  expect(other['bambuStudio']).not.toHaveProperty('process');
});

// The longest known ending is cut, so "arm.replicad.ts" loses ".replicad.ts" and not just ".ts".
// Other dots belong to the name: "hook 1.2.scad" loses only ".scad".
test.for([
  ['parts/hook.scad', 'hook.gcode'],
  ['hook 1.2.scad', 'hook 1.2.gcode'],
  ['hook.left.stl', 'hook.left.gcode'],
  ['arm.replicad.ts', 'arm.gcode'],
  ['arm 1.2.js', 'arm 1.2.gcode'],
  ['hook.left.js', 'hook.left.gcode'],
] as const)('a print of %s is called %s', ([model, name]) => {
  expect(programNameOf(model, 'gcode', ['ts', 'replicad.ts', 'js', 'scad', 'stl'])).toBe(name);
});

/** The printer with a feeder of two spools. */
function withSpools(
  materials: readonly { readonly materialType: string; readonly color: string }[],
  current?: string,
): MachineDirectoryEntry {
  // Slot ids count from 1 while trays count from 0: "a1" is expected as tray 0 and "a2" as tray 1.
  const slots = materials.map((material, at) => ({
    slot: { unitId: 'ams-a', slotId: `a${at + 1}` },
    state: 'loaded',
    material,
  }));
  const { capabilities } = machine.descriptor;
  // The unit has two slots whatever is passed, so give at most two materials.
  const units = [{ id: 'ams-a', slots: [{ id: 'a1' }, { id: 'a2' }] }];
  // Accepts plain ".gcode", unlike the base printer, which is why programs made for it end in
  // ".gcode".
  const accepts = [
    {
      mediaType: 'model/3mf',
      extensions: ['.gcode'],
      payloadSelection: 'single',
      requiredMembers: [],
      contract: { id: 'gcode', version: 1 },
    },
  ];
  const system = {
    kind: 'material-system',
    slots,
    ...(current && { current: { unitId: 'ams-a', slotId: current } }),
  };
  // Replacing `components` also drops the nozzle, so no nozzle diameter is told for this printer.
  return {
    ...machine,
    descriptor: {
      ...machine.descriptor,
      capabilities: {
        ...capabilities,
        components: [{ units }],
        jobs: { ...capabilities.jobs, accepts },
      },
    },
    snapshot: { components: [{ value: system }] },
  } as unknown as MachineDirectoryEntry;
}

// Tray 0 holds white and tray 1 black. Dark grey goes to black even with "a1" in the nozzle, a
// model without a colour takes the loaded spool, and blue is too far from both to be worth a
// change of spool.
test.for([
  ['#202020', undefined, 1],
  ['#fafafa', undefined, 0],
  [undefined, undefined, 0],
  ['#202020', 'a1', 1],
  ['#0000ff', 'a1', 0], // black is hardly likelier than white
] as const)(
  'a %s model is printed with %s in the nozzle from tray %i',
  async ([color, current, tray]) => {
    // With Bambu Studio not installed, a single colour counts as the model's own and may pick the
    // spool. With it, the colour could be that of the filament preset, and the loaded spool would
    // be kept.
    const planner = createJobPlanner({
      projectId: 'p',
      modelExtensions: ['js'],
      presets: [],
      settings: { read: async () => ({ status: 'absent' }), pathOf: () => 'x1c.json' },
      readArtifact: async () => new TextEncoder().encode('G28'),
      exportModel: async () => {
        return { content: { files: [{ artifactPath: 'out/model.gcode' }] }, isError: false };
      },
      // The colour comes from the summary of the sliced program, not from the model file, so the
      // tray can be chosen only after slicing.
      summarize: async () => ({ facts: { process: 'fff', ...(color && { colors: [color] }) } }),
      bambuStudio: { plates: [], isInstalled: async () => false, describe: () => expect.fail() },
    });
    const materials = ['#ffffff', '#000000'].map((own) => ({ materialType: 'PLA', color: own }));
    const { configuration } = await planner.plan({
      toolCallId: 'c',
      machine: withSpools(materials, current),
      provider: { manifest: { identity: { typeId: 'x1c' } } } as MachineProviderDescriptor,
      input: { targetFile: 'a.js' },
      signal: new AbortController().signal,
    });
    // No plate is named, saved or reported here, so no bed type is confirmed.
    expect(configuration).toEqual({ amsMapping: [tray] });
  },
);

test('each colour of a model is sliced with the preset of its own spool', async () => {
  // Both spools are red, so colour alone can't tell them apart; material and the saved tray have
  // to.
  const twoSpools = withSpools(
    ['PLA', 'PETG'].map((materialType) => ({ materialType, color: '#ff0000' })),
  );
  // Green is tied to tray 1, the PETG spool, and only PETG has a saved preset. PLA must therefore
  // get the one that Bambu Studio suggests.
  const values = {
    filaments: { PETG: 'My PETG' },
    material: { slotsByColor: { '#00ff00': 1 } },
  };
  // The slicing block has no plate, so "cool" has to be found in the driver's own block.
  const configurations = {
    'qiv.slicing': { version: '1', values },
    'x1c.own': { version: '1', values: { plate: 'cool' } },
  };
  const record = {
    version: 1,
    typeId: 'x1c',
    activeProfile: 'mine',
    profiles: { mine: { name: 'Mine', configurations } },
  } as const;
  // Collects the Bambu Studio options of each export, in order, to show how often the model was
  // sliced and with which filaments.
  const sliced: JsonObject[] = [];
  const planner = createJobPlanner({
    projectId: 'p',
    modelExtensions: ['js'],
    presets: [],
    settings: { read: async () => ({ status: 'current', record }), pathOf: () => 'x1c.json' },
    readArtifact: async () => new TextEncoder().encode('G28'),
    async exportModel({ options }) {
      sliced.push(options['bambuStudio'] as JsonObject);
      const content = {
        files: [{ artifactPath: 'out/model.gcode' }],
        warnings: [{ message: 'It has thin walls.' }],
        sourceRevision: {
          entry: 'a.js',
          files: { 'a.js': 'sha256:1', 'package.json': 'sha256:2' },
        },
      };
      return { content, isError: false };
    },
    summarize: async () => ({ facts: { process: 'fff', colors: ['#ff0000', '#00ff00'] } }),
    bambuStudio: {
      plates: ['cool'],
      isInstalled: async () => true,
      // Returns the filaments it is given, or else a generic preset named after the material in
      // the hints. The names thus show where a preset came from.
      async describe({ hints, profiles }) {
        const [{ materialId }] = hints['materials'] as [{ materialId: string }];
        const { filaments = [`Generic ${materialId}`] } = profiles;
        return { selection: { filaments }, presets: {}, values: {}, schema: {} };
      },
    },
  });
  const { signal } = new AbortController();
  // `version` is the one the driver supports; the saved block has "1", so "2" makes a mismatch.
  const planFor = (version: string, plate?: string) => {
    const settingsConfiguration = { source: { id: 'x1c.own', version } };
    const provider = {
      manifest: { identity: { typeId: 'x1c' } },
      settingsConfiguration,
    } as MachineProviderDescriptor;
    const input = { targetFile: 'a.js', plate } as never;
    return planner.plan({ toolCallId: 'c', machine: twoSpools, provider, input, signal });
  };
  const job = await planFor('1');
  expect(job.configuration).toEqual({ amsMapping: [0, 1], operatorConfirmedBedType: 'cool' });
  expect(job).not.toHaveProperty('statedPlate'); // the person has saved it
  // Fails while the preferences are read, before anything is exported; the two entries checked
  // next are both from the first job.
  await expect(planFor('2')).rejects.toThrow('Saved configuration version is unsupported.');
  // The first slice names no filament, since the loaded PLA has no saved preset. It reveals two
  // colours, and the second slice names a preset for each, in the order of the colours.
  expect(sliced.map(({ filaments }) => filaments)).toEqual([undefined, ['Generic PLA', 'My PETG']]);
  expect(job.program.name).toBe('a.gcode');
  // What a person has to know who decides later, in another window.
  expect(job.program.facts).toMatchObject({
    warnings: ['It has thin walls.'],
    sources: { entry: 'a.js', files: { 'a.js': 'sha256:1' } },
  });
  // Only the preset of tray 1 was saved. "Generic PLA" must not be told as the person's choice.
  expect(job.machinePreferences?.applied['filaments']).toEqual({ 1: 'My PETG' });

  // The same plate, now named by the agent, no longer counts as applied from the profile. It is
  // therefore passed on as stated, and the question says so.
  const { program, statedPlate } = await planFor('1', 'cool');
  const question = jobQuestion(program, twoSpools, { simulated: false, statedPlate });
  expect(question).toContain('On the Cool Plate, as stated; Printer does not report its plate.');
});

test('no option leads the nozzle off the plate', () => {
  const { capabilities } = machine.descriptor;
  const axes = ['x', 'y', 'z'].map((id) => ({ id, travel: { min: 0, max: 180 } }));
  const small = {
    ...machine,
    descriptor: { ...machine.descriptor, capabilities: { ...capabilities, axes } },
  };
  // Both the engine and the volume try to overrule what the printer sets; `wallCount` is an
  // ordinary option that has to get through.
  const options = {
    engine: 'bambu-studio',
    wallCount: 3,
    buildVolume: { width: 900, depth: 900, height: 900 },
  };
  const request = { applied: { choices: { options } }, bambuStudio: false, plates: [] };
  const target = {
    machine: small as unknown as MachineDirectoryEntry,
    provider: {} as MachineProviderDescriptor,
  };
  // The setup may come from the base printer, since sliceOptions takes just the plate and the
  // loaded spool from it.
  const setup = chosenSetup(machine, { requestedPlate: undefined, preferences: undefined });
  // The volume is the travel of the axes, 180 - 0 on each, laid over the options after they are
  // spread.
  expect(sliceOptions(target, setup, request)).toMatchObject({
    engine: 'reference',
    wallCount: 3,
    buildVolume: { width: 180, depth: 180, height: 180 },
  });
});

// "odd" is a plate of the printer, so it gets past chosenSetup and fails in sliceOptions, as Bambu
// Studio doesn't have it. "glass" is no plate of the printer and fails in chosenSetup already.
test.for<[...Parameters<typeof plan>, string]>([
  [{ options: { wallCount: 2 } }, true, ['cool'], 'so options do not apply'],
  [{ bambuStudio: { settings: { a: 1 } } }, false, [], 'does not slice for Printer on this host'],
  [{ plate: 'odd' }, true, ['cool'], 'no build plate "odd"; ask the person'],
  [{ plate: 'glass' }, true, ['cool'], `not one of Printer's plates: cool, odd.`],
])('%o is refused', ([own, bambuStudio, plates, reason]) => {
  expect(() => plan(own, bambuStudio, plates)).toThrow(reason);
});

test('settings are told by group, with all about those that were asked for', () => {
  const leaf = { type: 'string', title: 'Pattern', oneOf: [{ const: 'grid', title: 'Grid' }] };
  const schema = {
    properties: { process: { properties: { infill: { properties: { pattern: leaf } } } } },
  };
  const values = { process: { infill: { pattern: 'grid' } } };
  // The outer `process` level is dropped and the groups below it are kept. Details are given for
  // the keys asked for, and a key that the schema lacks is reported back instead of failing the
  // call.
  expect(compactSettings({ values, schema }, ['pattern', 'none'])).toMatchObject({
    settings: { infill: { pattern: 'grid' } },
    choices: { pattern: ['grid'] },
    details: { pattern: { title: 'Pattern', value: 'grid', choices: [{ title: 'Grid' }] } },
    unknownKeys: ['none'],
  });
});
