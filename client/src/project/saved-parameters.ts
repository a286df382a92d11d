import { randomUuid } from '@zorlen/core';
import { agentProtocol, type EntryReport } from '@zorlen/desktop-services-host/agent-channel';
import type { ParameterOperation } from '@zorlen/parameters';
import { createChannelClient, wrapMessagePort, type ChannelClient } from '@zorlen/rpc';
import { reasonOf } from '../reason-of.ts';
import { keepProjectId } from './project-id.ts';
import type { Project } from './project.ts';
import { ServiceConnection } from './service-connection.ts';

type Channel = ChannelClient<typeof agentProtocol>;

/** Has the values of a project's models saved, by the one service that edits them. */
export class SavedParameters {
  readonly #project: Project;
  readonly #channel: ServiceConnection<Channel>;
  /** Settles with the reason why a change isn't saved, or with nothing; by request. */
  readonly #saves = new Map<string, PromiseWithResolvers<string | undefined>>();

  constructor(project: Project) {
    this.#project = project;
    this.#channel = new ServiceConnection({
      connect: () => this.#requestPort(),
      clientOf: (port) => this.#openChannel(port),
    });
    qivPage.onQuiesce(async () => {
      const problems = await Promise.all(
        Array.from(this.#saves.values(), ({ promise }) => promise),
      );
      return problems.some((problem) => problem !== undefined);
    });
  }

  get isSaving(): boolean {
    return this.#saves.size > 0;
  }

  /** Answers with the reason why the change isn't saved, or with nothing. */
  async save(entry: string, operation: ParameterOperation): Promise<string | undefined> {
    const requestId = randomUuid();
    const save = Promise.withResolvers<string | undefined>();
    this.#saves.set(requestId, save);
    qivPage.holdWindow(true);
    try {
      const channel = await this.#channel.client;
      const event = { type: 'submit', request: { requestId, operation } } as const;
      await channel.call('request', { entry, event });
    } catch (error) {
      save.resolve(reasonOf(error));
    }
    const problem = await save.promise;
    this.#saves.delete(requestId);
    qivPage.holdWindow(this.isSaving);
    return problem;
  }

  async #requestPort(): Promise<MessagePort> {
    const workspaceRoot = this.#project.root;
    // Written first: pages that told other ids would end each other's services.
    const projectId = await keepProjectId(this.#project);
    await qivPage.attachAgentHost({ workspaceRoot, projectId, attachmentId: randomUuid() });
    const context = { workspaceRoot, projectId, computeMode: 'durable' };
    return qivPage.connectService('agentHost', context);
  }

  #openChannel(port: MessagePort): Channel {
    const channel = createChannelClient({
      port: wrapMessagePort(port),
      protocolSchemas: agentProtocol,
    });
    void this.#hear(channel);
    return channel;
  }

  async #hear(channel: Channel): Promise<void> {
    try {
      for await (const { event } of channel.listen('events', undefined)) this.#settle(event);
    } catch {
      // The services have ended. The next save finds them started again.
    }
    for (const { resolve } of this.#saves.values()) resolve('Qiv’s services had to start again.');
  }

  #settle(event: EntryReport['event']): void {
    if (event.type === 'settled' || event.type === 'command-rejected') {
      const { outcome } = event;
      const problem = outcome.status === 'committed' ? undefined : reasonOf(outcome.message);
      this.#saves.get(outcome.requestId)?.resolve(problem);
    } else if (event.type === 'cancelled') {
      const save = this.#saves.get(event.requestId);
      const latest = Array.from(this.#saves.values()).at(-1);
      // It has given way to a later change, and is saved with that one.
      save?.resolve(save === latest ? 'The project is closing.' : latest?.promise);
    }
  }
}
