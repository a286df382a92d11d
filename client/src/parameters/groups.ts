import { getOwn } from '@zorlen/core';
import type { ParameterGroup, ParameterRecord } from '@zorlen/types';

/** The group whose values the model gets. */
export function groupInForce({ groups, activeGroup }: ParameterRecord): ParameterGroup {
  return getOwn(groups, activeGroup) ?? { values: {} };
}
