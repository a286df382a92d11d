import type { JsonObject, JsonValue } from '@zorlen/core';
import { parameterRecordsFolder } from '@zorlen/parameters';
import { groupInForce } from '../parameters/groups.ts';
import type { OpenModel } from './open-model.ts';

/** Which model it is, and what people change of it. Where all that is equal, the shape is the same. */
export function inputsOf(model: OpenModel, values = changedValues(model)): JsonValue {
  return [model.path, digestsOf(model), values ?? null];
}

export function changedValues({ parameters: { changes } }: OpenModel): JsonObject | undefined {
  return changes && groupInForce(changes).values;
}

/** Leaves out the record of values, which is written only after they have come into force. */
function digestsOf({ firstPicture }: OpenModel): JsonObject {
  const files = Object.entries(firstPicture.value?.sources.files ?? {});
  return Object.fromEntries(files.filter(([path]) => !path.startsWith(parameterRecordsFolder)));
}
