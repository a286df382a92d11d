/*
 * Turns an agent's updates about its tool calls into chat rows: an input row when a call is first
 * heard of and an output row once it has completed or failed. Updates are queued on the turn's
 * rows, opened or merged in a shared map of calls, and then checked for a result. The permission
 * path looks up the same map to fill the prompt, and keeps a lasting answer for the later output
 * row. At the end of a turn, commands still running must be told of before the remaining calls are
 * finished, since finishing empties the map.
 */
import { isAbsolute } from 'node:path';
import type { ToolCallUpdate } from '@agentclientprotocol/sdk';
import type { ToolInputMessage, ToolOutputMessage } from '@zorlen/agent-host/contract';
import { agentToolNamed } from '@zorlen/chat/contract';
import { isEqual, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { ToldEdit } from '@zorlen/types';
import type { Dialect, PermissionHandle } from '../dialects/dialect.ts';
import type { AnswerText, LiveEventBody } from './answer-text.ts';
import { externalMetadata, qivMcpMetadata } from './metadata.ts';
import { redactPermissionMetadata } from './permission-payload.ts';
import {
  mcpResult,
  normalizedQivMcpCall,
  withoutDuplicateMcpContent,
  type CallFacts,
  type QivMcpCall,
} from './qiv-mcp-call.ts';
import { callFacts, callResult, relativePathOf, toJson } from './tool-facts.ts';
import type { TurnRows } from './turn-rows.ts';

export interface ToolCallsOptions {
  readonly agentId: string;
  readonly dialect: Dialect;
  /** The name under which the agent knows Qiv's own server. Absent when it has none. */
  readonly qivMcpServerName?: string | undefined;
  readonly cwd: string;
  readonly rows: TurnRows;
  readonly text: AnswerText;
  readonly publishLive: (event: LiveEventBody) => void;
  /** Hears which files of the folder a call has changed, and how. */
  readonly noteChanges: (paths: readonly string[], edits: readonly ToldEdit[]) => void;
  readonly createId: () => string;
  readonly now: () => number;
}

/**
 * The payload has an open shape. Its toolCall leads to the open call and its
 * providerPermission.options to the chosen option; other keys are passed on with the prompt.
 */
export interface PermissionPrompt {
  readonly prompt: string;
  readonly payload: JsonObject;
}

export interface PermissionResolution {
  readonly interruptId: string;
  readonly outcome: 'approved' | 'denied' | 'cancelled';
  readonly optionId?: string;
}

/**
 * The name, the chat's id and the Qiv call are settled when the call begins. The other fields
 * follow later updates, so rows written afterwards keep the same identity.
 */
interface OpenToolCall {
  readonly toolName: string;
  /** The chat's own id of the call. */
  readonly callId: string;
  readonly qivMcp: QivMcpCall | undefined;
  /**
   * All updates so far merged into one, with paths and title as the agent gave them. The facts are
   * rebuilt from this and not from earlier facts, so file names are not appended to a title twice.
   */
  update: ToolCallUpdate;
  facts: CallFacts;
  input: JsonValue;
  inputMessage: ToolInputMessage;
  /**
   * Stays absent until a result has been written, which is how leaveCommands and finish recognise
   * a call without one.
   */
  output?: ToolOutputMessage;
}

/** A lasting answer of the person, of which the agent can be asked whether it has kept it. */
interface LastingAnswer {
  readonly interruptId: string;
  readonly handle: PermissionHandle;
}

/**
 * Limits both the input summary in a prompt and the tail of running output from which the last
 * line is taken.
 */
const PROMPT_CHARACTERS = 500;

/** Writes the calls of an agent's tools: what each is given, what the person decides on it, and what came of it. */
export function createToolCalls(options: ToolCallsOptions) {
  const { agentId, dialect, qivMcpServerName, rows, text, createId } = options;
  const calls = new Map<string, OpenToolCall>();
  const lastingAnswers = new Map<string, LastingAnswer>();
  const asked = new Set<string>();
  /** Calls that were asked about more than once, so that nobody knows which answer was kept. */
  const askedAgain = new Set<string>();

  // Paths are shortened first, so that the file names which titleOf may append are the short ones.
  const factsOf = (update: ToolCallUpdate): CallFacts => {
    const facts = withShortPaths(callFacts(update, dialect.metadataKey), options.cwd);
    return { ...facts, ...titleOf(facts) };
  };

  const metadataOf = (qivMcp: QivMcpCall | undefined) =>
    qivMcp ? qivMcpMetadata(agentId) : externalMetadata(agentId);

  const inputMessageOf = (
    id: string,
    { toolName, callId, input, qivMcp, facts }: Omit<OpenToolCall, 'inputMessage' | 'update'>,
  ): ToolInputMessage => ({
    id,
    role: 'tool-input',
    toolCallId: callId,
    toolName,
    call: withoutDuplicateMcpContent(facts, qivMcp),
    content: input,
    metadata: { ...metadataOf(qivMcp), timestamp: options.now() },
  });

  // Opens a call and writes its input row. It enters the map after the write, so a call whose row
  // could not be written is not taken for a known one.
  const begin = async (update: ToolCallUpdate): Promise<OpenToolCall> => {
    await text.flush();
    const facts = factsOf(update);
    const qivMcp = normalizedQivMcpCall(update, qivMcpServerName, dialect);
    const shownName = qivMcp?.toolName ?? facts.nativeName ?? facts.title;
    // An empty name falls back to 'tool', so a call has a name that promptFor can use as its last
    // resort.
    const toolName = typeof shownName === 'string' && shownName ? shownName : 'tool';
    const input = inputOf(update, qivMcp);
    const call = { update, facts, qivMcp, toolName, callId: createId(), input };
    const inputMessage = inputMessageOf(createId(), call);
    await rows.write(inputMessage);
    const open: OpenToolCall = { ...call, inputMessage };
    calls.set(update.toolCallId, open);
    return open;
  };

  // Merges an update into an open call and rewrites the input row under its old message id when
  // the input or title has changed.
  const goOn = async (open: OpenToolCall, update: ToolCallUpdate): Promise<void> => {
    // Missing and null fields must not wipe out what is known: after { title: 'Read' }, an update
    // with just status 'completed' leaves the title 'Read' in place.
    const given = Object.entries(update).filter(
      ([, value]) => value !== undefined && value !== null,
    );
    open.update = { ...open.update, ...Object.fromEntries(given) };
    open.facts = factsOf(open.update);
    // Some agents begin a call before they know what it is given.
    const input = inputOf(open.update, open.qivMcp);
    // Status changes and new output alone don't rewrite the input row; they are left to
    // writeResult.
    const isNews =
      !isEqual(input, open.input) || open.facts.title !== open.inputMessage.call?.title;
    if (!isNews) return;
    await text.flush();
    open.input = input;
    open.inputMessage = inputMessageOf(open.inputMessage.id, open);
    await rows.write(open.inputMessage);
  };

  // Publishes a live event while the call runs, and writes the output row when it has completed or
  // failed.
  const writeResult = async (open: OpenToolCall): Promise<void> => {
    const { update, facts, callId, toolName, qivMcp } = open;
    const { status, rawOutput } = update;
    const isFailed = status === 'failed';
    const ownResult = qivMcp && mcpResult(rawOutput ?? toolContentOf(update), isFailed);
    const content = ownResult?.content ?? callResult(facts, rawOutput, options.cwd);
    const isError = ownResult?.isError ?? isFailed;
    if (status !== 'completed' && !isFailed) {
      // A call that has printed nothing yet gives an empty result, which is not worth an event.
      if (content === '') return;
      const output = typeof content === 'string' ? { message: lastLineOf(content) } : content;
      options.publishLive({
        type: 'tool-output-update',
        messageId: open.inputMessage.id,
        contentIndex: 0,
        toolCallId: callId,
        toolName,
        output,
        isError: false,
      });
      return;
    }
    // A failed edit is taken to have changed nothing. Paths outside the folder are dropped here,
    // and so are their edits below.
    const changed = isFailed ? [] : changedPathsOf(facts).filter(isInFolder);
    if (changed.length > 0) {
      const edits = editsIn(facts).filter(({ path }) => changed.includes(path));
      options.noteChanges(changed, edits);
    }
    // Asked at the time of the result and not of the answer. Without a lasting answer persisted
    // stays undefined, and the row gets no permission entry.
    const answer = lastingAnswers.get(update.toolCallId);
    const persisted = await answer?.handle.isPersisted();
    // A repeated result reuses the id of the first, so it replaces that row instead of adding a
    // second. No timestamp is added, as it would make equal results differ in the comparison
    // below.
    const output: ToolOutputMessage = {
      id: open.output?.id ?? createId(),
      role: 'tool-output',
      toolCallId: callId,
      toolName,
      content,
      isError,
      call: {
        ...withoutDuplicateMcpContent(withoutContent(facts), qivMcp, rawOutput),
        ...(persisted !== undefined && {
          permission: { interruptId: answer!.interruptId, persisted },
        }),
      },
      metadata: metadataOf(qivMcp),
    };
    if (open.output && isEqual(open.output, output)) return;
    await text.flush();
    await rows.write(output);
    open.output = output;
  };

  return {
    // One update can both open and close a call: a first update with status 'completed' writes the
    // input row and then the output row.
    take(update: ToolCallUpdate): void {
      rows.inBackground(async () => {
        const known = calls.get(update.toolCallId);
        if (known) await goOn(known, update);
        await writeResult(known ?? (await begin(update)));
      });
    },

    /** Has the person asked about a call, with all that is known of it. */
    async approve(
      request: PermissionPrompt,
      ask: (request: PermissionPrompt) => Promise<PermissionResolution>,
      handle?: PermissionHandle,
    ): Promise<PermissionResolution> {
      const { toolCall } = request.payload;
      const told = isPlainRecord(toolCall) ? toolCall.toolCallId : undefined;
      const id = typeof told === 'string' ? told : undefined;
      // The lookup waits its turn on the rows, so that a call reported just before the request is
      // already in the map.
      const open = await rows.enqueue(async () => {
        await text.flush();
        if (id === undefined) return undefined;
        // A second question about the same call drops the first answer and bars later ones. If 't'
        // is asked about twice, its output row says nothing about persistence, even when both
        // answers were lasting.
        if (asked.has(id)) askedAgain.add(id);
        asked.add(id);
        lastingAnswers.delete(id);
        return calls.get(id);
      });
      // Some agents ask before each tool of a server, also where Qiv only tells of the project's models.
      const ownTool = open?.qivMcp && agentToolNamed(open.qivMcp.toolName);
      // Approves without asking the person. This needs an open call recognised as Qiv's own; a
      // request that names no known call goes on to the person unchanged.
      if (ownTool?.needsNoYes) return { interruptId: '', outcome: 'approved' };
      const resolution = await ask(open ? promptFor(request, open, options.cwd) : request);
      const { interruptId } = resolution;
      const isLasting = isLastingChoice(request.payload, resolution);
      // Looked up again after the wait for the person, because another question about this call
      // may have come in meanwhile.
      if (handle && isLasting && id !== undefined && !askedAgain.has(id)) {
        lastingAnswers.set(id, { interruptId, handle });
      }
      return resolution;
    },

    /** Tells of commands that go on when the agent is done, such as a server. */
    async leaveCommands(): Promise<void> {
      for (const open of calls.values()) {
        const { output, facts, inputMessage, callId, toolName, update, qivMcp } = open;
        // Leaves alone calls that have a result, that are no commands, or whose last known status
        // is not in progress.
        if (output || facts.kind !== 'execute' || update.status !== 'in_progress') continue;
        const title = `${String(facts.title)} (still ran when the agent was done)`;
        // Replaces the input row under its own id. The empty output row that follows keeps the
        // chat from showing the command as interrupted.
        await rows.write({ ...inputMessage, call: { ...facts, title } });
        await rows.write({
          id: createId(),
          role: 'tool-output',
          toolCallId: callId,
          toolName,
          content: '',
          isError: false,
          metadata: metadataOf(qivMcp),
        } satisfies ToolOutputMessage);
        // Without this, finish would write the input row again with the plain title and lose the
        // note.
        calls.delete(update.toolCallId);
      }
    },

    /** Writes what is known of calls that the agent has left without a result. */
    async finish(): Promise<void> {
      // Calls leave the map one by one, after their write, so a retry after a failed write goes on
      // with those that remain.
      for (const [id, { output, inputMessage, facts }] of calls) {
        if (!output) await rows.write({ ...inputMessage, call: facts });
        calls.delete(id);
      }
    },
  };
}

/** Names files as the project does. Files outside of it keep their whole paths. */
function withShortPaths<Facts extends JsonObject>(facts: Facts, cwd: string): Facts {
  const named = { ...facts, ...withShortTitle(facts, cwd) };
  if (!Array.isArray(facts.content)) return named;
  const content = facts.content.map((item) =>
    isPlainRecord(item) && item.type === 'diff' && typeof item.path === 'string'
      ? { ...(item as JsonObject), path: relativePathOf(item.path, cwd) }
      : item,
  );
  return { ...named, content };
}

/** The end of a whole path, which tells the file, has no room in the chat. Commands are shown as they run. */
function withShortTitle({ title, kind, locations }: JsonObject, cwd: string): { title?: string } {
  // A command stays as it is, because a shortened path would no longer show what is really run.
  if (typeof title !== 'string' || kind === 'execute' || !Array.isArray(locations)) return {};
  const paths = locations.flatMap((one) =>
    isPlainRecord(one) && typeof one.path === 'string' ? one.path : [],
  );
  // The folder itself has an empty relative path, so its whole path is kept. The replacement is a
  // function because replaceAll would read a "$&" in a replacement string as a pattern.
  const short = paths.reduce(
    (text, path) => text.replaceAll(path, () => relativePathOf(path, cwd) || path),
    title,
  );
  return { title: short };
}

/** The title of an edit, with the files that it changes where it doesn't name them. */
function titleOf(facts: CallFacts): { readonly title?: string } {
  const { title } = facts;
  const files = changedPathsOf(facts);
  // One file name found in the title is enough to leave it alone. "Editing files" names none, so
  // with plate.ts it becomes "Editing files: plate.ts".
  const isNamed = files.some((path) => String(title).includes(path.split('/').at(-1)!));
  if (typeof title !== 'string' || files.length === 0 || isNamed) return {};
  return { title: `${title}: ${files.join(', ')}` };
}

/**
 * A file with several diffs is listed once, at its first place, while editsIn keeps each of the
 * diffs.
 */
function changedPathsOf(facts: CallFacts): string[] {
  return [...new Set(editsIn(facts).map(({ path }) => path))];
}

function editsIn({ content }: CallFacts): ToldEdit[] {
  const changes = (Array.isArray(content) ? content : []).filter(isPlainRecord);
  // A null before marks a file without an old text, such as a new one, and differs from an empty
  // string, which is an old text without characters.
  return changes.flatMap(({ type, path, oldText, newText }) =>
    type === 'diff' && typeof path === 'string'
      ? { path, before: typeof oldText === 'string' ? oldText : null, after: String(newText ?? '') }
      : [],
  );
}

/** Whether a path that was made short names something in the folder, and not the folder itself. */
function isInFolder(path: string): boolean {
  return path !== '' && !isAbsolute(path) && !path.startsWith('..');
}

/**
 * Arguments of a Qiv call come first, then the raw input. With neither, the title stands in, so a
 * bare "Read" call has the input { title: 'Read' }.
 */
function inputOf(update: ToolCallUpdate, qivMcp: QivMcpCall | undefined): JsonValue {
  if (qivMcp?.arguments) return qivMcp.arguments;
  const { rawInput, title } = update;
  return toJson(rawInput ?? { title: title ?? '' });
}

function toolContentOf({ content }: ToolCallUpdate): unknown {
  return content?.map((item) => (item.type === 'content' ? item.content : item));
}

/** Leaves out the content, which stands in the result already. */
function withoutContent(facts: CallFacts): CallFacts {
  const { content: _, ...others } = facts;
  return others as CallFacts;
}

/**
 * Cuts before it splits, so a very long last line shows just its final 500 characters. "a\nb\n"
 * gives "b", as the trailing break is trimmed first.
 */
function lastLineOf(text: string): string {
  return text.trimEnd().slice(-PROMPT_CHARACTERS).split('\n').at(-1)!;
}

function promptFor(
  { payload }: PermissionPrompt,
  { facts, toolName, input, qivMcp }: OpenToolCall,
  cwd: string,
): PermissionPrompt {
  const toolCall = isPlainRecord(payload.toolCall) ? payload.toolCall : {};
  // The request's own title wins over the one gathered from updates.
  const titles = [toolCall.title, facts.title, toolName];
  const title = titles.find((one) => typeof one === 'string' && one !== '') as string;
  // The working folder is left out where it is the project's: { command: 'ls', cwd: '/project' }
  // is shown as { command: 'ls' } there, and in full for another folder.
  const { cwd: folder, ...given } = isPlainRecord(input) ? (input as JsonObject) : {};
  const shown = redactPermissionMetadata(folder === cwd ? given : input);
  // May end in the middle of a value, so it is for reading. The payload carries the input uncut.
  const summary = JSON.stringify(shown).slice(0, PROMPT_CHARACTERS);
  return {
    prompt: shown === null ? `Allow ${title}?` : `Allow ${title} with ${summary}?`,
    payload: redactPermissionMetadata({
      ...payload,
      toolCall: withShortPaths({ ...facts, ...toolCall, title } as JsonObject, cwd),
      input: shown,
      ...(qivMcp && { ownTool: toolName }),
    }) as JsonObject,
  };
}

/** Whether the agent should remember the person's answer. */
function isLastingChoice(
  { providerPermission }: JsonObject,
  { outcome, optionId }: PermissionResolution,
): boolean {
  // The scope is read from the offered option with the chosen id, since the resolution itself
  // carries just that id. Without such an option, or with another outcome than approval, the
  // answer is not lasting.
  const options = isPlainRecord(providerPermission) ? providerPermission.options : undefined;
  const chosen =
    Array.isArray(options) &&
    options.find((option) => isPlainRecord(option) && option.optionId === optionId);
  return outcome === 'approved' && isPlainRecord(chosen) && chosen.requestedScope === 'persistent';
}
