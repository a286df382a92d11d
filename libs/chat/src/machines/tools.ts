/*
 * Carries out the machine tools that an agent calls and turns the results into sentences or small
 * status objects. Each invocation gets its own MachineCall, whose single operation id ties
 * together what belongs to it: an approval and its command, or a job and its planned files. Apart
 * from listing and taking a still, a call first resolves which bound machine is meant, then
 * checks, asks or plans as needed, and only then sends. A refusal by a machine is an ordinary
 * answer with a status, whereas thrown errors become error results, unless the call was aborted.
 */
import { messageOf, randomUuid, type JsonObject, type JsonValue } from '@zorlen/core';
import {
  checkMachineAction,
  fffProcessOf,
  isLiveRun,
  type MachineCheck,
  type MachineDirectoryEntry,
  type MachineJob,
  type MachineOperations,
  type MachineProviderDescriptor,
  type MachineRequester,
  type MachinesFacet,
} from '@zorlen/runtime/machines';
import { z } from 'zod';
import { askPerson } from '../contract/ask-person.ts';
import {
  isMachineTool,
  type MachineToolName,
  type ToolInvocation,
  type ToolRegistry,
} from '../contract/index.ts';
import { errorResult, invalidInput, unknownTool } from '../contract/input-errors.ts';
import {
  captureMachineStillInputSchema,
  getMachineInputSchema,
  getPrintProfilesInputSchema,
  jobInputSchema,
  machineActionInputSchema,
  stopMachineInputSchema,
  type JobToolInput,
} from '../contract/schemas/machine-tools.ts';
import type { JobPlan } from './planning/plan.ts';
import {
  actionQuestion,
  jobQuestion,
  machineListText,
  machineNames,
  machineText,
  noMachineText,
  outcomeText,
  refusedAction,
  remedyText,
} from './texts.ts';

export interface MachineToolOptions {
  /** Makes or names the program of a job. Without it, none is prepared. */
  readonly planner?: JobPlanner;
  /** Tells the machines' host what a person has answered. The agent itself can't. */
  readonly approveAction?: MachineOperations['approveAction'];
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
}

/**
 * Both methods receive a machine and a provider that are already resolved, so a planner needn't
 * look them up.
 */
export interface JobPlanner {
  plan(request: PlanRequest): Promise<JobPlan>;
  describeProfiles(
    request: Omit<PlanRequest, 'input' | 'toolCallId'> & {
      readonly input: z.infer<typeof getPrintProfilesInputSchema>;
    },
  ): Promise<JsonObject>;
}

export interface PlanRequest {
  /**
   * Filled with the operation id of the call, not with the id that the model gave.
   */
  readonly toolCallId: string;
  readonly machine: MachineDirectoryEntry;
  readonly provider: MachineProviderDescriptor;
  readonly input: JobToolInput;
  /** Whether a person has agreed to lose the model's colours, for which spools or room are missing. */
  readonly singleFilament?: boolean;
  readonly signal: AbortSignal;
}

/** The agent's tools for machines. What they answer are sentences for a model. */
export function createMachineToolRegistry(
  facet: MachinesFacet,
  options: MachineToolOptions = {},
): ToolRegistry {
  return {
    async invoke(invocation) {
      const { toolName, signal } = invocation;
      // An unknown name is answered before the abort check and before the facet is looked at.
      if (!isMachineTool(toolName)) return unknownTool(toolName);
      // Stands outside the try, so the reason of a call that was aborted beforehand reaches the
      // caller unchanged.
      signal.throwIfAborted();
      try {
        // Thrown inside the try so that the model gets an error result with the reason. The check
        // also narrows the facet to the operations that MachineCall takes.
        if (!facet.available) throw new Error(`Machines can’t be reached here: ${facet.reason}`);
        const answer = await new MachineCall(facet, options, invocation).answer(toolName);
        // The round trip leaves plain JSON: members that are undefined, such as the remedy of a
        // check without one, disappear.
        return { content: JSON.parse(JSON.stringify(answer)) as JsonValue, isError: false };
      } catch (error) {
        // Checked before the kind of error, because after an abort any failure may merely be its
        // effect and must not be reported as a fault of the tool.
        if (signal.aborted) throw abortionOf(signal);
        if (error instanceof z.ZodError) {
          return invalidInput(invocation, error, z.prettifyError(error));
        }
        return errorResult({ errorCode: 'MACHINE_TOOL_ERROR', message: messageOf(error) });
      }
    },
  };
}

/**
 * A signal can be aborted with any value as its reason. One that isn't an Error is replaced, so
 * the caller always catches an Error-like object with the usual AbortError name.
 */
const abortionOf = ({ reason }: AbortSignal) =>
  reason instanceof Error ? reason : new DOMException('The operation was aborted.', 'AbortError');

/** One call of a tool. */
class MachineCall {
  readonly #machines: MachineOperations;
  readonly #options: MachineToolOptions;
  readonly #invocation: ToolInvocation;
  /** Some models number their calls anew in each answer, and a repeated id would be taken for a repeated command. */
  readonly #operationId = randomUuid();

  constructor(
    machines: MachineOperations,
    options: MachineToolOptions,
    invocation: ToolInvocation,
  ) {
    this.#machines = machines;
    this.#options = options;
    this.#invocation = invocation;
  }

  /**
   * Each input is parsed before its method runs, so nothing is sent for a malformed one. The parse
   * throws at once and not through the promise; invoke catches it because the call itself stands
   * within its try.
   */
  answer(name: MachineToolName): Promise<unknown> {
    const { input } = this.#invocation;
    switch (name) {
      case 'list_machines':
        return this.#list().then(machineListText);
      case 'get_machine':
        return this.#describe(getMachineInputSchema.parse(input));
      case 'machine_action':
        return this.#act(machineActionInputSchema.parse(input));
      case 'stop_machine':
        return this.#stop(stopMachineInputSchema.parse(input));
      case 'get_print_profiles':
        return this.#describeProfiles(getPrintProfilesInputSchema.parse(input));
      case 'request_job':
        return this.#requestJob(jobInputSchema.parse(input));
      case 'check_job':
        return this.#checkJob(jobInputSchema.parse(input));
      case 'capture_machine_still':
        return this.#captureStill(captureMachineStillInputSchema.parse(input));
    }
  }

  get #signal(): AbortSignal {
    return this.#invocation.signal;
  }

  get #now(): number {
    // Read afresh on each use, so a verdict is based on the time of the check and not on the start
    // of the call.
    return this.#options.now?.() ?? Date.now();
  }

  get #requestedBy(): MachineRequester {
    // Without a chat the requests are made under the fixed id 'qiv'.
    return { kind: 'agent', id: this.#invocation.chatId ?? 'qiv' };
  }

  async #list(): Promise<readonly MachineDirectoryEntry[]> {
    return (await this.#machines.list({ signal: this.#signal })).entries;
  }

  /**
   * Lists the machines anew for each call, so the entry reflects the current state and not that of
   * an earlier answer.
   */
  async #resolve(asked: string | undefined): Promise<MachineDirectoryEntry> {
    const entries = await this.#list();
    const id = asked?.trim();
    // An id that is empty or only spaces counts as not given and leads to the choice of the only
    // machine below.
    if (id) {
      const found = entries.find(({ machineId }) => machineId === id);
      if (found) return found;
      // Names the bound machines in the error, so that the model can pick a right id in its next
      // call.
      throw new Error(`No machine ${id} is bound. Bound machines: ${machineNames(entries)}.`);
    }
    // Leaving out the id works just while exactly one machine is bound. With several, guessing
    // could move the wrong one, so the call fails and lists them.
    const [only, ...others] = entries;
    if (!only) throw new Error(noMachineText);
    if (others.length === 0) return only;
    throw new Error(
      `Several machines are bound; pass machineId. Bound machines: ${machineNames(entries)}.`,
    );
  }

  async #describe({ machineId }: z.infer<typeof getMachineInputSchema>): Promise<string> {
    const entry = await this.#resolve(machineId);
    // Jobs are asked for only where the machine supports them; otherwise the empty list makes
    // machineText drop that section.
    const takesJobs = entry.descriptor.capabilities.jobs.type === 'supported';
    const jobs = takesJobs
      ? await this.#machines.listJobs({ machineId: entry.machineId, signal: this.#signal })
      : [];
    return machineText(entry, jobs, this.#now);
  }

  /**
   * Goes from verdict to approval to command, and each step can end the call before anything is
   * sent.
   */
  async #act(input: z.infer<typeof machineActionInputSchema>): Promise<object> {
    const entry = await this.#resolve(input.machineId);
    const { machineId, name, snapshot, descriptor } = entry;
    const { componentId, action } = input;
    const parameters = (input.parameters ?? {}) as JsonObject;
    const { approve } = this.#invocation;
    const operationId = this.#operationId;
    // Fixes the run that was live when the entry was read, or null if there was none. The check,
    // the approval and the command all carry this value, so they refer to the same run.
    const expectedRunId = isLiveRun(snapshot.run) ? snapshot.run.runId : null;
    const verdict = checkMachineAction({
      entry,
      componentId,
      action,
      expectedRunId,
      now: this.#now,
      caller: 'agent',
      attended: false,
    });
    // Ends here without asking anybody, since no answer of a person would change this verdict.
    if (verdict.status === 'unavailable') return refusedAction(verdict, entry);
    // The assertion relies on checkMachineAction having answered 'unavailable' for an action that
    // isn't declared.
    const declared = descriptor.capabilities.actions.find(
      (one) => one.componentId === componentId && one.id === action,
    )!;
    const { label, version, confirms } = declared;
    // Built once and used for the question, the approval and the command, so what is sent is what
    // the person was asked about. Parameters that were left out have become an empty object.
    const intent = { componentId, action, version, expectedRunId, parameters };
    if (verdict.status === 'approval-required') {
      const asked = { machineId, ...intent };
      const answer = await askPerson(approve, {
        kind: 'machine',
        action: asked,
        prompt: actionQuestion(declared, parameters, entry),
        payload: asked,
      });
      // Anything but an approval stops the call. The two messages differ because a person who
      // can't be asked may still use the control, while one who declined has decided.
      if (answer !== 'approved') {
        const message =
          answer === 'unavailable'
            ? `Nothing was sent: nobody can be asked here. Tell the person to use “${label}” in the Machines panel.`
            : `The person declined “${label}”. Nothing was sent.`;
        return { status: 'refused', code: 'MACHINE_ACTION_APPROVAL_REQUIRED', message };
      }
      // The decision has to be told before the command goes out, and it bears the same operation
      // id and intent as that command.
      const decided = await this.#options.approveAction?.({
        machineId,
        operationId,
        intent,
        decision: 'approve',
      });
      // The host can still turn the approval down, in which case applyAction isn't reached.
      if (decided?.status === 'refused') {
        const { code, message } = decided;
        return { status: 'refused', code, message: `Nothing was sent: ${message}` };
      }
    }
    const receipt = await this.#machines.applyAction({
      machineId,
      operationId,
      ...intent,
      requestedBy: this.#requestedBy,
      signal: this.#signal,
    });
    switch (receipt.status) {
      case 'accepted': {
        // For an action confirmed by observation, being accepted doesn't mean being finished, so
        // the model is sent to get_machine to see the end.
        const shown = confirms === 'observation' ? ' get_machine shows when it is done.' : '';
        return { status: 'done', operationId, message: `${name} took “${label}”.${shown}` };
      }
      case 'rejected':
        return {
          status: 'rejected',
          operationId,
          code: receipt.code,
          message: `${name} refused “${label}”: ${receipt.message}`,
        };
      // The machine may already have acted, so a repeat could do the thing twice; hence the advice
      // to look first.
      case 'unknown':
        return {
          status: 'unknown',
          operationId,
          message: `Whether ${name} did “${label}” is unknown (${receipt.reason}). Don’t repeat it; look with get_machine, or ask the person to look.`,
        };
    }
  }

  /**
   * Goes straight to the machine, without checkMachineAction and without asking a person, so that
   * nothing delays a stop.
   */
  async #stop({ machineId }: z.infer<typeof stopMachineInputSchema>): Promise<object> {
    const entry = await this.#resolve(machineId);
    const { name, descriptor } = entry;
    const operationId = this.#operationId;
    const receipt = await this.#machines.stop({
      machineId: entry.machineId,
      operationId,
      requestedBy: this.#requestedBy,
      signal: this.#signal,
    });
    switch (receipt.status) {
      case 'accepted': {
        // Tells what the stop leaves behind from the descriptor, as declared for the machine and
        // not as observed afterwards.
        const leaves = outcomeText(descriptor.capabilities.stop, entry);
        return { status: 'done', operationId, message: `${name} took the stop. ${leaves}` };
      }
      case 'rejected': {
        const { code, message } = receipt;
        // A refused stop leaves the machine as it was, so the message passes the matter on to a
        // person at once.
        return {
          status: 'rejected',
          operationId,
          code,
          message: `${name} refused the stop: ${message} Tell the person to stop it at the machine now.`,
        };
      }
      case 'unknown':
        return {
          status: 'unknown',
          operationId,
          message: `Whether ${name} stopped is unknown (${receipt.reason}). Tell the person to check the machine now.`,
        };
    }
  }

  /**
   * The caller supplies the error text, since the same missing provider is worded differently for
   * profiles and for jobs.
   */
  async #providerOf({ providerId }: MachineDirectoryEntry, missing: string) {
    const providers = await this.#machines.listProviders({ signal: this.#signal });
    const provider = providers.find(({ id }) => id === providerId);
    if (!provider) throw new Error(missing);
    return provider;
  }

  async #describeProfiles(input: z.infer<typeof getPrintProfilesInputSchema>): Promise<JsonObject> {
    const machine = await this.#resolve(input.machineId);
    const { name, providerId, descriptor } = machine;
    // Tested before the provider and the planner, so that a machine without fff gets the hint to
    // name a finished program and not an error about something else.
    if (!fffProcessOf(descriptor.capabilities)) {
      throw new Error(
        `${name} has no fff process, so nothing is sliced for it; request_job runs a finished program named by artifact.`,
      );
    }
    const provider = await this.#providerOf(machine, `No provider ${providerId} backs ${name}.`);
    return this.#planner.describeProfiles({ machine, provider, input, signal: this.#signal });
  }

  /**
   * Throws when no planner was given, so reading it is already the check.
   */
  get #planner(): JobPlanner {
    const { planner } = this.#options;
    if (!planner) throw new Error('This host cannot prepare jobs.');
    return planner;
  }

  /**
   * The common first half of checkJob and requestJob: it resolves the machine and its provider and
   * has the program made or named.
   */
  async #plan(input: JobToolInput) {
    const machine = await this.#resolve(input.machineId);
    const { providerId } = machine;
    // Read before the provider is looked up, so a host that can't prepare jobs says so without
    // another request.
    const planner = this.#planner;
    const provider = await this.#providerOf(machine, `Provider ${providerId} is unavailable.`);
    const toolCallId = this.#operationId; // names the files, which another slice must not replace
    const plan = await planner.plan({ toolCallId, machine, provider, input, signal: this.#signal });
    // A planner may finish although the call was aborted meanwhile; this keeps its result from
    // being sent on.
    this.#signal.throwIfAborted();
    const { machinePreferences, warnings } = plan;
    // What is told to the model holds preferences and warnings only if the plan has them, so their
    // absence leaves no empty members in the answer.
    return {
      machine,
      plan,
      simulated: provider.manifest.simulated === true,
      told: { ...(machinePreferences && { machinePreferences }), ...(warnings && { warnings }) },
    };
  }

  /**
   * Plans just as a request does but only has the result checked: no job is requested and no
   * person is asked.
   */
  async #checkJob(input: JobToolInput): Promise<object> {
    const { machine, plan, simulated, told } = await this.#plan(input);
    const { machineId, name } = machine;
    const { artifact, configuration } = plan;
    const signal = this.#signal;
    const checked = await this.#machines.checkJob({ machineId, artifact, configuration, signal });
    if (checked.status === 'refused') {
      const message = `${name} can’t run it: ${checked.message}`;
      return { status: 'refused', simulated, message, ...told };
    }
    const { status, checks } = checked;
    // The name from the plan replaces the one that came back with the check, as the plan knows
    // what the program is called.
    const program = { ...checked.program, name: plan.program.name };
    return { status, simulated, program, ...openChecks(checks, machine), ...told };
  }

  async #requestJob(input: JobToolInput): Promise<object> {
    const { machine, plan, simulated, told } = await this.#plan(input);
    const { artifact, configuration, program, statedPlate } = plan;
    // The job takes the same id as the planned files, because #plan passes this operation id as
    // its toolCallId.
    const job = await this.#machines.requestJob({
      jobId: this.#operationId,
      machineId: machine.machineId,
      artifact,
      configuration,
      program,
      requestedBy: this.#requestedBy,
      signal: this.#signal,
    });
    // The question is only quoted in the message. Unlike #act, this method doesn't wait for the
    // answer, which the person gives in the Machines panel.
    const question = jobQuestion(job.program, machine, { simulated, statedPlate });
    // One blocked check is enough to change the message, since the person can't start the job
    // until it is cleared.
    const isBlocked = job.checks.some(({ state }) => state === 'blocked');
    const next = isBlocked
      ? 'It can’t start before the blocked checks are cleared; then the person has it checked again in the Machines panel.'
      : `It waits for the person, who is asked: “${question}” Tell them to decide in the Machines panel; get_machine shows how it goes on.`;
    // The message about what comes next is added only while the job awaits approval; in other
    // states the job's own fields speak for themselves.
    return {
      ...jobOutput(job, machine),
      ...(job.state === 'awaiting-approval' && { message: next }),
      ...told,
    };
  }

  /**
   * Takes the id as given and not through #resolve, so the fallback to the only bound machine
   * doesn't apply here.
   */
  async #captureStill({ machineId }: z.infer<typeof captureMachineStillInputSchema>) {
    const still = await this.#machines.captureStill({ machineId, signal: this.#signal });
    const { bytes, mediaType, capturedAt, expiresAt } = still;
    const encoded = Buffer.from(bytes).toString('base64');
    // Base64 of no bytes is an empty string, so an empty picture fails here and isn't handed on as
    // an image without content.
    if (!encoded) throw new Error('MACHINE_STILL_ENCODING_FAILED');
    const dataUrl = `data:${mediaType};base64,${encoded}`;
    const images = [{ view: machineId, dataUrl }];
    // The length counts the raw bytes, not the encoded text: 3,000 bytes become 4,000 characters
    // in the data URL.
    return { machineId, capturedAt, expiresAt, byteLength: bytes.length, images };
  }
}

/** The checks that didn't pass, and what clears them. */
function openChecks(checks: readonly MachineCheck[], machine: MachineDirectoryEntry) {
  // Keeps every state other than 'passed', not just 'blocked', so the model also hears of checks
  // that are merely open.
  const open = checks
    .filter(({ state }) => state !== 'passed')
    .map(({ id, label, state, detail, remedy }) => {
      return { id, label, state, detail, remedy: remedy && remedyText(remedy, machine) };
    });
  // Spreading the empty object adds no member, so an answer without checks means that none was
  // left open.
  return open.length > 0 ? { checks: open } : {};
}

function jobOutput(job: MachineJob, machine: MachineDirectoryEntry) {
  const { jobId, machineId, state, checks, failure, run } = job;
  // The warnings were told with the plan, and a digest of each file says nothing here.
  const { sources: _, warnings: __, ...facts } = job.program.facts;
  // Picks the members one by one, so anything else in the job stays out of the answer; of the run
  // just the outcome is told, as get_machine describes its progress.
  return {
    jobId,
    machineId,
    state,
    program: { ...job.program, facts },
    ...openChecks(checks, machine),
    ...(failure && { failure }),
    ...(run && { run: { outcome: run.outcome } }),
  };
}
