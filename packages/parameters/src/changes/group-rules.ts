/*
 * Checks an operation against the names of the record's groups and the active one, and answers
 * with a code and a message. It throws nothing for a refusal, so the planner can return the answer
 * as its own rejection.
 */
import { validRequestShape, type ParameterRequest } from './request.ts';
import type { ParameterSnapshot } from './snapshot.ts';

export interface GroupRejection {
  readonly code:
    | 'GROUP_ALREADY_EXISTS'
    | 'GROUP_NOT_FOUND'
    | 'LAST_GROUP_DELETE'
    | 'ACTIVE_GROUP_DELETE';
  readonly message: string;
}

/** Why the record's groups don't allow an operation, or nothing. Malformed requests are refused elsewhere. */
export function groupOperationRejection(
  request: ParameterRequest | undefined,
  snapshot: ParameterSnapshot | undefined,
): GroupRejection | undefined {
  // Nothing here means "no objection from the groups", not that the request is valid.
  if (!snapshot || !validRequestShape(request)) return undefined;
  const { operation } = request;
  const { activeGroup, groups } = snapshot.entry;
  // Own members only: a group called "toString" must not be found on the prototype.
  const exists = (name: string) => Object.hasOwn(groups, name);
  if (operation.kind === 'create-group') {
    return exists(operation.group) ? alreadyExists(operation.group) : undefined;
  }
  if (!exists(operation.group)) {
    const message = `Parameter group "${operation.group}" does not exist.`;
    return { code: 'GROUP_NOT_FOUND', message };
  }
  if (operation.kind === 'rename-group') {
    const { group, nextGroup } = operation;
    // Renaming a group to its own name is allowed.
    return nextGroup !== group && exists(nextGroup) ? alreadyExists(nextGroup) : undefined;
  }
  if (operation.kind !== 'delete-group') return undefined;
  // This comes before the check of the active group, so a sole group that is also active is
  // reported as the last one.
  if (Object.keys(groups).length === 1) {
    return { code: 'LAST_GROUP_DELETE', message: 'The last parameter group cannot be deleted.' };
  }
  return operation.group === activeGroup
    ? { code: 'ACTIVE_GROUP_DELETE', message: 'The active parameter group cannot be deleted.' }
    : undefined;
}

function alreadyExists(name: string): GroupRejection {
  const message = `Parameter group "${name}" already exists.`;
  return { code: 'GROUP_ALREADY_EXISTS', message };
}
