import { signal } from '@preact/signals';
import { readPlateProgram, SlicedContainerError } from '@zorlen/bambu-studio-plugin/container';
import { GcodeParser, type Toolpath, type ToolpathLayer } from '@zorlen/slicer-plugin/toolpath';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { isPackedProgram } from './names.ts';

/** How much is read before the page has a turn again. */
const PIECE_BYTES = 1024 * 1024;

/** A print program that is looked at, and which of its layers. Follows its file. */
export class ProgramState {
  readonly toolpath = signal<Toolpath | undefined>(undefined);
  /** Why there is nothing to see. */
  readonly problem = signal('');
  /** The highest layer that is shown, from 0. */
  readonly layer = signal(0);
  /** Whether the ways on which nothing is printed are shown, too. */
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
      const program = isPackedProgram(this.#path) ? readPlateProgram(bytes) : bytes;
      this.#show(await parseInTurns(program, this.#scope.signal));
      this.problem.value = '';
    } catch (error) {
      if (this.#scope.isClosed) return;
      this.toolpath.value = undefined;
      this.problem.value = problemOf(error);
    }
  }

  /** Shows all layers the first time; later the layer stays that the person looks at. */
  #show(toolpath: Toolpath): void {
    const { value: former } = this.toolpath;
    const top = Math.max(0, toolpath.layers.length - 1);
    const wasAtTop = !former || this.layer.value >= former.layers.length - 1;
    this.layer.value = wasAtTop ? top : Math.min(this.layer.value, top);
    this.toolpath.value = toolpath;
  }
}

async function parseInTurns(program: Uint8Array, signal: AbortSignal): Promise<Toolpath> {
  const parser = new GcodeParser(program.length / 28);
  for (let start = 0; start < program.length; start += PIECE_BYTES) {
    parser.push(program.subarray(start, start + PIECE_BYTES));
    await new Promise((resolve) => setTimeout(resolve));
    signal.throwIfAborted();
  }
  return parser.finish();
}

function problemOf(error: unknown): string {
  if (error instanceof SlicedContainerError) {
    return error.message === 'SLICER_CONTAINER_PLATE_MISSING'
      ? 'This file holds a model, but no program for a printer.'
      : `This print program is damaged or larger than Qiv reads (${error.message}). Slice the model again.`;
  }
  return `The program can’t be shown. ${reasonOf(error)}`;
}

/** "Layer 12 of 50 · 2.4 mm · after 1 h 5 min" */
export function describeLayer(toolpath: Toolpath, layer: ToolpathLayer): string {
  const { layers } = toolpath;
  const height = layer.z === undefined ? [] : [`${Number(layer.z.toFixed(3))} mm`];
  const parts = [`Layer ${layer.index + 1} of ${layers.length}`, ...height];
  // The moves take longer than their speeds tell: the slicer's estimate knows how printers speed up and brake.
  const share = layer.endTime / (layers.at(-1)!.endTime || 1);
  return [...parts, `${describeTime(share * timeOf(toolpath))} printed`].join(' · ');
}

export function describeTime(seconds: number): string {
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${Math.max(1, minutes)} min`;
  return `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
}

/** What the slicer estimated, else what the moves alone take. */
export function timeOf({ headerEstimate, layers }: Toolpath): number {
  return headerEstimate?.seconds ?? layers.at(-1)?.endTime ?? 0;
}
