import { assertRootedPath, CodedError, isPlainRecord } from '@zorlen/core';
import { qivPathPolicy } from '@zorlen/filesystem';
import { parameterRecordsFolder } from '@zorlen/parameters';
import type { FileStep } from '../actors/agent-steps.ts';

export interface RevocableView {
  /** The same files, as long as the view isn't revoked. */
  over<Files extends object>(files: Files): Files;
  /** Runs a tool for which others write the saved values of a model or, where none is named, the project's packages. */
  during<Result>(work: () => Promise<Result>, model?: string): Promise<Result>;
  readonly isRevoked: boolean;
  /** Settles once nothing that was begun through the view can write any more. */
  revoke(): Promise<void>;
}

export interface RevocableViewOptions {
  /** Hears of each write. */
  readonly changed: () => void;
  /** Begins a change of files, and returns what ends it. Without paths, any file may change. */
  readonly begin: (change: {
    readonly step?: FileStep | undefined;
    /** The files that may change, and folders of such files. */
    readonly paths?: readonly string[] | undefined;
  }) => Promise<(written?: Uint8Array) => Promise<void>>;
}

const packageFiles = ['package.json', 'package-lock.json'];

const writes = /^(?:write|mkdir|rmdir|unlink|rename|copy|delete|apply|set)/;

/** Files for tools that may work in them for a time. */
export function createRevocableView({ changed, begin }: RevocableViewOptions): RevocableView {
  const running = new Set<Promise<unknown>>();
  let isRevoked = false;

  const track = <Result>(name: string, result: Promise<Result>): Promise<Result> => {
    const settled = result.then(
      () => writes.test(name) && changed(),
      () => undefined,
    );
    running.add(settled);
    void settled.finally(() => running.delete(settled));
    return result;
  };
  const write = async (change: Change, operation: () => unknown): Promise<unknown> => {
    const { step, paths = step && [step.path] } = change;
    const end = await begin({ step, paths });
    let written: Uint8Array | undefined;
    try {
      const result = await operation();
      const isRefused = isPlainRecord(result) && result['status'] === 'conflict';
      if (!isRefused) written = change.data;
      return result;
    } finally {
      await end(written);
    }
  };
  const call = (name: string, parameters: readonly unknown[], operation: () => unknown) => {
    if (isRevoked) {
      const refusal = new CodedError('EACCES', 'This turn is over, and its tools with it.');
      if (name.endsWith('Stream')) throw refusal;
      return Promise.reject(refusal);
    }
    const change = writes.test(name) ? changeOf(name, parameters) : undefined;
    const result = change ? write(change, operation) : operation();
    return result instanceof Promise ? track(name, result) : result;
  };

  return {
    over: (files) =>
      new Proxy(files, {
        get(target, name) {
          const value: unknown = Reflect.get(target, name, target);
          if (typeof value !== 'function' || typeof name === 'symbol') return value;
          return (...parameters: readonly unknown[]) =>
            call(name, parameters, () => Reflect.apply(value, target, parameters));
        },
      }),
    during(work, model) {
      // A path that leads elsewhere is refused by the tool itself, so it isn't checked here.
      const paths =
        model === undefined ? packageFiles : [`${parameterRecordsFolder}/${model}.json`];
      return track('during', write({ paths }, work) as ReturnType<typeof work>);
    },
    get isRevoked() {
      return isRevoked;
    },
    async revoke() {
      isRevoked = true;
      await Promise.all(running);
    },
  };
}

interface Change {
  readonly step?: FileStep;
  readonly paths?: readonly string[];
  /** What the file holds then. */
  readonly data?: Uint8Array | undefined;
}

/** What a call changes in the history's files, if anything. */
function changeOf(name: string, [first, second]: readonly unknown[]): Change | undefined {
  switch (name) {
    case 'mkdir':
      return undefined;
    case 'writeFile':
    case 'writeFileStream':
    case 'unlink':
    case 'setFileMode':
      return changeAt(first, name === 'writeFile' ? second : undefined);
    case 'writeFileChecked':
    case 'deleteFileChecked':
      return isPlainRecord(first) ? changeAt(first['path'], first['data']) : {};
    default:
      return {};
  }
}

function changeAt(given: unknown, data: unknown): Change | undefined {
  const path = assertRootedPath(String(given));
  if (!qivPathPolicy.classify(path).versioned) return undefined;
  const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data;
  return { step: { path }, data: bytes instanceof Uint8Array ? bytes : undefined };
}
