// What the runs of a chat did, read from its log alone. Reports on agents are made of it.

import { agentToolNamed, toolNames } from '@zorlen/chat/contract';
import { CodedError, isPlainRecord, type JsonValue } from '@zorlen/core';
import { classifyLogRow } from '../contract/classify.ts';
import { isClearedContent } from '../contract/cleared-results.ts';
import { keyOf } from '../contract/ledger.ts';
import type { ProviderMessage, ToolOutputMessage } from '../contract/messages.ts';
import { admissionOf } from '../contract/project-row.ts';
import type {
  ApprovalOutcome,
  ChatLogRow,
  ChatLogRowOf,
  FailureDetail,
  RowKey,
} from '../contract/rows.ts';
import { isPersonsMessage, outsideAgentMarkOf } from '../contract/whose-words.ts';
import type { BatchAnswer, BatchRequest } from './batch.ts';
import { checkOf, type ObservedCheck } from './observed-checks.ts';

/** The facts of one run. All times are in milliseconds since the epoch. */
export interface ObservedTurn {
  readonly chatId: string;
  readonly runId: string;
  /**
   * Undefined when neither an admission nor a committed history projection has named the turn.
   */
  readonly turnId: string | undefined;
  readonly isOutsideAgent: boolean;
  /**
   * "unknown" stands for a run with no ending in the log, such as one that is still running or
   * paused.
   */
  readonly termination: 'completed' | 'failed' | 'cancelled' | 'unknown';
  /** The revision on which the turn began. */
  readonly revision?: string;
  /** The model calls that an account paid for. */
  readonly invocations: readonly ObservedInvocation[];
  readonly tools: readonly ObservedTool[];
  /** How the history was changed, other than by what was said. */
  readonly transformations: readonly ObservedTransformation[];
  /** What the run waited for. An interval that lasts has no end. */
  readonly intervals: readonly ObservedInterval[];
  /**
   * Absent while the termination is "unknown". The final state itself is told by termination, not
   * here.
   */
  readonly ending?: ObservedEnding;
  /** The revision as which the turn was saved. */
  readonly finalRevision?: string;
  /** The kernel that built the last model which the run has evaluated. */
  readonly kernel?: string;
  /**
   * Counts distinct paths, and is told even when the paths themselves are left out.
   */
  readonly filesChanged: number;
  /** How many turns the chat had before this one. */
  readonly priorTurns: number;
  readonly content?: {
    readonly prompt: ProviderMessage['content'] | undefined;
    readonly reply: ProviderMessage['content'] | undefined;
    readonly changedPaths: readonly string[];
  };
  /**
   * The latest time among the rows in sources, or 0 when no row told anything.
   */
  readonly lastFactAt: number;
  /** The rows that tell all this. */
  readonly sources: readonly RowKey[];
}

export interface ObservedInvocation {
  readonly attemptId: string;
  readonly purpose: string;
  readonly modelId: string;
  readonly startedAt: number;
  readonly settledAt?: number;
  /** "voided": it was not paid for after all. */
  readonly status?: 'voided' | 'terminal';
}

export interface ObservedTool {
  readonly call: string;
  /** The row that began it. */
  readonly source: RowKey;
  readonly toolName: string;
  /**
   * The time of the tool's input, or that of its output when no input was seen before it.
   */
  readonly startedAt: number;
  readonly settledAt?: number;
  readonly output?: { readonly isError: boolean };
  readonly check?: ObservedCheck;
  readonly arguments?: JsonValue;
  readonly result?: JsonValue;
}

export interface ObservedTransformation {
  readonly kind: 'rewind' | 'clearing' | 'compaction';
  readonly at: number;
}

export type ObservedInterval = {
  readonly start: number;
  readonly end?: number;
} & (
  | { readonly phase: 'admission' }
  | {
      readonly phase: 'approval';
      readonly interruptId: string;
      /** Absent where the run ended without an answer. */
      readonly outcome?: ApprovalOutcome;
    }
);

export interface ObservedEnding {
  readonly source: RowKey;
  readonly at: number;
  readonly failure?: FailureDetail;
}

export interface ObservationOptions {
  /** Whether to tell what was said, too, and what the tools were called with and answered. */
  readonly content?: boolean;
}

export type ReadPage = (
  request: BatchRequest & { readonly chatId: string },
) => Promise<BatchAnswer>;

const ownPageLimit = 2000; // rows
const ownPageBytes = 4 * 1024 * 1024;

/**
 * Reads the chat from cursor 0, folds its known rows into one draft per run, and settles the
 * drafts after the last page. Rows must come in log order, since some facts keep the first value
 * seen and others the last. A refused page throws, so no partial answer gets out.
 */
export async function observeOwnTurns(
  read: ReadPage,
  chatId: string,
  { content = false }: ObservationOptions = {},
): Promise<{
  readonly runs: readonly ObservedTurn[];
  /** Whether the log has rows of that time of leadership. */
  readonly ownsEpoch: (leaderEpoch: string) => boolean;
}> {
  const runs = new Map<string, Draft>();
  const epochs = new Set<string>();
  let cursor = 0;
  while (true) {
    const request = { chatId, cursor, limit: ownPageLimit, maxBytes: ownPageBytes };
    const page = await read(request);
    if (page.status === 'refused') {
      throw new CodedError('CHAT_UNREADABLE', `Chat ${chatId} can’t be read: ${page.reason}.`);
    }
    for (const event of page.events) {
      // Noted before the row is classified, so that a row which isn't known still counts for
      // ownsEpoch.
      epochs.add(event.leaderEpoch);
      const classified = classifyLogRow(event);
      if (classified.kind === 'known') takeRow(runs, chatId, classified.row);
    }
    cursor = page.nextCursor;
    // The test for an empty page keeps the loop from asking for the same cursor forever when a
    // page brings nothing before the end.
    if (page.events.length === 0 || cursor >= page.endCursor) break;
  }
  return {
    runs: Array.from(runs.values(), (draft, priorTurns) => settle(draft, priorTurns, content)),
    ownsEpoch: (leaderEpoch) => epochs.has(leaderEpoch),
  };
}

type Mutable<Facts> = { -readonly [Field in keyof Facts]: Facts[Field] };
type ToolDraft = Mutable<ObservedTool>;

/**
 * What is gathered about a run while its rows go by. The handlers below change it in place, and
 * settle turns it into the facts that are given out.
 */
interface Draft {
  readonly chatId: string;
  readonly runId: string;
  turnId?: string;
  isOutsideAgent: boolean;
  ending?: ObservedEnding & { readonly state: ObservedTurn['termination'] };
  revision?: string;
  finalRevision?: string;
  kernel?: string;
  readonly invocations: Mutable<ObservedInvocation>[];
  /** The tools' work by call. */
  readonly tools: Map<string, ToolDraft>;
  readonly transformations: ObservedTransformation[];
  readonly closed: ObservedInterval[];
  /**
   * Set only while the admission waits; the next lifecycle row of another state moves it into
   * closed.
   */
  admittedAt?: number;
  /** Since when each question waits. */
  readonly approvals: Map<string, number>;
  readonly changedPaths: Set<string>;
  prompt?: ProviderMessage['content'];
  reply?: ProviderMessage['content'];
  lastFactAt: number;
  readonly sources: RowKey[];
}

/**
 * The draft is made at a run's first known row, even if that row tells nothing, and this fixes the
 * run's place among the turns.
 */
export function draftFor(runs: Map<string, Draft>, chatId: string, runId: string): Draft {
  return runs.getOrInsertComputed(runId, () => ({
    chatId,
    runId,
    isOutsideAgent: false,
    invocations: [],
    tools: new Map(),
    transformations: [],
    closed: [],
    approvals: new Map(),
    changedPaths: new Set(),
    lastFactAt: 0,
    sources: [],
  }));
}

function takeRow(runs: Map<string, Draft>, chatId: string, row: ChatLogRow): void {
  const draft = draftFor(runs, chatId, row.runId);
  const at = Date.parse(row.recordedAt);
  // Rows that told nothing move neither lastFactAt nor the sources.
  if (!takeFact(draft, row, at)) return;
  draft.lastFactAt = Math.max(draft.lastFactAt, at);
  draft.sources.push(keyOf(row));
}

/** Whether the row told anything. */
function takeFact(draft: Draft, row: ChatLogRow, at: number): boolean {
  switch (row.type) {
    case 'run.lifecycle':
      takeLifecycle(draft, row, at);
      return true;
    case 'interrupt.recorded': {
      if (row.phase === 'requested') draft.approvals.set(row.interruptId, at);
      else closeApproval(draft, row.interruptId, at, row.payload.outcome);
      return true;
    }
    case 'model.invocation-prepared': {
      const { attemptId, purpose, modelId } = row;
      draft.invocations.push({ attemptId, purpose, modelId, startedAt: at });
      return true;
    }
    case 'model.invocation-settled': {
      // A settlement whose preparation was not seen in this run tells nothing, and its row is no
      // source.
      const invocation = draft.invocations.find(({ attemptId }) => attemptId === row.attemptId);
      if (invocation) Object.assign(invocation, { settledAt: at, status: row.status });
      return invocation !== undefined;
    }
    case 'turn.finalized':
      // A later row without a revision leaves the earlier one standing, while changed paths add up
      // over the rows.
      if (row.revisionId !== undefined) draft.finalRevision = row.revisionId;
      for (const path of row.changedPaths) draft.changedPaths.add(path);
      return true;
    case 'turn.history-projection-committed':
      draft.turnId ??= row.message.id;
      readContent(draft, row.message);
      return true;
    case 'message.appended':
      return takeMessage(draft, row.message, row, at);
    case 'message.envelope-replaced':
      // Clearing marks its first row alone, and each cleared result by its text.
      if (row.details) draft.transformations.push({ kind: 'clearing', at });
      // A row with details counts as one clearing and its message is not read. Without details it
      // is an ordinary replacement, which takeMessage turns down if it holds a cleared result.
      return row.details !== undefined || takeMessage(draft, row.replacement, row, at);
    case 'history.rewound':
    case 'history.compacted': {
      const kind = row.type === 'history.rewound' ? 'rewind' : 'compaction';
      draft.transformations.push({ kind, at });
      return true;
    }
    default:
      return false;
  }
}

/**
 * Follows a run through its states. Admission opens an interval and the next other state closes
 * it: admitted at 1000 and running at 1400 gives an interval from 1000 to 1400. A later pause adds
 * no second one, since admittedAt is gone by then.
 */
function takeLifecycle(draft: Draft, row: ChatLogRowOf<'run.lifecycle'>, at: number): void {
  if (row.state === 'admitted') {
    const admission = admissionOf(row);
    if (admission) {
      draft.turnId ??= admission.turnId;
      // Set outright by the admission; a marked message can still turn it to true later.
      draft.isOutsideAgent = admission.kind === 'external';
      readContent(draft, admission.message);
    }
    draft.admittedAt = at;
    return;
  }
  if (draft.admittedAt !== undefined) {
    draft.closed.push({ phase: 'admission', start: draft.admittedAt, end: at });
    delete draft.admittedAt;
  }
  if (row.state === 'running') {
    delete draft.ending; // the run goes on
    if (row.placement?.baseRevisionId !== undefined) {
      // The first base revision stays, so a run that is resumed on a newer one still tells where
      // it began.
      draft.revision ??= row.placement.baseRevisionId;
    }
  }
  // A paused run keeps its open questions, for they may yet be answered. The steps below are for
  // final states.
  if (row.state === 'running' || row.state === 'paused') return;
  // Questions left open end with the run and get no outcome. Deleting the current key while
  // iterating over a map is well defined, so none is skipped.
  for (const interruptId of draft.approvals.keys()) closeApproval(draft, interruptId, at);
  const failure = 'detail' in row ? row.detail : undefined;
  const { state } = row;
  draft.ending = { state, source: keyOf(row), at, ...(failure && { failure }) };
}

/**
 * Moves a question from the open ones to the closed intervals. Since the start is deleted, a
 * second answer, or one to a question that was not seen, adds nothing.
 */
function closeApproval(
  { approvals, closed }: Draft,
  interruptId: string,
  end: number,
  outcome?: ApprovalOutcome,
): void {
  const start = approvals.get(interruptId);
  approvals.delete(interruptId);
  if (start === undefined) return;
  closed.push({ phase: 'approval', interruptId, start, end, ...(outcome && { outcome }) });
}

function takeMessage(draft: Draft, message: ProviderMessage, row: ChatLogRow, at: number): boolean {
  if (outsideAgentMarkOf(message)) draft.isOutsideAgent = true;
  if (message.role === 'tool-input') {
    const { toolCallId: call, toolName } = message;
    const source = keyOf(row);
    // The tool must be in the map before readContent runs below, which looks it up to store its
    // arguments. A repeated input keeps the first source and start.
    draft.tools.getOrInsertComputed(call, () => ({ call, source, toolName, startedAt: at }));
  } else if (message.role === 'tool-output') {
    // The text left by a clearing is not the tool's answer. Taken as one, it would overwrite
    // output, which takeOutput sets anew each time.
    if (isClearedContent(message.content)) return false;
    takeOutput(draft, message, keyOf(row), at);
  }
  readContent(draft, message);
  return true;
}

/**
 * Settles a tool with its output. The first settling time stays, while a replaced output sets
 * isError anew. An output without an input begins its tool here, so start and settling fall
 * together.
 */
function takeOutput(draft: Draft, message: ToolOutputMessage, source: RowKey, at: number): void {
  const { toolCallId: call, toolName, content, isError = false } = message;
  const begun = { call, source, toolName, startedAt: at };
  const tool = draft.tools.getOrInsertComputed(call, () => begun);
  tool.settledAt ??= at;
  tool.output = { isError };
  const check = toolName === toolNames.testModel && !isError ? checkOf(content) : undefined;
  if (check) tool.check = check;
  if (toolName === toolNames.evaluateModel && isPlainRecord(content)) {
    if (typeof content.kernel === 'string') draft.kernel = content.kernel;
  }
  // The tool's definition names the argument that holds its path. If that is "targetFile" and the
  // arguments are { targetFile: 'a' }, then "a" has changed. An unknown tool has no effect and
  // stops at the next line.
  const { effect, path: argument = '' } = agentToolNamed(toolName) ?? {};
  // The arguments come from the tool's input by way of readContent, so without an earlier input no
  // path is found.
  if (effect !== 'file' || isError || !isPlainRecord(tool.arguments)) return;
  const path = tool.arguments[argument];
  if (typeof path === 'string') draft.changedPaths.add(path);
}

/** Holds what was said. Whether it is told is decided at the end. */
export function readContent(draft: Draft, message: ProviderMessage): void {
  const { role, content } = message;
  if (role === 'user') {
    // The first message of a person is the prompt; later ones don't replace it.
    if (isPersonsMessage(message)) draft.prompt ??= content;
  } else if (role === 'assistant') {
    // The last assistant message with text is the reply. One that holds just tool calls or empty
    // text doesn't wipe out an earlier reply.
    if (message.content.some((block) => block.type === 'text' && block.text !== '')) {
      draft.reply = content;
    }
  } else {
    const tool = draft.tools.get(message.toolCallId);
    if (!tool) return;
    if (role === 'tool-input') tool.arguments ??= message.content;
    else if (tool.arguments !== undefined) tool.result ??= message.content;
  }
}

/**
 * Turns a draft into the facts of a turn, leaving out optional fields that have no value. Arrays
 * such as invocations and sources are handed over as they are, not copied, so the draft must not
 * be changed afterwards.
 */
export function settle(draft: Draft, priorTurns: number, content: boolean): ObservedTurn {
  const { chatId, runId, turnId, isOutsideAgent, ending, revision, finalRevision } = draft;
  const { kernel, invocations, transformations, lastFactAt, sources } = draft;
  // Splits the state off as the termination; the rest becomes the ending. Without an ending the
  // rest is empty, and the field is left out below.
  const { state: termination = 'unknown', ...ended } = ending ?? {};
  // What still waits gets no end. A run with an ending has none of these, as takeLifecycle closed
  // them before it set the ending.
  const open: ObservedInterval[] = [
    ...(draft.admittedAt === undefined
      ? []
      : [{ phase: 'admission', start: draft.admittedAt } as const]),
    ...Array.from(
      draft.approvals,
      ([interruptId, start]) => ({ phase: 'approval', interruptId, start }) as const,
    ),
  ];
  const changedPaths = [...draft.changedPaths].toSorted();
  return {
    chatId,
    runId,
    turnId,
    isOutsideAgent,
    termination,
    ...(revision !== undefined && { revision }),
    invocations,
    tools: Array.from(draft.tools.values(), (tool) => (content ? tool : withoutContent(tool))),
    transformations,
    intervals: [...draft.closed, ...open],
    ...(ending && { ending: ended as ObservedEnding }),
    ...(finalRevision !== undefined && { finalRevision }),
    ...(kernel !== undefined && { kernel }),
    filesChanged: changedPaths.length,
    priorTurns,
    ...(content && { content: { prompt: draft.prompt, reply: draft.reply, changedPaths } }),
    lastFactAt,
    sources,
  };
}

/**
 * Drops what the tool was called with and what it answered. Its name, times, isError and check
 * remain.
 */
function withoutContent(tool: ObservedTool): ObservedTool {
  const { arguments: _, result: _result, ...facts } = tool;
  return facts;
}
