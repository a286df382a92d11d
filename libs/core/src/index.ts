export { onAbort, untilAborted } from './aborts.ts';
export { assertBoundedJson, cloneBoundedJson, type BoundedJsonLimits } from './bounded-json.ts';
export { asBuffer, concatBytes, sameBytes } from './bytes.ts';
export { canonicalJson } from './canonical-json.ts';
export {
  contentDigestOf,
  isContentDigest,
  md5Hex,
  recordDigestOf,
  sha256Hex,
  type ContentDigest,
} from './digests.ts';
export { durationOf } from './durations.ts';
export {
  CodedError,
  codeOf,
  isNotFoundError,
  messageOf,
  stableErrorCode,
  unreachableError,
} from './errors.ts';
export { matchesGlob } from './globs.ts';
export { randomUuid } from './ids.ts';
export {
  escapeSegment,
  formatPointer,
  isArrayIndex,
  memberAt,
  parsePointer,
  resolvePointer,
} from './json-pointer.ts';
export { createKeyedQueue, createSerialQueue, mapInLanes } from './lanes.ts';
export { deepFreeze, getOwn, isPlainRecord, layOver, setOwn, type PlainRecord } from './records.ts';
export {
  assertRootedPath,
  fileNameOf,
  isAtOrBelow,
  joinRootedPath,
  parentPathOf,
  spellingsOf,
  VirtualPathError,
} from './rooted-path.ts';
export { KeptLast, keptLastOf } from './kept-last.ts';
export { retryWhileHeldOpen, retryWhileHeldOpenSync } from './held-open.ts';
export { repeatableNumbers } from './repeatable-numbers.ts';
export { retryAfterHeader } from './retry-after.ts';
export { SingleFlight } from './single-flight.ts';
export {
  runMachine,
  type Decision,
  type RunStep,
  type StepDone,
  type StepEvent,
  type StepFailed,
  type Wait,
} from './state-machine.ts';
export {
  isEqual,
  isJsonObject,
  isJsonValue,
  isWireJson,
  type JsonObject,
  type JsonValue,
} from './strict-json.ts';
export { after, every, pause, waitAtMost } from './timers.ts';
export { Topic, type TopicOptions, type Unsubscribe, type WaitOptions } from './topic.ts';
export { unescapeXml } from './xml-text.ts';
