/*
 * Translates between the host's `Dialect` contract and Grok's own extensions of the agent client
 * protocol. The greeting decides which extensions are in use, and the session, option, mode and
 * prompt steps that follow read those flags, so `greeted` has to come first. `prompting` names the
 * current prompt and clears what the previous one left; `notice` then folds Grok's notifications
 * into that record and reports a change only when there is one. Reading failures, usage,
 * questions, permissions and activity is left to the sibling modules, while the state between
 * calls is kept here.
 */
import type {
  InitializeResponse,
  RequestPermissionRequest,
  SessionConfigOption,
} from '@agentclientprotocol/sdk';
import { isPlainRecord, type JsonObject, type PlainRecord } from '@zorlen/core';
import { confirmedValues, type Configuration, type OptionValue } from '../../agents/options.ts';
import type {
  AgentNotification,
  AgentQuestion,
  AskingTurn,
  CallUpdate,
  Dialect,
  Notice,
  OpeningTurn,
  PermissionTerms,
  PromptIdentity,
  PromptUsage,
  ServedCall,
  SessionModes,
  Stop,
} from '../dialect.ts';
import { servedName } from '../served-name.ts';
import type { SessionUsage } from '../session-usage.ts';
import {
  grokControlsSupported,
  grokNamespace,
  grokPermissionMetadata,
  grokPermissionNotification,
  grokPermissionsId,
  grokPlanningId,
  withGrokControls,
  withGrokModels,
} from './controls.ts';
import { grokFailureOf } from './failures.ts';
import { grokPermissionTerms } from './permission-terms.ts';
import {
  emptyGrokState,
  finishGrokPresentation,
  grokNotificationAfter,
  isOfPrompt,
  type GrokNotification,
} from './presentation.ts';
import { grokQuestionOf } from './questions.ts';
import { grokPromptUsageOf, grokVendorCostOf, usageAfterPrompt } from './usage.ts';

/** The metadata under which Grok names the tool of a call. */
const toolDescriptor = `${grokNamespace}/tool`;

export const openGrokDialect = (): Dialect => new GrokDialect();

class GrokDialect implements Dialect {
  readonly hasOwnFiles = true;
  readonly greeting = { clientIdentifier: 'qiv-host', clientVersion: '1' };
  readonly metadataKey = toolDescriptor;
  readonly projectSettings = { files: ['.grok'] }; // nobody has seen yet what Grok does with them
  takesPlugins = false;
  /**
   * Set by the greeting. While it is false, choices are declined, no mode is set and nothing is
   * sent ahead of a prompt.
   */
  #hasControls = false;
  /** Whether Grok can decide by itself what to ask. */
  #canDecide = false;
  /** The models that Grok has told last. */
  #models: PlainRecord | undefined;
  /**
   * Undefined until `choose` has accepted a value; until then `options` leaves the key out instead
   * of passing an empty choice.
   */
  #permissions: OptionValue | undefined;
  /** Whether Grok was last told to plan. */
  #isPlanning = false;
  #prompt: PromptIdentity | undefined;
  #presented = emptyGrokState;
  /**
   * The latest failure told during the current prompt, kept until the next prompt begins.
   */
  #stop: Stop | undefined;

  greeted({ agentCapabilities, _meta: meta }: InitializeResponse): void {
    // The response's own metadata is spread last, so it wins where the capabilities carry the same
    // key.
    const told = { ...agentCapabilities?._meta, ...meta };
    this.takesPlugins = told[`${grokNamespace}/pluginDirs`] === true;
    this.#hasControls = grokControlsSupported(meta);
  }

  opening({ configuration, skillRoots }: OpeningTurn): JsonObject | undefined {
    // Without plugins and controls the session opens with no Grok metadata at all.
    if (!this.takesPlugins && !this.#hasControls) return undefined;
    // Spreading `false` adds no key, so each part appears only when its condition holds. A skill
    // root `/a` is passed on as `/a/.agents`.
    return {
      [`${grokNamespace}/restore_code`]: false,
      ...(this.#hasControls && grokPermissionMetadata(configuration[grokPermissionsId])),
      ...(skillRoots.length > 0 && { pluginDirs: skillRoots.map((root) => `${root}/.agents`) }),
    };
  }

  options(offered: readonly SessionConfigOption[]): readonly SessionConfigOption[] {
    const listed = withGrokModels(offered, this.#models);
    // The list stays, but from now on the option itself tells which of them is chosen.
    if (listed) this.#models = { ...this.#models, currentModelId: undefined };
    // Where no list of models came back, the offered options go through as they are and only the
    // controls are added.
    return withGrokControls(
      { grokControls: this.#hasControls, grokAutoAvailable: this.#canDecide },
      listed ?? offered,
      {
        ...(this.#permissions !== undefined && { [grokPermissionsId]: this.#permissions }),
        [grokPlanningId]: this.#isPlanning,
      },
    );
  }

  /**
   * Takes the permission option alone, and only with controls; false means that nothing was
   * stored.
   */
  choose(optionId: string, value: OptionValue): boolean {
    if (!this.#hasControls || optionId !== grokPermissionsId) return false;
    this.#permissions = value;
    return true;
  }

  async configureMode(configuration: Configuration, { modeId, set }: SessionModes): Promise<void> {
    const toPlan = configuration[grokPlanningId] === true;
    // Planning counts as on if either the last order or the session's reported mode says so, which
    // also catches a session that is already in plan mode when this object knows nothing of it.
    const isPlanning = this.#isPlanning || modeId === 'plan';
    // The mode is touched only to enter planning or to leave it. With planning neither wanted nor
    // on, any other mode stays as it is; with planning on but no longer wanted, `default` is set.
    if (!this.#hasControls || (!toPlan && !isPlanning)) return;
    await set(toPlan ? 'plan' : 'default');
    // Recorded only after `set` has succeeded, so a rejected call leaves the last known mode in
    // place.
    this.#isPlanning = toPlan;
  }

  beforePrompt(options: readonly SessionConfigOption[]): AgentNotification | undefined {
    if (!this.#hasControls) return undefined;
    // Takes the value from the options passed in, not from the remembered choice, so Grok hears
    // what is confirmed there.
    const mode = confirmedValues(options)[grokPermissionsId];
    return { method: grokPermissionNotification, params: grokPermissionMetadata(mode) };
  }

  prompting(prompt: PromptIdentity): JsonObject {
    // All three fields change together: otherwise sub-agents or a failure of the earlier prompt
    // would show up under the new one.
    this.#prompt = prompt;
    this.#presented = emptyGrokState;
    this.#stop = undefined;
    return { promptId: prompt.requestId };
  }

  usageIn(metadata: unknown, prior: SessionUsage | undefined): PromptUsage | undefined {
    const promptUsage = grokPromptUsageOf(metadata);
    if (!promptUsage) return undefined;
    const usage = usageAfterPrompt(promptUsage, prior);
    return { usage, promptUsage, cost: grokVendorCostOf(promptUsage) };
  }

  notice(method: string, params: PlainRecord): Notice | undefined {
    if (!method.startsWith(`_${grokNamespace}/`)) return undefined;
    if (method.endsWith('/models')) {
      // Replaces the whole record, so a current model named in it counts again until `options`
      // next clears it.
      this.#models = params;
      return { type: 'options' };
    }
    if (method.endsWith('/settings')) {
      this.#canDecide = params.autoPermissionModeAvailable === true;
      return { type: 'options' };
    }
    return isNotification(params) ? this.#takeUpdate(params) : undefined;
  }

  #takeUpdate(notification: GrokNotification): Notice | undefined {
    if (!this.#prompt) return undefined;
    const { sessionId, requestId } = this.#prompt;
    const owner = { sessionId, promptId: requestId };
    if (!isOfPrompt(notification, owner)) return undefined;
    // Noted before the check for a visible change, so a failure counts even if nothing new is
    // shown. An update without a failure keeps the earlier one.
    this.#stop = grokFailureOf(notification.update) ?? this.#stop;
    const next = grokNotificationAfter(this.#presented, notification, owner);
    // Compares by identity, which works because `grokNotificationAfter` hands back the very same
    // object when nothing changed.
    if (next === this.#presented) return undefined;
    this.#presented = next;
    const { presentation } = next;
    // Carries both versions at once: what to show while the turn runs, and what remains should it
    // end now.
    const activity = {
      shown: presentation,
      ended: finishGrokPresentation(presentation),
      model: presentation.servedModel,
    };
    return { type: 'activity', activity };
  }

  servedCall({ rawInput, _meta: meta }: CallUpdate, serverName: string): ServedCall | undefined {
    const descriptor = meta?.[toolDescriptor];
    const isCall =
      isPlainRecord(descriptor) &&
      descriptor.name === 'use_tool' &&
      descriptor.namespace === 'grok_build';
    if (!isCall) return undefined;
    // `Object` turns null or undefined into an empty object, so a call without input yields
    // undefined fields instead of throwing.
    const { tool_name: name, tool_input: given } = Object(rawInput) as PlainRecord;
    return { toolName: servedName(`${serverName}__`, name), arguments: given };
  }

  get stop(): Stop | undefined {
    return this.#stop;
  }

  permission(request: RequestPermissionRequest, turn: AskingTurn): Promise<PermissionTerms> {
    return grokPermissionTerms(request, turn);
  }

  question(method: string, params: unknown, id: string): AgentQuestion | undefined {
    return method === `_${grokNamespace}/ask_user_question`
      ? grokQuestionOf(params, id)
      : undefined;
  }
}

/**
 * Vouches only for the two records. The session id is not checked here, but `isOfPrompt` compares
 * it strictly with the prompt's own, so a value of another type can't match.
 */
function isNotification(params: PlainRecord): params is PlainRecord & GrokNotification {
  const { update, _meta: meta = {} } = params;
  return isPlainRecord(update) && isPlainRecord(meta);
}
