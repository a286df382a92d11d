import { untilAborted, type JsonObject } from '@zorlen/core';
import { checkAbort, type ModelExports } from '@zorlen/runtime/kernel-services';
import type { CircuitCompiler, CircuitComponent } from '../libraries/index.js';
import type { CircuitJson } from './circuit-json.ts';
import { resolveKicadFootprint } from './parts/footprints.ts';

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
  { react, core }: CircuitCompiler,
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
  const circuit = new core.RootCircuit({
    platform: {
      autorouter: 'auto',
      footprintLibraryMap: { kicad: (name: string) => resolveKicadFootprint(name, online) },
    },
  });
  // The compiler reads no messages while it works, and goes on when nobody waits for it any more.
  const stopWhenAborted = () => {
    checkAbort();
    signal.throwIfAborted();
  };
  circuit.on('renderable:renderLifecycle:anyEvent', stopWhenAborted);
  circuit.on('autorouting:progress', stopWhenAborted);
  circuit.add(react.createElement(component, structuredClone(parameters)));
  if (circuit.children.some((child) => !child)) {
    throw new Error('The circuit returned nothing. Its function must return a board.');
  }
  await untilAborted(circuit.renderUntilSettled(), signal);
  return { circuitJson: circuit.getCircuitJson(), authoredSheets: authoredSheetsOf(circuit) };
}

function isFunction(value: unknown): boolean {
  return typeof value === 'function';
}

function authoredSheetsOf({ children }: Pick<CircuitComponent, 'children'>): Map<string, string> {
  const sheets = new Map<string, string>();
  const visit = (component: CircuitComponent) => {
    const { componentName, schematic_sheet_id: id, _parsedProps: properties } = component;
    const name = properties?.['name'];
    if (componentName === 'SchematicSheet' && typeof name === 'string' && typeof id === 'string') {
      sheets.set(id, name);
    }
    component.children.forEach(visit);
  };
  children.forEach(visit);
  return sheets;
}
