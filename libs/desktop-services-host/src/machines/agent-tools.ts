import type { ToolInvocation, ToolRegistry, ToolResult } from '@zorlen/chat';
import { isPlainRecord, type JsonObject } from '@zorlen/core';
import {
  createLazyMachineFacet,
  type MachineAcceptedContainer,
  type MachineProgramSummary,
} from '@zorlen/runtime/machines';
import type { FileSystemProvider } from '@zorlen/types';
import type { DesktopMachines } from './machines-part.ts';

export interface MachineToolsFolder {
  readonly folder: string;
  readonly projectId: string | undefined;
  /** The project itself, which also has what Qiv keeps there; the checkouts of runs don't. */
  readonly projectFiles: FileSystemProvider;
  /** Reads what the agent sees, and the artifacts that its tools have stored. */
  readonly readFile: (path: string, signal: AbortSignal) => Promise<Uint8Array>;
  /** Calls another of the agent's tools. */
  readonly invoke: (invocation: ToolInvocation) => Promise<ToolResult>;
}

export type OpenMachineTools = (folder: MachineToolsFolder) => ToolRegistry & { dispose(): void };

/** The agent's tools for the person's machines. They are loaded, and the machines reached, with the first call. */
export function machineToolsOf(machines: DesktopMachines): OpenMachineTools {
  return (folder) => {
    let isDisposed = false;
    let opening: ReturnType<typeof openTools> | undefined;
    return {
      async invoke(invocation) {
        if (isDisposed) throw new Error('The folder of these tools is closed.');
        opening ??= openTools(machines, folder);
        return (await opening).tools.invoke(invocation);
      },
      dispose() {
        isDisposed = true;
        opening?.then(({ close }) => close()).catch(() => undefined);
      },
    };
  };
}

async function openTools(
  { agentRoute, approvalRoute }: DesktopMachines,
  { projectId, projectFiles, readFile, invoke }: MachineToolsFolder,
) {
  const [
    { createJobPlanner, createMachineToolRegistry, MachineSettingsOwner },
    { bambuPlates, presetLayerHeights },
  ] = await Promise.all([import('@zorlen/chat'), import('@zorlen/bambu-studio-plugin/choices')]);
  const agent = createLazyMachineFacet(agentRoute, 'Agent');
  const approvals = createLazyMachineFacet(approvalRoute, 'Approvals');
  const settings = new MachineSettingsOwner(projectFiles);
  const planner =
    projectId === undefined
      ? undefined
      : createJobPlanner({
          projectId,
          settings,
          summarize,
          presets: Object.keys(presetLayerHeights),
          bambuStudio: {
            plates: bambuPlates.map(({ id }) => id),
            isInstalled: async () => (await findStudio()) !== undefined,
            describe: describePresets,
          },
          readArtifact: ({ path, signal }) => readFile(path, signal),
          exportModel: ({ toolCallId, signal, ...input }) =>
            invoke({ toolCallId: `${toolCallId}-slice`, toolName: 'export_model', input, signal }),
        });
  const { facet: approving } = approvals;
  return {
    tools: createMachineToolRegistry(agent.facet, {
      ...(planner && { planner }),
      ...(approving.available && { approveAction: approving.approveAction }),
    }),
    close() {
      agent.close();
      approvals.close();
      settings.dispose();
    },
  };
}

const PIECE_BYTES = 4 * 1024 * 1024; // read before others have a turn

/** Sums up a print: its layers, time and colours. Other programs are read by the drivers of their machines. */
async function summarize({
  bytes,
  container,
}: {
  readonly bytes: Uint8Array;
  readonly container: MachineAcceptedContainer;
}): Promise<Omit<MachineProgramSummary, 'name'> | undefined> {
  if (container.technology !== 'fff') return undefined;
  const [{ readFilamentColors, readPlateProgram }, { GcodeParser }] = await Promise.all([
    import('@zorlen/bambu-studio-plugin/container'),
    import('@zorlen/slicer-plugin/toolpath'),
  ]);
  const program = container.payloadSelection === 'plate' ? readPlateProgram(bytes) : bytes;
  const parser = new GcodeParser(program.length / 28);
  for (let start = 0; start < program.length; start += PIECE_BYTES) {
    parser.push(program.subarray(start, start + PIECE_BYTES));
    await new Promise((resolve) => setImmediate(resolve));
  }
  const { layers, headerEstimate } = parser.finish();
  const seconds = headerEstimate?.seconds ?? layers.at(-1)?.endTime;
  const colors = readFilamentColors(program);
  return {
    facts: {
      process: 'fff',
      layers: layers.length,
      ...(colors.length > 0 && { colors }),
    },
    ...(seconds !== undefined && { estimatedDuration: Math.round(seconds * 1000) }),
  };
}

async function findStudio() {
  const { findBambuStudio } = await import('@zorlen/bambu-studio-plugin');
  return findBambuStudio();
}

/** The presets of the installed Bambu Studio that suit a printer, and what they set. */
async function describePresets({
  hints,
  profiles,
}: {
  readonly hints: JsonObject;
  readonly profiles: JsonObject;
}) {
  const studio = await import('@zorlen/bambu-studio-plugin');
  const installation = await studio.findBambuStudio();
  if (!installation) throw new Error('Bambu Studio is not installed on this host.');
  const { model, nozzleDiameter } = hints as { model: string; nozzleDiameter?: number };
  const catalog = await studio.loadBambuStudioCatalog(
    installation,
    typeof profiles['printer'] === 'string'
      ? { printer: profiles['printer'] }
      : { model, nozzleDiameter },
  );
  const selection = studio.resolveBambuStudioSelection(
    catalog,
    hints as unknown as Parameters<typeof studio.resolveBambuStudioSelection>[1],
    profiles as Parameters<typeof studio.resolveBambuStudioSelection>[2],
  );
  const library = await studio.openBambuPresets(installation);
  const { values, schema } = studio.buildBambuSettingsSchema({
    process: library.resolve('process', selection.process),
    filament: library.resolve('filament', selection.filaments[0]!),
  });
  const namesOf = (summaries: readonly { readonly name: string }[]) =>
    summaries.map(({ name }) => name);
  return {
    selection: { ...selection, filaments: [...selection.filaments] },
    presets: {
      printers: namesOf(catalog.printers),
      processes: namesOf(catalog.processes),
      filaments: namesOf(catalog.filaments),
    },
    values: isPlainRecord(values) ? (values as JsonObject) : {},
    schema,
  };
}
