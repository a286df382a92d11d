import { signal } from '@preact/signals';
import { isNotFoundError, isPlainRecord, randomUuid } from '@zorlen/core';
import type { NodeFsProviderClient } from '@zorlen/filesystem/client';
import type { RevisionAnswers } from '@zorlen/revisions/channel';
import { chatFiles, chatsDirectory, type ChatRecord } from '@zorlen/types';
import { connectAgentHost, type AgentChannel } from '../project/agent-channel.ts';
import type { Project } from '../project/project.ts';
import type { ServiceConnection } from '../project/service-connection.ts';
import type { Scope } from '../scope.ts';
import { Chat } from './chat.ts';
import { questionsStoreOf } from './open-questions.ts';

export interface ChatInfo {
  readonly id: string;
  /** Empty until somebody has given the chat a title. */
  readonly title: string;
  /** When something was last said, in milliseconds since the epoch. */
  readonly changedAt: number;
}

const MAX_TITLE_CHARACTERS = 60;
const MOST_ATTEMPTS = 5; // to change a record that others change too
const ROW_END_BYTES = 4096; // a row's time stands near its end, after whatever was said

/** The chats of a project. Their logs belong to the agent's host, and their records to the pages. */
export class ProjectChats {
  /** The latest chat comes first. Undefined until the chats are known. */
  readonly all = signal<readonly ChatInfo[] | undefined>(undefined);
  readonly #project: Project;
  readonly #channel: ServiceConnection<AgentChannel>;

  constructor(project: Project, scope: Scope) {
    this.#project = project;
    this.#channel = connectAgentHost(project, scope);
    scope.own(project.follow(chatsDirectory, () => this.read()));
  }

  /** Follows a chat until the scope ends. Without an id, the chat is new. */
  open(scope: Scope, id?: string): Chat {
    const connect = () => this.#channel.client;
    const questions = questionsStoreOf(this.#project);
    return new Chat(id ?? randomUuid(), connect, scope, { isNew: id === undefined, questions });
  }

  /** Has Qiv's own agent load while somebody writes to it. */
  async prepareAgent(): Promise<void> {
    await (await this.#channel.client).call('prepareAgent', {});
  }

  async read(): Promise<void> {
    const files = await this.#project.files;
    try {
      const folders = await files.readdirEntries(chatsDirectory);
      const chats = await Promise.all(folders.map(({ name }) => this.#look(name)));
      this.all.value = chats.flat().toSorted((a, b) => b.changedAt - a.changedAt);
    } catch (error) {
      if (!isNotFoundError(error)) throw error;
      this.all.value = []; // the first chat makes the folder
    }
  }

  /** Names a chat after its first words, unless it has a name. */
  nameAfter(id: string, words: string): Promise<void> {
    const [line = ''] = words.trim().split('\n');
    const isLong = line.length > MAX_TITLE_CHARACTERS;
    const title = isLong ? `${line.slice(0, MAX_TITLE_CHARACTERS - 1).trimEnd()}…` : line;
    return this.#change(id, (record) =>
      record.title === undefined ? { ...record, title } : record,
    );
  }

  rename(id: string, title: string): Promise<void> {
    return this.#change(id, (record) => ({ ...record, title }));
  }

  /** The branch that the agent works on. Undefined stands for the project folder, whatever lies there. */
  async branchOf(id: string): Promise<string | undefined> {
    const branch = recordIn(await this.#readRecord(id))?.['branch'];
    return typeof branch === 'string' ? branch : undefined;
  }

  async workOn(id: string, branch: string | undefined): Promise<void> {
    const place = branch !== undefined && { branch, checkoutId: await this.#checkoutOf(branch) };
    await this.#change(id, (record) => {
      const { branch: _, checkoutId: _checkout, ...rest } = record;
      return { ...rest, ...place };
    });
  }

  async #checkoutOf(branch: string): Promise<string> {
    const channel = await this.#channel.client;
    const request = { type: 'checkoutOf', branch };
    return (await channel.call('revision', { request })) as RevisionAnswers['checkoutOf'];
  }

  /** Answers the mode that holds now. */
  askPermissions(
    operation: 'chat-mode' | 'set-chat-mode' | 'seed-chat' | 'remove-chat',
    chat: { readonly chatId: string; readonly mode?: string },
  ): Promise<string | undefined> {
    return qivPage.askPermissions({ operation, projectRoot: this.#project.root, ...chat });
  }

  /** The mode that new chats begin with, in all projects. */
  modeOfNewChats(): Promise<string | undefined> {
    return qivPage.askPermissions({ operation: 'default-mode' });
  }

  setModeOfNewChats(mode: string): Promise<string | undefined> {
    return qivPage.askPermissions({ operation: 'set-default-mode', mode });
  }

  /** Deletes a chat for good. Only its record stays, so that no other device brings it back. */
  async delete(id: string): Promise<void> {
    await this.#change(id, () => ({ purged: true }));
    await this.askPermissions('remove-chat', { chatId: id }).catch(() => undefined);
    const files = await this.#project.files;
    const folder = `${chatsDirectory}/${id}`;
    const names = (await files.readdir(folder)).filter((name) => name !== chatFiles.record);
    await files.applyBatch(
      names.map((name) => ({ op: 'delete', path: `${folder}/${name}`, recursive: true })),
    );
    await this.read();
  }

  /** Returns an empty list when the chat was deleted, or has yet to begin. */
  async #look(id: string): Promise<ChatInfo | []> {
    try {
      const [changedAt, bytes] = await Promise.all([this.#lastChangeOf(id), this.#readRecord(id)]);
      const { title, purged } = recordIn(bytes) ?? {};
      return purged || changedAt === undefined
        ? []
        : { id, title: typeof title === 'string' ? title : '', changedAt };
    } catch {
      return [];
    }
  }

  /** Reads the logs of other devices, too: they may have written all of the chat. Undefined for an empty one. */
  async #lastChangeOf(id: string): Promise<number | undefined> {
    const files = await this.#project.files;
    const segments = `${chatsDirectory}/${id}/${chatFiles.segments}`;
    const names = await files.readdir(segments).catch(() => []);
    const logs = [logOf(id), ...names.map((name) => `${segments}/${name}`)];
    const times = (await Promise.all(logs.map((log) => lastRowTime(files, log)))).flat();
    return times.length > 0 ? Math.max(...times) : undefined;
  }

  async #readRecord(id: string): Promise<Uint8Array | null> {
    try {
      return await (await this.#project.files).readFile(recordOf(id));
    } catch (error) {
      if (isNotFoundError(error)) return null;
      throw error;
    }
  }

  async #change(id: string, change: (record: ChatRecord) => ChatRecord): Promise<void> {
    const files = await this.#project.files;
    const path = recordOf(id);
    for (let attempt = 1; ; attempt += 1) {
      const bytes = await this.#readRecord(id);
      const before = recordIn(bytes);
      if (!before) throw new Error(`${path} isn’t a JSON object, so it is left as it is.`);
      const after = change(before);
      if (after === before) return;
      const data = new TextEncoder().encode(`${JSON.stringify(after, null, 2)}\n`);
      const preconditions = [{ path, expected: bytes }];
      const { status } = await files.writeFileChecked({ path, data, preconditions });
      if (status !== 'conflict') break;
      if (attempt === MOST_ATTEMPTS) throw new Error('Another program keeps changing this chat.');
    }
    await this.read(); // changes below the folder of chats aren't heard of
  }
}

const recordOf = (id: string) => `${chatsDirectory}/${id}/${chatFiles.record}`;
const logOf = (id: string) => `${chatsDirectory}/${id}/${chatFiles.log}`;

/**
 * When a log got its last row. The file itself is younger where it came with a backup, or with a copy that keeps no dates.
 * Empty for a log without rows.
 */
async function lastRowTime(
  files: Pick<NodeFsProviderClient, 'readFileStream' | 'stat'>,
  path: string,
): Promise<number | []> {
  const { size, mtimeMs } = await files.stat(path).catch(() => ({ size: 0, mtimeMs: 0 }));
  if (size === 0) return [];
  const end = files.readFileStream(path, { position: Math.max(0, size - ROW_END_BYTES) });
  const text = await new Response(end).text().catch(() => '');
  const time = Date.parse([...text.matchAll(/"recordedAt":"([^"]+)"/g)].at(-1)?.[1] ?? '');
  return Number.isNaN(time) ? mtimeMs : time;
}

/** Returns undefined when the bytes are no record. */
function recordIn(bytes: Uint8Array | null): ChatRecord | undefined {
  if (!bytes) return {};
  try {
    const record: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isPlainRecord(record) ? record : undefined;
  } catch {
    return undefined;
  }
}
