/*
 * Gives an agent the tools by which it reaches the person's machines, for one project folder. The
 * first call loads the tool code, sets up one facet for the agent's route and one for the approval
 * route, and builds the registry that answers that call and later ones. With a project id there is
 * also a job planner, which reads artifacts and exports models through the callbacks of the folder
 * and sums up prints with the slicer code. Disposal refuses further calls and closes whatever had
 * been opened.
 */
import type { ToolInvocation, ToolRegistry, ToolResult } from '@zorlen/chat';
import { offeredModelExtensions } from '@zorlen/desktop-runtime/offered-kernels';
import {
  createLazyMachineFacet,
  type MachineAcceptedContainer,
  type MachineProgramSummary,
} from '@zorlen/runtime/machines';
import type { FileSystemProvider } from '@zorlen/types';
import type { DesktopMachines } from './machines-part.ts';
import { isBambuStudioInstalled } from '../project-host/bambu-studio.ts';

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
        // Assigned before anything is awaited, so calls that come together share one opening and
        // one pair of facets.
        opening ??= openTools(machines, folder);
        return (await opening).tools.invoke(invocation);
      },
      dispose() {
        isDisposed = true;
        // If no call was made there is nothing to close. An opening still under way is closed once
        // it is done, and one that failed is ignored here, as its error goes to the calls that
        // awaited it.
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
  // Jobs are planned for a project by its id. Without one the registry is made without a planner.
  const planner =
    projectId === undefined
      ? undefined
      : createJobPlanner({
          projectId,
          modelExtensions: offeredModelExtensions,
          settings,
          summarize,
          presets: Object.keys(presetLayerHeights),
          bambuStudio: {
            plates: bambuPlates.map(({ id }) => id),
            isInstalled: isBambuStudioInstalled,
            // Loaded only when presets are described, apart from the light choices that are
            // imported above.
            async describe(request) {
              const { describeInstalledPresets } = await import('@zorlen/bambu-studio-plugin');
              return describeInstalledPresets(request);
            },
          },
          readArtifact: ({ path, signal }) => readFile(path, signal),
          // The export runs as a tool call of its own with an id derived from its parent, so call
          // "c1" exports as "c1-slice". The signal is passed on, and what remains of the request
          // becomes the tool's input.
          exportModel: ({ toolCallId, signal, ...input }) =>
            invoke({ toolCallId: `${toolCallId}-slice`, toolName: 'export_model', input, signal }),
        });
  const { facet: approving } = approvals;
  // Spreading undefined or false adds no key, so the registry gets a planner or an approval
  // callback only where there is one.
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

/** Sums up a print: its layers, time and colours. Other programs are read by the drivers of their machines. */
async function summarize({
  bytes,
  container,
}: {
  readonly bytes: Uint8Array;
  readonly container: MachineAcceptedContainer;
}): Promise<Omit<MachineProgramSummary, 'name'> | undefined> {
  if (container.technology !== 'fff') return undefined;
  const { summarizePrint } = await import('@zorlen/slicer-plugin/toolpath');
  // Without a plate to select, the bytes are the program itself. Otherwise the program must first
  // be taken out of its container.
  if (container.payloadSelection !== 'plate') return summarizePrint(bytes);
  const { readBambuContainer } = await import('@zorlen/bambu-studio-plugin/container');
  const { gcode, recordedMd5, md5Verified } = readBambuContainer(bytes);
  // A container that records no checksum is accepted. One that records a checksum must match it,
  // or no summary is given.
  if (recordedMd5 !== undefined && !md5Verified) throw new Error('its program is damaged');
  return summarizePrint(gcode);
}
