import type { ShellPort } from '@zorlen/desktop-shell';
import type { GeometryFailureCode, GeometryTask } from '@zorlen/types';
import type { RuntimeConnection } from '../runtime.ts';
import type { MeasurementRequest } from './requests.ts';

/** The project whose tests run, with what they may use. */
export interface SuiteProject {
  /** The project's folder, as a real path. */
  readonly root: string;
  /** Starts a kernel host for one run. */
  readonly connectRuntime: () => RuntimeConnection;
  /** The project's files and their bundler. */
  readonly connectFiles: () => readonly [files: ShellPort, bundler: ShellPort];
  /** Returns false once the project's folder is no longer open to tests. */
  readonly stillAuthorized: () => boolean;
}

export type JobInput =
  | { readonly kind: 'measurement'; readonly request: MeasurementRequest }
  | {
      readonly kind: 'suite';
      readonly task: Exclude<GeometryTask, { readonly type: 'measure' }>;
      readonly project: SuiteProject;
    };

export type Unavailability = 'cancelled' | 'executor-exited' | 'deadline' | 'engine-error';

const suiteCodes = {
  cancelled: 'GEOMETRY_CANCELLED',
  'executor-exited': 'GEOMETRY_HOST_EXITED',
  deadline: 'GEOMETRY_DEADLINE',
  'engine-error': 'GEOMETRY_UNAVAILABLE',
} as const satisfies Record<Unavailability, GeometryFailureCode>;

/** A job is something that somebody waits for. It is answered once, whoever comes first. */
export class GeometryJob {
  readonly id: number;
  readonly input: JobInput;
  /** The job was called off and answered; the process may still work on it. */
  isCancelled = false;
  lease: RuntimeConnection | undefined;
  stopTimer: () => void = () => undefined;
  readonly #port: ShellPort;
  #isFinished = false;

  constructor(id: number, input: JobInput, port: ShellPort) {
    this.id = id;
    this.input = input;
    this.#port = port;
  }

  get isFinished(): boolean {
    return this.#isFinished;
  }

  get mayRun(): boolean {
    if (this.input.kind === 'measurement') return true;
    return isAuthorized(this.input.project);
  }

  tell(frame: unknown): void {
    if (!this.#isFinished) this.#port.postMessage(frame, []);
  }

  answer(frame: unknown): void {
    if (this.#isFinished) return;
    this.tell(frame);
    this.#isFinished = true;
    this.stopTimer();
    this.#port.close();
  }

  /** Answers that there will be no result. */
  fail(
    message: string,
    code: Unavailability = 'engine-error',
    suiteCode?: GeometryFailureCode,
  ): void {
    const { input } = this;
    if (input.kind === 'measurement') {
      const result = { status: 'interrupted', code, message };
      this.answer({ id: input.request.id, result });
    } else {
      this.answer({ type: 'error', message, transport: { code: suiteCode ?? suiteCodes[code] } });
    }
  }

  /** The kernel host that was lent for it isn't needed any more. */
  release(): void {
    this.lease?.dispose();
    this.lease = undefined;
  }
}

/** A test that fails means no. */
export function isAuthorized({ stillAuthorized }: Pick<SuiteProject, 'stillAuthorized'>): boolean {
  try {
    return stillAuthorized();
  } catch {
    return false;
  }
}
