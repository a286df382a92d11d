/*
 * Describes the tools by which an agent looks at the person's machines, acts on them and prepares
 * jobs. They build on each other: list_machines gives the ids, get_machine the components and
 * actions that machine_action takes, and get_print_profiles the presets that a job can name.
 * check_job and request_job share one schema, so a job can be tried and then asked for with the
 * same arguments. Each entry declares `needs: 'machines'` and names no `procedure`.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { targetFile } from './paths.ts';

/**
 * An absent id passes the schema, so finding the only machine is left to the code that carries out
 * the call.
 */
const machineId = z
  .string()
  .min(1)
  .optional()
  .describe('As list_machines tells it. Without it, the only machine there is.');
const profileId = z
  .string()
  .min(1)
  .optional()
  .describe('A saved profile of this type of machine. Without it, the active one.');

export const listMachinesTool = defineTool({
  name: 'list_machines',
  description: 'List the person’s printers, routers and other machines, and how each of them is.',
  input: z.object({}),
  execution: 'parallel',
  effect: 'none',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needs: 'machines',
});

export const getMachineInputSchema = z.object({ machineId });
export const getMachineTool = defineTool({
  name: 'get_machine',
  description:
    'Tell all of one machine: what it does, its values and problems, which actions you may use now, and its latest ' +
    'jobs.',
  input: getMachineInputSchema,
  execution: 'parallel',
  effect: 'none',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needs: 'machines',
});

/**
 * The values differ from action to action, so `parameters` is loose and keeps every member as it
 * came. The component is required beside the action, since an action's id alone does not say where
 * it applies.
 */
export const machineActionInputSchema = z.object({
  machineId,
  componentId: z.string().min(1).describe('The component, as get_machine names it.'),
  action: z.string().min(1).describe('The action’s id, such as "run.pause".'),
  parameters: z.looseObject({}).optional().describe('Its values, as get_machine tells them.'),
});
export const machineActionTool = defineTool({
  name: 'machine_action',
  description:
    'Use an action of a machine that get_machine offers you. The person is asked first where it moves, heats or ' +
    'changes something. An action that is said to be unknown may have been done: look before you repeat it.',
  input: machineActionInputSchema,
  execution: 'sequential',
  effect: 'machine',
  oldResults: 'kept',
  isForOutsideAgents: true,
  needs: 'machines',
});

export const stopMachineInputSchema = z.object({ machineId });
/**
 * Marked 'parallel' and repeatable, where machine_action is 'sequential' and carries no such mark;
 * keep that in mind when copying one entry from the other.
 */
export const stopMachineTool = defineTool({
  name: 'stop_machine',
  description:
    'Stop a machine at once. It needs no approval; use it whenever something goes wrong.',
  input: stopMachineInputSchema,
  execution: 'parallel',
  effect: 'machine',
  isRepeatable: true,
  oldResults: 'kept',
  isForOutsideAgents: true,
  needs: 'machines',
});

/**
 * Every member is optional, so {} is a valid call. The job fields below take `profiles` from this
 * schema through `shape`, so a change to it changes the input of request_job and check_job too.
 */
export const getPrintProfilesInputSchema = z.object({
  machineId,
  profileId,
  plate: z.string().min(1).optional(),
  profiles: z
    .object({
      printer: z.string().min(1).optional(),
      process: z.string().min(1).optional(),
      filaments: z.array(z.string()).optional(),
    })
    .optional()
    .describe('Presets of Bambu Studio to look at in place of those that fit the machine.'),
  keys: z.array(z.string()).max(64).optional().describe('Settings to tell more of.'),
});
export const getPrintProfilesTool = defineTool({
  name: 'get_print_profiles',
  description:
    'Tell how models are sliced for a 3D printer: its plates and loaded materials, the quality presets, and the ' +
    'presets and settings of Bambu Studio where that slices.',
  input: getPrintProfilesInputSchema,
  execution: 'parallel',
  effect: 'none',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needs: 'machines',
});

/**
 * One value of a slicer setting. Below, a key takes such a value or a flat list of them: 3 and [3,
 * null] pass, while [[3]] and an object are refused.
 */
const settingValue = z.union([z.number(), z.boolean(), z.string(), z.null()]);
/**
 * A plain record of fields, made into a schema further down where the rule across fields is added.
 * `targetFile` and `artifact` are both optional here because either may be the one that is given.
 */
const job = {
  machineId,
  targetFile: targetFile.optional().describe('The model to slice and print.'),
  artifact: z
    .string()
    .min(1)
    .optional()
    .describe('A finished program in the project instead, such as "out/plate.nc".'),
  plate: z
    .string()
    .min(1)
    .optional()
    .describe('The build plate that the person says is on the printer.'),
  preset: z.string().min(1).optional().describe('The quality, such as "standard" or "fine".'),
  options: z
    .looseObject({})
    .optional()
    .describe('Of the built-in slicer: layerHeight, wallCount, infillDensity, nozzleTemperature.'),
  bambuStudio: z
    .object({
      profiles: getPrintProfilesInputSchema.shape.profiles,
      settings: z
        .object({})
        .catchall(z.union([settingValue, z.array(settingValue)]))
        .optional(),
    })
    .optional()
    .describe('Where Bambu Studio slices: its presets by name, and settings by key.'),
  profileId,
};
/**
 * True when exactly one of the two is given. With a model alone it compares false with true and
 * passes; with both it compares false with false, with neither true with true, and both cases
 * fail.
 */
const oneProgram = ({ targetFile, artifact }: { targetFile?: unknown; artifact?: unknown }) =>
  (targetFile === undefined) !== (artifact === undefined);
const eitherProgram = 'Pass either targetFile, a model to slice, or artifact, a finished program.';

/**
 * The rule sits on the whole object, since neither field can tell alone whether the other is
 * there.
 */
export const jobInputSchema = z.object(job).refine(oneProgram, eitherProgram);
/**
 * `refine` works at run time and leaves no trace in the type: both program fields stay optional
 * here, so code that takes this type still has to find out which one it got.
 */
export type JobToolInput = z.infer<typeof jobInputSchema>;

/**
 * `path` names `targetFile`, which is absent when the job comes from an `artifact`.
 */
export const requestJobTool = defineTool({
  name: 'request_job',
  description:
    'Prepare a print or another program for a machine, from a model or from a finished program. Nothing starts ' +
    'until the person accepts it in the Machines panel: tell them. Ask get_machine later how it went.',
  input: jobInputSchema,
  execution: 'sequential',
  effect: 'machine',
  path: 'targetFile',
  oldResults: 'kept',
  isForOutsideAgents: true,
  needs: 'machines',
});

export const checkJobTool = defineTool({
  name: 'check_job',
  description:
    'Try what request_job would prepare, without asking the person for anything: how long it takes, and what the ' +
    'machine has against it.',
  input: jobInputSchema,
  execution: 'sequential',
  effect: 'none',
  path: 'targetFile',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needs: 'machines',
});

/**
 * Has a `machineId` of its own that is required, unlike the shared one: a call without it is
 * refused even where there is one machine.
 */
export const captureMachineStillInputSchema = z.object({
  machineId: z.string().min(1).describe('As list_machines tells it.'),
});
export const captureMachineStillTool = defineTool({
  name: 'capture_machine_still',
  description: 'Take a picture with a machine’s own camera, to see how a print goes.',
  input: captureMachineStillInputSchema,
  execution: 'sequential',
  effect: 'none',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needs: 'machines',
});
