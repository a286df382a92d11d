import { signal } from '@preact/signals';
import { isPlainRecord } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { showEnd, showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { connectAgentHost, type AgentChannel } from './agent-channel.ts';
import type { Project } from './project.ts';
import type { ServiceConnection } from './service-connection.ts';

const MOST_REASONS = 3; // more would fill the window

/** The packages that a project's models import. */
export class ProjectPackages {
  readonly isInstalling = signal(false);
  readonly #channel: ServiceConnection<AgentChannel>;
  #takeFailureBack = (): void => undefined;

  constructor(project: Project, scope: Scope) {
    this.#channel = connectAgentHost(project, scope);
  }

  /** Installs all that the project declares, and adds the package of the issue if it doesn't. Models build anew then. */
  async install(issue: KernelIssue): Promise<void> {
    const name = packageIssueOf(issue)?.['name'];
    this.isInstalling.value = true;
    this.#takeFailureBack();
    try {
      const channel = await this.#channel.client;
      const add = typeof name === 'string' ? [name] : [];
      const answer = await channel.call('installPackages', { add });
      if (answer.success) return;
      const reasons = (answer.issues ?? []).slice(0, MOST_REASONS).map(({ message }) => message);
      this.#takeFailureBack = showEnd([answer.message, ...reasons].join(' '));
    } catch (error) {
      this.#takeFailureBack = showEnd(`The packages weren’t installed. ${reasonOf(error)}`);
    } finally {
      this.isInstalling.value = false;
    }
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
