// Only what the plug-in calls: the packages' own declarations take the compiler several seconds.
import type { CircuitElement, CircuitJson } from '../src/circuit-json.ts';
import type { Footprinter } from '../src/parts/compiler-footprints.ts';
import type { HoleClass } from '../src/turned-holes.ts';

export interface CircuitComponent {
  readonly lowercaseComponentName?: string;
  readonly componentName: string;
  /** The compiler's own for those that have none in the circuit. */
  readonly name: string;
  readonly children: readonly CircuitComponent[];
  /** As the circuit has them. */
  readonly props?: Readonly<Record<string, unknown>>;
  readonly _parsedProps?: Readonly<Record<string, unknown>>;
  readonly source_component_id?: unknown;
  readonly schematic_sheet_id?: unknown;
  readonly pcb_component_id?: unknown;
  getNameAndAliases(): readonly string[];
}

export interface RootCircuit {
  readonly children: readonly CircuitComponent[];
  add(element: unknown): void;
  on(event: string, listener: () => void): void;
  renderUntilSettled(): Promise<void>;
  getCircuitJson(): CircuitJson;
}

export interface ElementLibrary {
  readonly default: Readonly<Record<string, unknown>>;
}

export interface CircuitCompiler {
  readonly react: ElementLibrary & {
    createElement(component: unknown, properties: object): unknown;
  };
  readonly jsxRuntime: ElementLibrary;
  readonly core: {
    readonly RootCircuit: new (options: { platform: object }) => RootCircuit;
    readonly Hole: HoleClass;
  };
  /** The compiler asks it for the footprints that circuits name. */
  readonly footprinter: Footprinter;
}
export function loadCompiler(): Promise<CircuitCompiler>;

type Convert<Result> = (circuitJson: CircuitJson, options?: object) => Result;

export function loadDrawings(): Promise<{
  readonly convertCircuitJsonToSchematicSvg: Convert<string>;
  readonly convertCircuitJsonToPcbSvg: Convert<string>;
}>;

export function loadLists(): Promise<{
  convertCircuitJsonToBomRows(input: {
    circuitJson: CircuitJson;
    resolvePart(found: {
      pcb_component: CircuitElement;
      source_component: CircuitElement;
    }): Promise<{ footprint: string }>;
  }): Promise<
    readonly {
      readonly comment: string;
      readonly supplier_part_number_columns?: Readonly<Record<string, string>> | undefined;
      readonly value: string;
      readonly footprint: string;
    }[]
  >;
  convertBomRowsToCsv(rows: readonly object[]): string;
  readonly convertCircuitJsonToReadableNetlist: Convert<string>;
}>;

export function loadBoardConverter(): Promise<{
  readonly convertCircuitJsonToGltf: Convert<Promise<unknown>>;
  /** Fails for a part whose model can't be had or read. What it has loaded, the conversion uses. */
  loadCadComponentMesh(part: CircuitElement): Promise<unknown>;
}>;

/** A stroke of a letter, in parts of the font's size. */
export interface Stroke {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
}

export interface Alphabet {
  readonly glyphLineAlphabet: Readonly<Record<string, readonly Stroke[]>>;
  /** How far the next letter stands. */
  readonly glyphAdvanceRatio: Readonly<Record<string, number>>;
  readonly glyphWidthRatio: number;
  readonly strokeWidthRatio: number;
}
export function loadAlphabet(): Promise<Alphabet>;
