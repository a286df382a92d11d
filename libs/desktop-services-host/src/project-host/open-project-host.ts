/*
 * Puts together what one open project works with: parameters, checkouts, and, where the options
 * supply them, revisions and an agent host. Requests come in through `serve`, which gives each
 * port a channel and a parameter session of its own, while the parameter actors, the revisions and
 * the record of entered runs are shared by all ports. If the agent host fails to open, what was
 * built before it is released and the error is passed on. A close goes through its steps in a
 * fixed order, so that late writes still reach the revisions.
 */
import { join } from 'node:path';
import type { InternalAuthority } from '@zorlen/filesystem';
import { wrapMessagePortMain, type ChannelServer, type MainMessagePort } from '@zorlen/rpc';
import type { ServicesToMainFrame } from '@zorlen/services-frames';
import { allowCodeFrom } from '../bundling/code-origins.ts';
import type { HostServices, ServicesHostParts, UseFileSystem } from '../parts.ts';
import type { PackageInstaller } from '../packages/package-installer.ts';
import type { RuntimeClients } from '../runtime-clients.ts';
import { serveAgentChannel } from './channel.ts';
import { EnteredRuns } from './entered-runs.ts';
import { ParameterActors } from './parameter-actors.ts';
import { ParameterSession } from './parameter-session.ts';
import { openProjectTurns } from './project-turns.ts';
import { RunCheckouts } from './run-checkouts.ts';
import { throwFailures } from './throw-failures.ts';

export interface ProjectHostOptions {
  /** The canonical path of the folder. */
  readonly workspaceRoot: string;
  readonly projectId: string;
  /** What the host tells its clients of itself. */
  readonly build: string;
  readonly authority: InternalAuthority;
  readonly runtimes: RuntimeClients;
  readonly packages: Pick<PackageInstaller, 'install'>;
  /** Sends a frame to the main process. */
  readonly post: (frame: ServicesToMainFrame) => void;
  readonly openAgentHost: ServicesHostParts['openAgentHost'];
  readonly openRevisions: ServicesHostParts['openRevisions'];
  readonly decisionsOf: HostServices['decisionsOf'];
}

/** The host of a project from an opening to a close. */
export interface ProjectIncarnation {
  serve(port: MainMessagePort): void;
  /** The titles of the chats whose agents work. */
  workingChats(): Promise<readonly string[]>;
  /** Ends the runs that go on, so that they can be resumed. */
  stopAgents(): Promise<void>;
  /** Settles once the runs that began here are over and all edits are saved, or when the signal aborts. */
  drained(signal: AbortSignal): Promise<void>;
  closeHost(): Promise<void>;
}

export async function openProjectHost(
  options: ProjectHostOptions,
  admitting: () => boolean,
): Promise<ProjectIncarnation> {
  const { workspaceRoot, projectId, build, authority, runtimes, packages, post } = options;
  const parameters = new ParameterActors(authority, runtimes);
  const checkouts = new RunCheckouts({
    projectRoot: workspaceRoot,
    files: authority,
    parameters,
    post,
  });
  const closeFolders = () => {
    checkouts.clear();
    runtimes.close(workspaceRoot);
  };
  const revisions = options.openRevisions?.({
    workspaceRoot,
    projectId,
    fileSystem: authority,
    // A folder that the revisions work in counts as a candidate checkout until they call the
    // function returned here.
    admitFolder(cwd) {
      checkouts.set(cwd, { mode: 'candidate', cwd });
      return () => checkouts.delete(cwd);
    },
  });
  const agent = await options
    .openAgentHost?.({
      workspaceRoot,
      projectId,
      fileSystem: authority,
      checkouts,
      parameters,
      packages,
      history: revisions?.history,
      turns: revisions && openProjectTurns({ workspaceRoot, checkouts, turns: revisions.turns }),
      admitting,
      useFileSystem: useFileSystemOf(workspaceRoot, authority),
    })
    .catch(async (error: unknown) => {
      // With `allSettled`, a failure of this cleanup neither hides the error of the opening nor
      // keeps the folders from being closed.
      await Promise.allSettled([parameters.closeAll(), revisions?.close()]);
      closeFolders();
      throw error;
    });
  // Without an agent host there are no runs to note and no chats to serve. The methods below then
  // skip those parts, and `workingChats` answers with an empty list.
  const runs = agent && new EnteredRuns(agent, admitting);
  const chats = agent && runs && agent.answerPages((command) => runs.noteAndExecute(command));
  const channels = new Set<ChannelServer>();

  return {
    workingChats: async () => (await agent?.launcher.workingChats()) ?? [],
    stopAgents: async () => agent?.launcher.close(),
    async drained(signal) {
      // The runs come first, since the agent host shares these parameters: an edit made at the end
      // of a run is then still waited for.
      await runs?.drained(signal);
      await parameters.settled(signal);
    },
    serve(port) {
      // The session belongs to this port and is closed with its channel. The actors that it opens
      // stay, as the agent and other ports may use them.
      const session = new ParameterSession(
        (entry) => parameters.open(workspaceRoot, entry),
        (write) => void revisions?.noteValues(write),
      );
      const channel = serveAgentChannel(wrapMessagePortMain(port, { label: 'agent-host' }), {
        build,
        parameters: session,
        parametersSaved: (signal) => parameters.settled(signal),
        // The person installs where a script's import says that it misses a package.
        installPackages: (request, signal) =>
          authority.inPersonsName(workspaceRoot, packageFiles, () =>
            packages.install(workspaceRoot, request, { signal, isForScript: true }),
          ),
        // The decisions are looked up at each request, not kept from the opening.
        allowCode: ({ origin }) => allowCodeFrom(origin, options.decisionsOf(workspaceRoot)),
        revisions,
        chats,
      });
      channels.add(channel);
      // Should a channel close while `closeHost` walks the set, this removal does no harm, as a
      // Set may lose entries during a walk.
      channel.onClose(() => {
        channels.delete(channel);
        session.close();
      });
    },
    async closeHost() {
      const results: PromiseSettledResult<unknown>[] = [];
      for (const step of [
        () => agent?.observer?.close(),
        () => agent?.launcher.close(),
        () => parameters.closeAll(),
        () => revisions?.close(), // with everything that the others have just written
        () => agent?.toolEndpoint.close(),
      ]) {
        // The steps run one after the other, and one that fails stops none of the rest:
        // `Promise.try` turns even a synchronous throw into a rejection, which is collected here.
        results.push(...(await Promise.allSettled([Promise.try(step)])));
      }
      // Folders and channels are closed before the failures are raised, or a failed step would
      // leave pages connected to a closed project.
      closeFolders();
      for (const channel of channels) channel.dispose('The project is closed.');
      throwFailures('The project host could not release every resource.', results);
    },
  };
}

/** What an installation changes beside the packages themselves, which no revision has. */
const packageFiles = ['package.json', 'package-lock.json'];

/**
 * A live operation gets the project's own folder, whatever root it names. Any other root is
 * admitted only while its operation runs, together with the project's store of large files.
 */
function useFileSystemOf(workspaceRoot: string, fileSystem: InternalAuthority): UseFileSystem {
  return async ({ kind, root }, operation) => {
    if (kind === 'live') return operation(fileSystem.open(workspaceRoot));
    const largeObjectStore = join(workspaceRoot, '.git', 'lfs', 'objects');
    const release = fileSystem.admit(root, { largeObjectStore });
    try {
      // The `await` matters: without it, the folder would be released as soon as the operation
      // returned its promise, with the work still going on.
      return await operation(fileSystem.open(root));
    } finally {
      release();
    }
  };
}
