// Watches whether the agent gets anywhere. One that runs in circles is told so, and stopped when it goes on.

import type { AgentMessage } from '@earendil-works/pi-agent-core';
import type { AssistantMessage, ToolCall, ToolResultMessage } from '@earendil-works/pi-ai';
import { agentToolNamed, isMachineTool, toolNames, type ToolEffect } from '@zorlen/chat/contract';
import { sha256Hex } from '@zorlen/core';
import { resultDetailsOf } from '../messages/conversion.ts';
import type { SessionTool } from './loop-tools.ts';
import {
  callSignatureOf,
  emptyResult,
  extractTargetFile,
  lastAssistantMatchesSignature,
  verification,
} from './safeguard-signals.ts';
import {
  answersInVainText,
  emptySearchesText,
  failedTestsText,
  failingFileText,
  repeatedCallText,
  stoppedInVainText,
  stoppedText,
  stoppedWritingCallsText,
  writtenCallText,
} from './texts/safeguards.ts';
import { writtenCallIn } from './written-calls.ts';

export type SafeguardDecision =
  | {
      readonly action: 'terminate';
      readonly signature: string;
      readonly reason: string;
      /** For the model that goes on when the person resumes the turn. */
      readonly reminder?: string;
    }
  | { readonly action: 'nudge'; readonly signature: string; readonly reminder: string };

const SAME_RESULTS = 4; // of one call, while nothing was changed
const EMPTY_SEARCHES = 6; // one after the other
const FAILURES = 5; // of one file, or of the tests
const ANSWERS_AFTER_NUDGE = 3; // that make the call again all the same
const ANSWERS_IN_VAIN = 40; // whatever they call. After twice as many the turn ends
const COMMANDS_FOR_ONE = 4; // answers with commands, which may change files unseen, count as one in vain
const WRITTEN_CALLS = 2; // answers in a row that write a call as text
const WRITTEN_CALLS_IN_VAIN = 5; // such answers while nothing was changed, whatever was called between them

const noneUnhelpful = { answers: 0, inVain: 0 };

/** After one of these, the same call may well have a new result. */
const renewingEffects: readonly ToolEffect[] = ['file', 'design', 'views', 'kernels', 'anything'];

const changingEffects: readonly ToolEffect[] = ['file', 'design', 'kernels', 'artifacts'];

interface AnsweredCall {
  readonly call: ToolCall;
  readonly result: ToolResultMessage;
}

/** Watches one attempt of a run. */
export class Safeguards {
  /** Tells the nudges of a chat apart. */
  readonly #attempt: string;
  readonly #tools: readonly SessionTool[];
  /** The last result of each call by its signature, and how often it came. */
  readonly #repeats = new Map<string, { readonly result: string; readonly count: number }>();
  readonly #changes = new Set<string>();
  /** The calls that the model was told of, and how many answers have made them again since. */
  readonly #told = new Map<string, number>();
  readonly #failures = new Map<string, number>();
  readonly #readFiles = new Set<string>();
  #emptySearches = 0;
  #failedTests = 0;
  /** The answers since something has helped, and how much of them counts as in vain. */
  #unhelpful = noneUnhelpful;
  /** The answers that wrote a call as text: those in a row, and those since the last change. */
  readonly #written = { inARow: 0, inVain: 0 };
  #nudges = 0;

  constructor(attempt: string, tools: readonly SessionTool[]) {
    this.#attempt = attempt;
    this.#tools = tools;
  }

  /** Looks at an answer whose calls have their results. It is the last one of the messages. */
  observe(
    messages: readonly AgentMessage[],
    results: readonly ToolResultMessage[],
  ): SafeguardDecision | undefined {
    const answer = messages.findLast((message) => message.role === 'assistant');
    const calls = answer?.content ?? [];
    if (answer && results.length === 0) return this.#lookForWrittenCall(answer);
    this.#written.inARow = 0;
    const answered = results.flatMap((result) => {
      const call = calls.find(
        (block) => block.type === 'toolCall' && block.id === result.toolCallId,
      );
      return call ? [{ call: call as ToolCall, result }] : [];
    });
    const nudges = answered.flatMap(({ call, result }) => this.#look(call, result) ?? []);
    const inVain = this.#countInVain(answered);
    const end = inVain?.action === 'terminate' ? inVain : this.#ignoredNudge(messages);
    return end ?? nudges[0] ?? inVain;
  }

  /** The person has said something, which may well need a look at everything again. */
  hearPerson(): void {
    this.#unhelpful = noneUnhelpful;
  }

  #lookForWrittenCall({ content, stopReason }: AssistantMessage): SafeguardDecision | undefined {
    const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
    // An answer that broke off may have been about to make its calls.
    const toolName = stopReason === 'stop' ? writtenCallIn(text, this.#tools) : undefined;
    const written = this.#written;
    written.inARow = toolName === undefined ? 0 : written.inARow + 1;
    if (toolName === undefined) return undefined;
    written.inVain += 1;
    const nudge = this.#nudge('written-call', writtenCallText(toolName));
    if (written.inARow < WRITTEN_CALLS && written.inVain < WRITTEN_CALLS_IN_VAIN) return nudge;
    return { ...nudge, action: 'terminate', reason: stoppedWritingCallsText(toolName) };
  }

  /** Counts the answers that lead nowhere although each makes another call. */
  #countInVain(answered: readonly AnsweredCall[]): SafeguardDecision | undefined {
    const isForMachines = ({ call }: AnsweredCall) => isMachineTool(call.name);
    if (answered.every(isForMachines)) return undefined; // jobs take hours
    // Each call is looked at, also behind one that has helped.
    const hasHelped = answered.map((one) => this.#hasHelped(one)).includes(true);
    if (hasHelped) {
      this.#unhelpful = noneUnhelpful;
      return undefined;
    }
    const before = this.#unhelpful;
    const hasCommand = answered.some(
      ({ call, result }) => !result.isError && agentToolNamed(call.name)?.effect === 'anything',
    );
    const answers = before.answers + 1;
    const inVain = before.inVain + (hasCommand ? 1 / COMMANDS_FOR_ONE : 1);
    this.#unhelpful = { answers, inVain };
    const signature = 'answers-in-vain';
    if (before.inVain < ANSWERS_IN_VAIN && inVain >= ANSWERS_IN_VAIN) {
      return this.#nudge(signature, answersInVainText(answers));
    }
    if (inVain < 2 * ANSWERS_IN_VAIN) return undefined;
    return { action: 'terminate', signature, reason: stoppedInVainText(answers) };
  }

  /**
   * Whether the call has changed the project, passed its tests or brought an answer of the person. A file that is read
   * first is new to the model.
   */
  #hasHelped({ call, result }: AnsweredCall): boolean {
    const { name, arguments: args } = call;
    const { isError } = result;
    if (isError) return false;
    if (name === toolNames.askQuestions) return true;
    const { effect = 'none' } = agentToolNamed(name) ?? {};
    if (changingEffects.includes(effect)) return true;
    const value: unknown = resultDetailsOf(result)?.content;
    if (verification({ toolName: name, args, value, isError })?.outcome === 'passed') return true;
    const file = name === toolNames.readFile ? extractTargetFile(args) : undefined;
    if (file === undefined || this.#readFiles.has(file)) return false;
    this.#readFiles.add(file);
    return true;
  }

  #look(call: ToolCall, result: ToolResultMessage): SafeguardDecision | undefined {
    const { name, arguments: args } = call;
    const { isError } = result;
    const value: unknown = resultDetailsOf(result)?.content;
    const signature = callSignatureOf(name, args, digestOf);
    const { effect = 'none' } = agentToolNamed(name) ?? {};
    if (renewingEffects.includes(effect) && !isError && !this.#changes.has(signature)) {
      this.#changes.add(signature);
      this.#repeats.clear();
      this.#told.clear();
    }
    if (changingEffects.includes(effect) && !isError) this.#written.inVain = 0;

    this.#emptySearches = emptyResult(name, value) ? this.#emptySearches + 1 : 0;
    const tests = verification({ toolName: name, args, value, isError });
    if (tests) this.#failedTests = tests.outcome === 'failed' ? this.#failedTests + 1 : 0;
    const file = extractTargetFile(args);
    const failures = file !== undefined && isError ? (this.#failures.get(file) ?? 0) + 1 : 0;
    if (file !== undefined) this.#failures.set(file, failures);

    const repeats = this.#countRepeat(signature, name, result);
    if (repeats === SAME_RESULTS) {
      this.#told.set(signature, 0);
      return this.#nudge(signature, repeatedCallText(name, repeats));
    }
    if (this.#emptySearches === EMPTY_SEARCHES) {
      this.#emptySearches = 0;
      return this.#nudge(signature, emptySearchesText(EMPTY_SEARCHES));
    }
    if (this.#failedTests === FAILURES) {
      this.#failedTests = 0;
      return this.#nudge(signature, failedTestsText(FAILURES));
    }
    if (failures === FAILURES) return this.#nudge(signature, failingFileText(file!, FAILURES));
    return undefined;
  }

  /**
   * Counts how often a call had the same result. Machines aren't counted: they are asked again and again while they
   * work.
   */
  #countRepeat(signature: string, toolName: string, { content }: ToolResultMessage): number {
    if (isMachineTool(toolName)) return 0;
    const result = digestOf(JSON.stringify(content));
    const before = this.#repeats.get(signature);
    const count = before?.result === result ? before.count + 1 : 1;
    if (count === 1) this.#told.delete(signature);
    this.#repeats.set(signature, { result, count });
    return count;
  }

  #ignoredNudge(messages: readonly AgentMessage[]): SafeguardDecision | undefined {
    for (const [signature, answers] of this.#told) {
      if (!lastAssistantMatchesSignature(messages, signature, digestOf)) continue;
      if (answers === ANSWERS_AFTER_NUDGE) {
        const [toolName] = signature.split(':');
        return { action: 'terminate', signature, reason: stoppedText(toolName!) };
      }
      this.#told.set(signature, answers + 1); // from 1, with the answer for which the model is told
    }
    return undefined;
  }

  #nudge(signature: string, reminder: string) {
    this.#nudges += 1;
    return {
      action: 'nudge' as const,
      signature: `${signature}:${this.#attempt}:${this.#nudges}`,
      reminder,
    };
  }
}

const DIGEST_LENGTH = 16; // hex digits: enough to tell the calls of one run apart

function digestOf(text: string): string {
  return sha256Hex(new TextEncoder().encode(text)).slice(0, DIGEST_LENGTH);
}
