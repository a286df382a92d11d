/*
 * Shares one instance of a costly resource per group among its holders in a process. A hold finds
 * the state marked on the group object, joins the entry there or starts a creation, and counts
 * itself; the last release empties the group and disposes of the value. A directory on the global
 * object maps names to declarations, so that two different group objects can't hold under one
 * name. State and directory carry an ABI number, which is compared before use.
 */
import { CodedError } from '@zorlen/core';
import type {
  RealmGroup,
  RealmHold,
  RealmHoldRequest,
  RealmResources,
} from '../contracts/kernel-runtime.ts';
import { hide, ownValue, pluginAbi } from '../plugins/hidden-markers.ts';

// Groups and their directory are marked on shared objects, not kept in this module: a plug-in that brought
// its own copy of this package must find what the others hold.

const directoryKey = Symbol.for('@zorlen/runtime/realm-directory');
const groupStateKey = Symbol.for('@zorlen/runtime/realm-group');

interface RealmDirectory {
  readonly abi: number;
  /** The declarations whose resources are held, by name. */
  readonly holders: Map<string, RealmGroup>;
}

/**
 * Stays on the group object for good, while the entry comes and goes: it is unset before the first
 * hold, after the last release and after a failed creation.
 */
interface GroupState {
  readonly abi: number;
  entry?: HeldEntry | undefined;
}

interface HeldEntry {
  readonly key: string;
  /** Pending while the resource is being made. */
  readonly value: Promise<unknown>;
  readonly dispose: (value: unknown) => void;
  /**
   * Counts the holds from before the value is ready, so those that wait for the creation are
   * included.
   */
  holders: number;
}

/** A shared resource was refused; the reason tells what doesn't fit. */
class RealmRefusalError extends CodedError {
  readonly reason: 'build' | 'declaration' | 'runtime';
  readonly details: Readonly<Record<string, string | number>>;

  constructor(
    message: string,
    details: { readonly reason: RealmRefusalError['reason']; [detail: string]: string | number },
  ) {
    super('REALM_REFUSED', message);
    this.reason = details.reason;
    this.details = details;
  }
}

export const realmResources: RealmResources = {
  async hold<Resource>(request: RealmHoldRequest<Resource>): Promise<RealmHold<Resource>> {
    const { group, key } = request;
    const state = stateOf(group);
    // Looks again after each wait, since yet another key may have taken the place in the meantime.
    while (state.entry && state.entry.key !== key)
      await refuseWhenMade(state, state.entry, request);
    // Nothing is awaited between the check above and this assignment, so two holds at the same
    // time can't both create. A refusal in startCreation leaves the entry unset.
    const entry = (state.entry ??= startCreation(request));
    entry.holders += 1;
    try {
      const value = (await entry.value) as Resource;
      let isHeld = true;
      const release = () => {
        // Makes release idempotent: a second call would otherwise take away the count of another
        // holder.
        if (!isHeld) return;
        isHeld = false;
        entry.holders -= 1;
        if (entry.holders > 0) return;
        // Comes before dispose, so that the group is open for a new creation even when dispose
        // throws.
        free(group, state, entry);
        entry.dispose(value);
      };
      return { value, release };
    } catch (error) {
      free(group, state, entry); // the next hold tries again
      throw error;
    }
  },
};

/** Waits while another variant is being made. Its failure, or its holders' release, makes room. */
async function refuseWhenMade(
  state: GroupState,
  entry: HeldEntry,
  { group: { name }, key }: Pick<RealmHoldRequest<never>, 'group' | 'key'>,
): Promise<void> {
  // Turns the failure into false, since it belongs to the holds that asked for that creation and
  // not to this one.
  const isMade = await entry.value.then(
    () => true,
    () => false,
  );
  // Returning sends the caller back to its loop. An entry that was made and is still in place
  // means a real conflict.
  if (!isMade || state.entry !== entry) return;
  throw new RealmRefusalError(
    `This realm already holds "${entry.key}" for "${name}" and cannot also hold "${key}".`,
    { reason: 'build', group: name, heldKey: entry.key, requestedKey: key },
  );
}

function startCreation<Resource>(request: RealmHoldRequest<Resource>): HeldEntry {
  const { group, key } = request;
  const { holders } = realmDirectory();
  // A name without a holder passes, as does the same group object; a different object of that name
  // is refused.
  if ((holders.get(group.name) ?? group) !== group) {
    throw new RealmRefusalError(
      `Another declaration of realm group "${group.name}" already holds its instance in this realm.`,
      { reason: 'declaration', group: group.name },
    );
  }
  holders.set(group.name, group);
  // A create that throws at once also gives a rejected promise, so hold deals with both kinds of
  // failure in one place. The count starts at 0 because hold adds its caller itself.
  return {
    key,
    value: Promise.try(() => request.create()),
    dispose: (value) => request.dispose?.(value as Resource),
    holders: 0,
  };
}

function free(group: RealmGroup, state: GroupState, entry: HeldEntry): void {
  // Several holds may fail with one creation and each comes here. A later one must not clear an
  // entry that a new hold has made since.
  if (state.entry !== entry) return;
  state.entry = undefined;
  realmDirectory().holders.delete(group.name);
}

function stateOf(group: RealmGroup): GroupState {
  const known = ownValue(group, groupStateKey) as GroupState | undefined;
  if (known) return admitAbi(known);
  const state: GroupState = { abi: pluginAbi };
  hide(group, groupStateKey, state);
  return state;
}

/** What is held in this process, by group. */
export function realmDirectory(): RealmDirectory {
  const realm = globalThis as { [directoryKey]?: RealmDirectory };
  const directory = (realm[directoryKey] ??= { abi: pluginAbi, holders: new Map() });
  // The shape is checked first, because the message of admitAbi quotes the number it finds.
  if (typeof directory.abi !== 'number' || !(directory.holders instanceof Map)) {
    throw new RealmRefusalError(
      `This realm's shared resources were not written by @zorlen/runtime plugin ABI ${pluginAbi}.`,
      { reason: 'runtime', requestedAbi: pluginAbi },
    );
  }
  return admitAbi(directory);
}

function admitAbi<Shared extends { readonly abi: number }>(shared: Shared): Shared {
  if (shared.abi === pluginAbi) return shared;
  throw new RealmRefusalError(
    `This realm's shared resources belong to plugin ABI ${shared.abi}, but this runtime requires ${pluginAbi}. Align @zorlen/runtime versions.`,
    { reason: 'runtime', abi: shared.abi, requestedAbi: pluginAbi },
  );
}
