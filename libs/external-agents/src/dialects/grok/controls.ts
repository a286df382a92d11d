// What Grok has beside the protocol: its permissions, its planning and its models.

import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { getOwn, isPlainRecord, type JsonObject } from '@zorlen/core';
import type { Configuration } from '../../agents/options.ts';

/** The maker's names of metadata and methods begin with it. */
export const grokNamespace = 'x.ai';

export const grokPermissionsId = 'qiv.grok.permissions';
export const grokPlanningId = 'qiv.grok.planning';

/**
 * The keys are the values that Grok is sent, and their order is the order in which the person sees
 * them.
 */
const permissionModes = {
  ask: 'Ask before changes',
  auto: 'Decide what to ask',
  'always-approve': 'Never ask',
} as const;
export type GrokPermissionMode = keyof typeof permissionModes;

/** Older versions don't know the controls. */
const firstVersion = [1, 0, 52] as const;

export function grokControlsSupported(metadata: unknown): boolean {
  if (!isPlainRecord(metadata) || metadata.grokShell !== true) return false;
  const { agentVersion } = metadata;
  // The version must be followed by a space, a plus sign or the end: "1.0.52 (abc)" and "1.0.52+7"
  // are read, while "1.0.52-beta" is not and counts as unsupported.
  const found =
    typeof agentVersion === 'string' && /^(\d+)\.(\d+)\.(\d+)(?=\s|\+|$)/.exec(agentVersion);
  if (!found) return false;
  const [major = 0, minor = 0, patch = 0] = found.slice(1).map(Number);
  const [firstMajor, firstMinor, firstPatch] = firstVersion;
  // The first part that differs decides. 1.1.0 passes by its minor number though its patch is
  // below 52, 2.0.0 passes by its major number, and 1.0.51 fails at the patch.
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
  // The person's selection goes before the value in the agent's option, and a value that isn't a
  // known mode is passed over in favour of the next. With neither, it is "ask".
  const mode = [getOwn(selection, grokPermissionsId), current].find(isPermissionMode) ?? 'ask';
  const planning = getOwn(selection, grokPlanningId) === true;
  // "auto" can be selected while Grok doesn't offer it. It is then missing from the list, and the
  // current value falls back to "ask" so that it always names an option on offer.
  const isOffered = (value: string) => value !== 'auto' || grokAutoAvailable;
  const offered = Object.entries(permissionModes).filter(([value]) => isOffered(value));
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

function isPermissionMode(value: unknown): value is GrokPermissionMode {
  // An own key is required, so that inherited names such as "toString" don't pass for modes.
  return typeof value === 'string' && Object.hasOwn(permissionModes, value);
}

/** Metadata under which a session starts with these permissions. */
export function grokPermissionMetadata(mode: unknown): JsonObject {
  // Anything unknown, also undefined, starts the session in the mode that asks.
  const permissionMode = isPermissionMode(mode) ? mode : 'ask';
  return { [`${grokNamespace}/permission_mode`]: permissionMode };
}

export const grokPermissionNotification = `_${grokNamespace}/set_permission_mode`;

/** The options with the models that Grok reports. Undefined when there is no option to choose a model by. */
export function withGrokModels(
  options: readonly SessionConfigOption[],
  reported: unknown,
): readonly SessionConfigOption[] | undefined {
  if (!isPlainRecord(reported)) return undefined;
  const { availableModels, currentModelId } = reported;
  const place = options.findIndex(
    ({ type, category }) => type === 'select' && category === 'model',
  );
  // Without a model option the place is -1, which reads as undefined here and ends in the return
  // below. The type is tested again so that TypeScript knows the option as a select.
  const option = options[place];
  if (option?.type !== 'select' || !Array.isArray(availableModels)) return undefined;
  const values = availableModels.filter(isPlainRecord).flatMap((model) => {
    const { modelId, name, description } = model;
    // An entry without an id can't be chosen, so it is dropped; one without a name is shown by its
    // id.
    if (typeof modelId !== 'string') return [];
    return {
      value: modelId,
      name: typeof name === 'string' ? name : modelId,
      ...(typeof description === 'string' && { description }),
    };
  });
  // The reported model replaces the option's value, even if it isn't in the list. A caller who
  // wants a later choice to win must put it back afterwards.
  const currentValue = typeof currentModelId === 'string' ? currentModelId : option.currentValue;
  // A copy with the option in its old place; the given options stay unchanged.
  return options.with(place, { ...option, options: values, currentValue });
}
