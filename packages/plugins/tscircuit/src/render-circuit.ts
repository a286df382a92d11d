import { untilAborted, type JsonObject } from '@zorlen/core';
import { beginMain, checkAbort, type ModelExports } from '@zorlen/runtime/kernel-services';
import type { CircuitCompiler, CircuitComponent } from '../libraries/index.js';
import { markCathodes } from './cathodes.ts';
import { textAt, type CircuitJson } from './circuit-json.ts';
import { missingSpiceEngine } from './circuit-issues.ts';
import {
  allowNetsNamedAsOthers,
  tellNetsOfOneWord,
  tellOpenPins,
  tellPressedKeys,
} from './connections.ts';
import { tellWrongHoles } from './edge-holes.ts';
import { fileLibrary } from './element-factories.ts';
import { tellMiddles } from './first-legs.ts';
import { warnOfLengths } from './lengths.ts';
import { isRightAngled } from './parts/body-heights.ts';
import { correctFootprints } from './parts/compiler-footprints.ts';
import { resolveKicadFootprint } from './parts/footprints.ts';
import { warnOfPins } from './pins.ts';
import { warnOfQuantities, withAllDigits } from './quantities.ts';
import { turnHoles } from './turned-holes.ts';

export interface RenderedCircuit {
  readonly circuitJson: CircuitJson;
  /** What authors called their sheets, by the compiler's id of the sheet. */
  readonly authoredSheets: ReadonlyMap<string, string>;
}

export interface RenderOptions {
  readonly online: boolean;
  readonly signal: AbortSignal;
}

/** Compiles the circuit that a model describes, routes its board and checks it. */
export async function renderCircuit(
  { react, core, footprinter }: CircuitCompiler,
  exports: ModelExports,
  parameters: JsonObject,
  { online, signal }: RenderOptions,
): Promise<RenderedCircuit> {
  const component = exports['default'] ?? Object.values(exports).find(isFunction);
  if (component === undefined) {
    throw new Error(
      'tscircuit entry must export a board component: a default export or a named function export.',
    );
  }
  correctFootprints(footprinter);
  turnHoles(core.Hole);
  // The router keeps solved pieces of earlier boards there, and puts them into boards where they don't fit.
  Object.assign(globalThis, { TSCIRCUIT_AUTOROUTER_IN_MEMORY_CACHE: { isSyncCache: false } });
  const circuit = new core.RootCircuit({
    platform: {
      autorouter: 'auto',
      pinSpecificationDrcChecksDisabled: true, // these ask for attributes that change nothing on the board
      footprintLibraryMap: {
        kicad: (name: string) => resolveKicadFootprint(name, online),
        [fileLibrary]: refuseFootprintFile,
      },
      spiceEngineMap: {
        [missingSpiceEngine]: { simulate: async () => ({ simulationResultCircuitJson: [] }) },
      },
    },
  });
  // The compiler reads no messages while it works, and goes on when nobody waits for it any more.
  const stopWhenAborted = () => {
    checkAbort();
    signal.throwIfAborted();
  };
  circuit.on('renderable:renderLifecycle:anyEvent', stopWhenAborted);
  circuit.on('autorouting:progress', stopWhenAborted);
  circuit.add(react.createElement(component, beginMain(parameters)));
  if (circuit.children.some((child) => !child)) {
    throw new Error('The circuit returned nothing. Its function must return a board.');
  }
  for (const component of componentsOf(circuit)) routeInSpiteOfPlacement(component);
  await untilAborted(circuit.renderUntilSettled(), signal);
  const components = [...componentsOf(circuit)];
  const compiled = allowNetsNamedAsOthers(withAllDigits(circuit.getCircuitJson()), components);
  return {
    // People read the first warning first, and the compiler's are often about the schematic's looks.
    circuitJson: [
      ...tellPressedKeys(compiled),
      ...warnOfQuantities(components),
      ...warnOfLengths(components),
      ...tellOpenPins(compiled),
      ...tellNetsOfOneWord(compiled),
      ...tellWrongHoles(compiled),
      ...warnOfPins(components),
      ...tellMiddles(compiled, components),
      ...markCathodes(
        withFootprintNames(withTolerances(compiled, components), components),
        components,
      ),
    ],
    authoredSheets: authoredSheetsOf(components),
  };
}

async function refuseFootprintFile(): Promise<never> {
  throw new Error('Qiv reads no footprint files. Write its pads and holes in a <footprint>.');
}

function isFunction(value: unknown): boolean {
  return typeof value === 'function';
}

type Components = readonly CircuitComponent[];

function* componentsOf({
  children,
}: Pick<CircuitComponent, 'children'>): Generator<CircuitComponent> {
  for (const child of children) {
    yield child;
    yield* componentsOf(child);
  }
}

/**
 * The compiler routes no board on which it has found a part misplaced, and most connectors reach over the edge. So it
 * tells what it finds, but counts nothing.
 */
function routeInSpiteOfPlacement(component: CircuitComponent): void {
  const field = '_pcbPlacementDrcErrorCount';
  if (!(field in component)) return;
  let count: number | null = null; // not known yet
  Object.defineProperty(component, field, {
    get: () => count,
    set(found: number | null) {
      count = found === null ? null : 0;
    },
  });
}

/**
 * Names the footprint also of parts with a model of their own, in whose place another one may be needed, and tells of
 * headers whose pins leave them along the board. The compiler forgets that.
 */
function withFootprintNames(circuitJson: CircuitJson, components: Components): CircuitJson {
  const properties = new Map(
    components.map(({ pcb_component_id: id, _parsedProps }) => [id, _parsedProps]),
  );
  return circuitJson.map((element) => {
    if (element.type !== 'cad_component') return element;
    const { footprint, rightAngle } = properties.get(element['pcb_component_id']) ?? {};
    const name = textAt(element, 'footprinter_string') || footprint;
    if (typeof name !== 'string') return element;
    const isTold = !rightAngle || !name.startsWith('pinrow') || isRightAngled(name);
    return { ...element, footprinter_string: isTold ? name : `${name}_rightangle` };
  });
}

/** The compiler forgets them, and the list of parts to order needs them. */
function withTolerances(circuitJson: CircuitJson, components: Components): CircuitJson {
  const tolerances = new Map(
    components.flatMap(({ source_component_id: id, _parsedProps: properties }) => {
      const tolerance = properties?.['tolerance'];
      return typeof tolerance === 'number' ? [[id, tolerance] as const] : [];
    }),
  );
  return circuitJson.map((element) => {
    if (element.type !== 'source_component') return element;
    const tolerance = tolerances.get(element['source_component_id']);
    return tolerance === undefined ? element : { ...element, tolerance };
  });
}

function authoredSheetsOf(components: Components): Map<string, string> {
  const sheets = new Map<string, string>();
  for (const { componentName, schematic_sheet_id: id, _parsedProps: properties } of components) {
    const name = properties?.['name'];
    if (componentName === 'SchematicSheet' && typeof name === 'string' && typeof id === 'string') {
      sheets.set(id, name);
    }
  }
  return sheets;
}
