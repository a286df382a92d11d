import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { suiteTimes, type GeometryTask } from '@zorlen/types';

// What reaches the geometry host, and what leaves it for a page, is exactly of these forms.

const MAX_STEP_BYTES = 256 * 1024 * 1024;
const MAX_FILES = 256;
const MAX_PATH_CHARACTERS = 4096;
const MAX_PATTERN_CHARACTERS = 1024;
const MAX_MESSAGE_CHARACTERS = 4096;
const MAX_NAME_CHARACTERS = 256;

export interface MeasurementRequest {
  readonly id: number;
  readonly source: {
    readonly format: 'ap242';
    readonly coordinateSystem: 'y-up';
    readonly bytes: Uint8Array;
  };
  readonly occurrences: readonly [{ readonly name: string }, { readonly name: string }];
}

export function measurementRequest(value: unknown): value is MeasurementRequest {
  if (!hasKeys(value, ['id', 'occurrences', 'source'])) return false;
  const { id, source, occurrences } = value;
  if (!isCount(id) || !hasKeys(source, ['bytes', 'coordinateSystem', 'format'])) return false;
  const { bytes, format, coordinateSystem } = source;
  const isSource =
    format === 'ap242' &&
    coordinateSystem === 'y-up' &&
    bytes instanceof Uint8Array &&
    bytes.length > 0 &&
    bytes.length <= MAX_STEP_BYTES;
  if (!isSource || !Array.isArray(occurrences) || occurrences.length !== 2) return false;
  const names = occurrences.map((one: unknown) =>
    hasKeys(one, ['name']) ? one['name'] : undefined,
  );
  return names.every((name) => isText(name, MAX_NAME_CHARACTERS)) && names[0] !== names[1];
}

type SuiteTask = Exclude<GeometryTask, { readonly type: 'measure' }>;

/** A run of tests, or a look at their configuration. */
export function suiteRequest(value: unknown): value is SuiteTask {
  if (hasKeys(value, ['path', 'type'])) {
    return value['type'] === 'read-config' && isText(value['path'], MAX_PATH_CHARACTERS);
  }
  if (!hasKeys(value, ['options', 'type']) || value['type'] !== 'run') return false;
  const { options } = value;
  if (!isPlainRecord(options)) return false;
  const { files, testNamePattern, testTimeout, workUnitLimit, bail, ...others } = options;
  return (
    Object.keys(others).length === 0 &&
    Array.isArray(files) &&
    files.length > 0 &&
    files.length <= MAX_FILES &&
    files.every((file) => isText(file, MAX_PATH_CHARACTERS)) &&
    (testNamePattern === undefined ||
      testNamePattern instanceof RegExp ||
      (typeof testNamePattern === 'string' && testNamePattern.length <= MAX_PATTERN_CHARACTERS)) &&
    (testTimeout === undefined ||
      (isCount(testTimeout) && testTimeout > 0 && testTimeout <= suiteTimes.deadline)) &&
    (workUnitLimit === undefined || (isCount(workUnitLimit) && workUnitLimit > 0)) &&
    (bail === undefined || typeof bail === 'boolean')
  );
}

const refusalCodes: ReadonlySet<unknown> = new Set([
  'unsupported-evidence',
  'invalid-selection',
  'work-limit',
]);
const interruptionCodes: ReadonlySet<unknown> = new Set([
  'cancelled',
  'executor-exited',
  'deadline',
  'engine-error',
]);

/** Whether this may be told to the page that asked. */
export function validMeasurementReply({ id }: MeasurementRequest, reply: unknown): boolean {
  if (!isPlainRecord(reply) || reply['id'] !== id || !isPlainRecord(reply['result'])) return false;
  const { status, code, message, fact } = reply['result'];
  const isMessage = typeof message === 'string' && message.length <= MAX_MESSAGE_CHARACTERS;
  if (status === 'refused') return refusalCodes.has(code) && isMessage;
  if (status === 'interrupted') return interruptionCodes.has(code) && isMessage;
  return status === 'complete' && isPlainRecord(fact) && isFact(fact);
}

function isFact(fact: PlainRecord): boolean {
  const { distance, subjectHash, occurrences, points } = fact;
  return (
    fact['source'] === 'ap242' &&
    fact['assurance'] === 'exact-brep' &&
    fact['unit'] === 'mm' &&
    fact['coordinateSystem'] === 'z-up' &&
    fact['algorithmProfile'] === 'metrova-minimum-distance-v1' &&
    isText(subjectHash, MAX_NAME_CHARACTERS) &&
    isPair(occurrences, (path) => isText(path, MAX_PATH_CHARACTERS)) &&
    Number.isFinite(distance) &&
    (distance as number) >= 0 &&
    isPair(points, isPoint)
  );
}

function isPair(value: unknown, isMember: (member: unknown) => boolean): boolean {
  return Array.isArray(value) && value.length === 2 && value.every(isMember);
}

function isPoint(value: unknown): boolean {
  return Array.isArray(value) && value.length === 3 && value.every(Number.isFinite);
}

function isText(value: unknown, maxCharacters: number): boolean {
  return typeof value === 'string' && value !== '' && value.length <= maxCharacters;
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

function hasKeys(value: unknown, keys: readonly string[]): value is PlainRecord {
  return isPlainRecord(value) && Object.keys(value).toSorted().join() === keys.join();
}
