import { batch, signal } from '@preact/signals';
import { SlicedContainerError } from '@zorlen/bambu-studio-plugin/container';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { BinaryGcodeError, readProgram, stepsOf, type Program } from './program.ts';

/** A machine's program that is looked at, and how far. Follows its file. */
export class ProgramState {
  readonly program = signal<Program | undefined>(undefined);
  /** Why there is nothing to see. */
  readonly problem = signal('');
  /** The highest layer or the last move that is shown, from 0. */
  readonly step = signal(0);
  /** Whether the ways on which the machine doesn't work are shown, too. */
  readonly showsWays = signal(false);
  readonly #project: Pick<Project, 'files'>;
  readonly #path: string;
  readonly #scope: Scope;

  constructor(project: Project, path: string, scope: Scope) {
    this.#project = project;
    this.#path = path;
    this.#scope = scope;
    scope.own(project.follow(path, () => this.read()));
  }

  async read(): Promise<void> {
    try {
      const files = await this.#project.files;
      const bytes = await files.readFile(this.#path);
      this.#show(await readProgram(this.#path, bytes, this.#scope.signal));
      this.problem.value = '';
    } catch (error) {
      if (this.#scope.isClosed) return;
      this.program.value = undefined;
      this.problem.value = problemOf(error);
    }
  }

  /** Shows the whole program the first time; later the place stays that the person looks at. */
  #show(program: Program): void {
    const { value: former } = this.program;
    const last = Math.max(0, stepsOf(program) - 1);
    const wasAtEnd = !former || this.step.value >= stepsOf(former) - 1;
    batch(() => {
      // A rapid move through a clamp is what people look for, while those of a printer only hide the lines.
      if (former?.kind !== program.kind) this.showsWays.value = program.kind === 'milling';
      this.step.value = wasAtEnd ? last : Math.min(this.step.value, last);
      this.program.value = program;
    });
  }
}

function problemOf(error: unknown): string {
  if (error instanceof BinaryGcodeError) {
    return 'This is a packed print program, which Qiv doesn’t open. In PrusaSlicer’s preferences, turn off “Use binary G-code when the printer supports it”, and export it again.';
  }
  if (error instanceof SlicedContainerError) {
    return error.message === 'SLICER_CONTAINER_PLATE_MISSING'
      ? 'This file holds a model, but no program for a printer.'
      : `This print program is damaged or larger than Qiv reads (${error.message}). Slice the model again.`;
  }
  return `The program can’t be shown. ${reasonOf(error)}`;
}
