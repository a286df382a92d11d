import { isAbsolute } from 'node:path';
import { messageOf, waitAtMost } from '@zorlen/core';
import type { LogLevel } from '@zorlen/diagnostics-log';
import type { InternalAuthority } from '@zorlen/filesystem';
import { realPathOf } from '@zorlen/filesystem/location';
import type { MainMessagePort } from '@zorlen/rpc';
import type { TrustedRoots } from './admission/trusted-roots.ts';
import type { HostLog } from './log.ts';
import type { AgentConfiguration } from './parts.ts';
import { openProjectHost, type ProjectHostOptions } from './project-host/open-project-host.ts';
import { ProjectHost } from './project-host/project-host.ts';

export interface AgentHostsOptions extends Omit<
  ProjectHostOptions,
  'workspaceRoot' | 'projectId' | 'authority'
> {
  readonly authority: InternalAuthority | undefined;
  readonly trustedRoots: TrustedRoots;
  readonly log: HostLog;
}

/** The main process sends it before any connection, so only a page that is very quick waits. */
const configurationMilliseconds = 5000;

interface Project {
  readonly projectId: string;
  readonly host: ProjectHost;
}

/** Connects pages with the hosts of their projects: one host for each workspace root. */
export class AgentHosts {
  readonly #options: AgentHostsOptions;
  readonly #projects = new Map<string, Project>();
  /** Hosts whose places others have taken, and that still close. */
  readonly #retired = new Set<ProjectHost>();
  readonly #arrivals = new Set<Promise<void>>();
  readonly #configured = Promise.withResolvers<void>();
  #configuration: AgentConfiguration | undefined;
  #isEnding = false;

  constructor(options: AgentHostsOptions) {
    this.#options = options;
  }

  get configuration(): AgentConfiguration | undefined {
    return this.#configuration;
  }

  configure(configuration: AgentConfiguration): void {
    this.#configuration = configuration;
    this.#configured.resolve();
  }

  /** Serves the port, or closes it. */
  async serve(port: MainMessagePort, context: Readonly<Record<string, string>>): Promise<void> {
    const arrival = this.#admit(port, context);
    this.#arrivals.add(arrival);
    await arrival;
    this.#arrivals.delete(arrival);
  }

  /** Settles once the host of the root is closed, or stays for a page that came back. */
  async release(workspaceRoot: string, generation: number | undefined): Promise<void> {
    await Promise.all(this.#arrivals); // else a page that came first would open what is released here
    await this.#projects.get(realPathOf(workspaceRoot))?.host.release(generation ?? null);
  }

  /** The titles of the chats whose agents work, in all projects. */
  async workingChats(): Promise<string[]> {
    const hosts = [...this.#retired, ...Array.from(this.#projects.values(), ({ host }) => host)];
    return (await Promise.all(hosts.map((host) => host.workingChats()))).flat();
  }

  /**
   * Closes all hosts for good, each once it has saved what is under way. Agents that still work are stopped: the person
   * was asked before, and an answer can take an hour.
   */
  shutdown(): Promise<PromiseSettledResult<void>[]> {
    return this.#end((host) => host.shutdown({ stopsAgents: true }));
  }

  /** Closes all hosts without waiting for any run. */
  dispose(): Promise<PromiseSettledResult<void>[]> {
    return this.#end((host) => host.dispose());
  }

  async #admit(port: MainMessagePort, context: Readonly<Record<string, string>>): Promise<void> {
    const { trustedRoots, authority, log } = this.#options;
    const { workspaceRoot, projectId, attachmentGeneration } = context;
    const refuse = (event: string, detail: unknown, level?: LogLevel) => {
      log(event, detail, level);
      port.close();
    };
    // From here on the root is known by its real path, so that is what has to be trusted.
    const root = workspaceRoot && isAbsolute(workspaceRoot) ? realPathOf(workspaceRoot) : '';
    if (!(await trustedRoots.isTrustedSettled(root))) {
      return refuse('agent-host.untrusted-root', { workspaceRoot });
    }
    if (!this.#configuration) await waitAtMost(configurationMilliseconds, this.#configured.promise);
    if (!this.#configuration) return refuse('agent-host.not-configured', { workspaceRoot });
    if (!projectId) return refuse('agent-host.invalid-project-id', { projectId });
    if (!authority) return refuse('agent-host.no-authority', { workspaceRoot }, 'warn');
    if (this.#isEnding) return port.close();
    const project = { workspaceRoot: root, projectId, authority };
    this.#hostOf(project).connect(port, generationOf(attachmentGeneration));
  }

  #end(close: (host: ProjectHost) => Promise<void>): Promise<PromiseSettledResult<void>[]> {
    this.#isEnding = true;
    const current = Array.from(this.#projects.values(), ({ host }) => host);
    return Promise.allSettled([...this.#retired, ...current].map(close));
  }

  #hostOf(project: Pick<ProjectHostOptions, 'workspaceRoot' | 'projectId' | 'authority'>) {
    const { workspaceRoot, projectId } = project;
    const current = this.#projects.get(workspaceRoot);
    if (current?.projectId === projectId) return current.host;
    // Another project lies in the folder now. Its host opens once that of the former one has ended.
    const formerEnded = current && this.#retire(current.host);
    const host = new ProjectHost(async (admitting) => {
      await formerEnded;
      return openProjectHost({ ...this.#options, ...project }, admitting);
    }, this.#options.log);
    this.#projects.set(workspaceRoot, { projectId, host });
    return host;
  }

  async #retire(host: ProjectHost): Promise<void> {
    this.#retired.add(host);
    try {
      await host.shutdown();
    } catch (error) {
      this.#options.log('project-host.close-failed', { message: messageOf(error) }, 'warn');
    }
    this.#retired.delete(host);
  }
}

function generationOf(text = ''): number | null {
  const generation = /^\d+$/.test(text) ? Number(text) : NaN;
  return Number.isSafeInteger(generation) ? generation : null;
}
