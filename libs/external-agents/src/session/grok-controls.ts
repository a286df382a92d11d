// What Grok has beside the protocol: its permissions, its models and what it tells of retries.

import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { getOwn, isPlainRecord, type JsonObject, type PlainRecord } from '@zorlen/core';
import type { Stop } from './failures.ts';
import type { Configuration } from './options.ts';

/** The maker's names of metadata and methods begin with it. */
export const grokNamespace = 'x.ai';
/**
 * The Agent Client Protocol keeps names with a leading underscore for extension methods, so these
 * can't collide with the protocol's own.
 */
export const grokQuestionMethod = `_${grokNamespace}/ask_user_question`;

/**
 * The id serves twice: for the option that is shown, and as the key under which a selection holds
 * the chosen value. Changing it orphans values that were stored under the old one.
 */
export const grokPermissionsId = 'qiv.grok.permissions';
export const grokPlanningId = 'qiv.grok.planning';

/**
 * The keys are the values that are sent, the texts are the names shown for them. isPermissionMode
 * accepts exactly these keys, and their order here is the order in which they are offered.
 */
const permissionModes = {
  ask: 'Ask before changes',
  auto: 'Decide what to ask',
  'always-approve': 'Never ask',
} as const;
export type GrokPermissionMode = keyof typeof permissionModes;

/** Older versions don't know the controls. */
const firstVersion = [1, 0, 52] as const;

/**
 * Compares part by part, and the first part that differs decides: 1.0.51 is too old, 1.0.52
 * passes, and so do 1.1.0 and 2.0.0 although their last part is smaller than 52.
 */
export function grokControlsSupported(agentId: string, metadata: unknown): boolean {
  if (agentId !== 'grok' || !isPlainRecord(metadata) || metadata.grokShell !== true) return false;
  const { agentVersion } = metadata;
  // The number must be followed by white space, a plus sign or the end. "1.0.52+build" therefore
  // counts as 1.0.52, while "1.0.52-beta" doesn't match at all and leaves the controls off.
  const found =
    typeof agentVersion === 'string' && /^(\d+)\.(\d+)\.(\d+)(?=\s|\+|$)/.exec(agentVersion);
  if (!found) return false;
  const [major = 0, minor = 0, patch = 0] = found.slice(1).map(Number);
  const [firstMajor, firstMinor, firstPatch] = firstVersion;
  if (major !== firstMajor) return major > firstMajor;
  return minor !== firstMinor ? minor > firstMinor : patch >= firstPatch;
}

interface GrokSession {
  readonly grokControls: boolean;
  readonly grokAutoAvailable: boolean;
}

/** The agent's options with the application's own in place of those of the same names. */
export function withGrokControls(
  { grokControls, grokAutoAvailable }: GrokSession,
  options: readonly SessionConfigOption[],
  selection: Configuration = {},
): readonly SessionConfigOption[] {
  if (!grokControls) return options;
  const current = options.find(({ id }) => id === grokPermissionsId)?.currentValue;
  // A valid choice in the selection goes before the value that the options already show. Values
  // that are no permission mode are skipped, and 'ask' remains when neither fits.
  const mode = [getOwn(selection, grokPermissionsId), current].find(isPermissionMode) ?? 'ask';
  // Planning is read from the selection alone, so a call without a selection shows it as off,
  // whatever an option in the list says.
  const planning = getOwn(selection, grokPlanningId) === true;
  const isOffered = (value: string) => value !== 'auto' || grokAutoAvailable;
  const offered = Object.entries(permissionModes).filter(([value]) => isOffered(value));
  // Taking out options with these ids first keeps each id single, also when the list has been
  // through this function before.
  return [
    ...options.filter(({ id }) => id !== grokPermissionsId && id !== grokPlanningId),
    {
      type: 'select',
      id: grokPermissionsId,
      name: 'Permissions',
      category: 'mode',
      currentValue: isOffered(mode) ? mode : 'ask',
      options: offered.map(([value, name]) => ({ value, name })),
    },
    { type: 'boolean', id: grokPlanningId, name: 'Plan first', currentValue: planning },
  ];
}

/**
 * The check for an own property keeps inherited names such as "toString" from passing as a mode.
 */
function isPermissionMode(value: unknown): value is GrokPermissionMode {
  return typeof value === 'string' && Object.hasOwn(permissionModes, value);
}

/** Metadata under which a session starts with these permissions. */
export function grokPermissionMetadata(mode: unknown): JsonObject {
  // Anything that is no known mode, undefined included, starts the session with 'ask'.
  const permissionMode = isPermissionMode(mode) ? mode : 'ask';
  return { [`${grokNamespace}/permission_mode`]: permissionMode };
}

export const grokPermissionNotification = `_${grokNamespace}/set_permission_mode`;

/** Nothing when there is no option to choose a model by. */
export function withGrokModels(
  options: readonly SessionConfigOption[],
  reported: unknown,
): readonly SessionConfigOption[] | undefined {
  if (!isPlainRecord(reported)) return undefined;
  const { availableModels, currentModelId } = reported;
  // With no match the index is -1, and reading the list there gives undefined, which the check
  // below turns away along with a malformed report.
  const place = options.findIndex(
    ({ type, category }) => type === 'select' && category === 'model',
  );
  const option = options[place];
  if (option?.type !== 'select' || !Array.isArray(availableModels)) return undefined;
  // An empty array drops a model without a text id, while a single object is kept as one entry. A
  // model without a name is shown by its id.
  const values = availableModels.filter(isPlainRecord).flatMap((model) => {
    const { modelId, name, description } = model;
    if (typeof modelId !== 'string') return [];
    return {
      value: modelId,
      name: typeof name === 'string' ? name : modelId,
      ...(typeof description === 'string' && { description }),
    };
  });
  const currentValue = typeof currentModelId === 'string' ? currentModelId : option.currentValue;
  // Puts the new option at the same place in a copy, so the caller's list stays as it was.
  return options.with(place, { ...option, options: values, currentValue });
}

/**
 * Keyed by the error_type of an update. Types that aren't listed get the defaults that
 * grokFailureOf spreads these entries over.
 */
const retryFailures: Readonly<Record<string, Pick<Stop, 'category' | 'actions'>>> = {
  auth: { category: 'access', actions: ['login'] },
  context_length: { category: 'limit', actions: ['new_session'] },
  rate_limited: { category: 'limit', actions: ['retry'] },
  encrypted_content_mismatch: { category: 'request', actions: ['new_session'] },
  invalid_params: { category: 'request', actions: [] },
  legacy_auth: { category: 'access', actions: [] },
  auth_transient: { category: 'service', actions: ['retry'] },
  http: { category: 'service', actions: ['retry'] },
  server: { category: 'service', actions: ['retry'] },
  idle_timeout: { category: 'service', actions: ['retry'] },
  empty_response: { category: 'service', actions: ['retry'] },
};

/** Why the agent has given up, when the update tells that it has. */
export function grokFailureOf(update: PlainRecord): Stop | undefined {
  const { sessionUpdate, type } = update;
  const textOf = (value: unknown) => (typeof value === 'string' ? value : 'Grok gave up');
  if (sessionUpdate === 'auto_recovery_exhausted') {
    return { category: 'service', title: textOf(update.error), actions: ['retry'] };
  }
  // While the agent is still retrying nothing has failed yet, so the turn must not be stopped by
  // such an update.
  if (sessionUpdate !== 'retry_state' || type === 'retrying') return undefined;
  if (type === 'exhausted') {
    const category = update.is_rate_limited === true ? 'limit' : 'service';
    return { category, title: textOf(update.reason), actions: ['retry'] };
  }
  const known = getOwn(retryFailures, String(update.error_type));
  // The order of the spread matters: a known entry replaces both defaults. "rate_limited" gives
  // 'limit' with a retry, while an unknown or absent type stays 'service' without actions.
  return { category: 'service', actions: [], ...known, title: textOf(update.message) };
}
