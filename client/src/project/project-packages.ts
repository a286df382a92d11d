import { computed, signal } from '@preact/signals';
import { isPlainRecord } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { showEnd, showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import { Scope } from '../scope.ts';
import { connectAgentHost, type AgentChannel } from './agent-channel.ts';
import { Project } from './project.ts';
import type { ServiceConnection } from './service-connection.ts';
import { shownProject } from './shown-project.ts';

const MOST_REASONS = 3; // more would fill the window

/** The folders in which packages are being installed. */
const installing = signal<ReadonlySet<string>>(new Set());

/** Take back what was told of each folder's last installation, if it failed. */
const failures = new Map<string, () => void>();

/** The packages that a project's models import. */
export class ProjectPackages {
  /** Also if that began before the project was closed and opened again. */
  readonly isInstalling = computed(() => installing.value.has(this.#project.root));
  readonly #project: Project;
  readonly #channel: ServiceConnection<AgentChannel>;

  constructor(project: Project, scope: Scope) {
    this.#project = project;
    this.#channel = connectAgentHost(project, scope);
  }

  /**
   * Installs all that the project declares, and adds the package of the issue if it doesn't. Models build anew then. It goes
   * on when another project is opened.
   */
  async install(issue: KernelIssue): Promise<void> {
    const name = packageIssueOf(issue)?.['name'];
    const { root } = this.#project;
    installing.value = new Set([...installing.value, root]);
    failures.get(root)?.();
    const scope = new Scope();
    try {
      const channel = await connectAgentHost(new Project(root, scope), scope).client;
      const add = typeof name === 'string' ? [name] : [];
      const answer = await channel.call('installPackages', { add });
      if (answer.success) return;
      const reasons = (answer.issues ?? []).slice(0, MOST_REASONS).map(({ message }) => message);
      this.#tellFailure([answer.message, ...reasons].join(' '));
    } catch (error) {
      this.#tellFailure(`The packages weren’t installed. ${reasonOf(error)}`);
    } finally {
      scope.close();
      installing.value = new Set([...installing.value].filter((folder) => folder !== root));
    }
  }

  #tellFailure(words: string): void {
    const { root, name } = this.#project;
    const isShown = shownProject.value?.root === root;
    failures.set(root, showEnd(isShown ? words : `${name}: ${words}`));
  }

  /** Lets the project's models load code from there, as from "https://example.com". Returns false after a failure, which is told. */
  async allowCode(origin: string): Promise<boolean> {
    try {
      await (await this.#channel.client).call('allowCode', { origin });
      return true;
    } catch (error) {
      showNotice(`${new URL(origin).host} wasn’t allowed. ${reasonOf(error)}`);
      return false;
    }
  }
}

/** What is wrong with a package that a model imports, if that is the issue. Installing packages settles it. */
export function packageIssueOf({ details }: KernelIssue): Record<string, unknown> | undefined {
  const found = details?.['package'];
  return isPlainRecord(found) ? found : undefined;
}
