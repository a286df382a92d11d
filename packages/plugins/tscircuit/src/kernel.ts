/*
 * Builds circuits from model files with the tscircuit compiler and turns the result into drawings,
 * 3D pictures and files. `initialize` has to come first: it registers the modules that models may
 * import and makes the context that `evaluate`, `render` and the export receive. `evaluate` runs
 * the model once and puts its circuit JSON, with the ids of its sheets, into a handle. `render`
 * and the export work from that handle and don't run the model again.
 */
import type {
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelExportRequest,
  KernelExportResult,
  KernelRenderRequest,
  KernelRenderResult,
  KernelRuntime,
  KernelSourceRequest,
} from '@zorlen/runtime';
import {
  createExportFile,
  createModelIssue,
  declareDefaultParameters,
  describeModelModule,
  extractDefaultParameters,
  loadModelModule,
  registerKernelModule,
} from '@zorlen/runtime/kernel-services';
import { loadAlphabet, loadCompiler, type CircuitCompiler } from '../libraries/index.js';
import { circuitJsonToGlb, type GlbConvention } from './board/conversion.ts';
import { TscircuitBuildError } from './build-error.ts';
import type { CircuitJson } from './circuit-json.ts';
import {
  collectCircuitIssues,
  leftOutSimulationIssues,
  orphanPartIssues,
  unprintedLetterIssues,
} from './circuit-issues.ts';
import { drawPcb, drawSchematic } from './drawings.ts';
import { adaptLibrary } from './element-factories.ts';
import { kernelId, packages } from './identity.ts';
import { writeNetlist } from './netlist.ts';
import type {
  BoardExportOptions,
  BoardViewOptions,
  KernelOptions,
  PcbOptions,
  SchematicOptions,
} from './options.ts';
import { withOfflineFetch } from './parts/offline-fetch.ts';
import { writePartsList } from './parts-list.ts';
import { renderCircuit } from './render-circuit.ts';
import { sheetsOf } from './sheets.ts';
import type { TscircuitHandle } from './snapshot.ts';

export { deserializeHandle, serializeHandle } from './snapshot.ts';
/**
 * `export` is a reserved word, so the function needs another name here and gets this one only on
 * its way out.
 */
export { exportCircuit as export };

interface TscircuitContext {
  readonly compiler: CircuitCompiler;
  readonly online: boolean;
}

export async function initialize(
  { parts }: KernelOptions = {},
  runtime: KernelRuntime,
): Promise<TscircuitContext> {
  const compiler = await loadCompiler();
  const { react, jsxRuntime, core } = compiler;
  const element = { package: packages.react };
  const circuit = { exports: core, package: packages.core };
  registerKernelModule(runtime, {
    ...element,
    name: 'react',
    exports: adaptLibrary(react),
    globalName: 'React',
  });
  registerKernelModule(runtime, {
    ...element,
    name: 'react/jsx-runtime',
    exports: adaptLibrary(jsxRuntime),
  });
  // Both names lead to the same `core` object, so a model that imports from one and a library that
  // imports from the other share their classes.
  registerKernelModule(runtime, { ...circuit, name: '@tscircuit/core' });
  registerKernelModule(runtime, { ...circuit, name: 'tscircuit' });
  // The import resolves but brings no values: types from it work, since they vanish before the
  // model runs.
  registerKernelModule(runtime, { name: '@tscircuit/props', exports: {}, package: packages.props });
  runtime.logger.debug('Initialized tscircuit kernel with @tscircuit/core');
  // Without the `parts` option this is false, so offline is the default.
  return { compiler, online: parts === 'online' };
}

const parametersIdentity = {
  id: 'urn:zorlen:tscircuit:parameters',
  name: 'TscircuitParameters',
};

export function describe({ entryPath }: KernelSourceRequest, runtime: KernelRuntime) {
  return describeModelModule({ kernelId, entryPath }, runtime, (exports) =>
    declareDefaultParameters(extractDefaultParameters(exports), parametersIdentity),
  );
}

export async function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  { compiler, online }: TscircuitContext,
): Promise<KernelEvaluateResult<TscircuitHandle>> {
  const model = await loadModelModule({ kernelId, entryPath }, runtime);
  if (!model.success) throw new TscircuitBuildError(model.issues);
  const { exports, ...run } = model.data;
  const { signal } = runtime;
  // The catch covers only the build. What the model or the compiler throws becomes a
  // `TscircuitBuildError` with an issue and the first error as its cause; errors from the steps
  // below pass unchanged.
  const { value, issues } = await withOfflineFetch(
    () => renderCircuit(compiler, exports, parameters, { online, signal }),
    { online },
  ).catch((error: unknown) => {
    throw new TscircuitBuildError([createModelIssue(error, { kernelId, ...run })], {
      cause: error,
    });
  });
  const { circuitJson, authoredSheets } = value;
  const { instances, sheetIds } = sheetsOf(circuitJson, authoredSheets);
  const hasBoard = circuitJson.some(({ type }) => type === 'pcb_board');
  const hasSchematic = circuitJson.some(({ type }) => type.startsWith('schematic_'));
  // `views` and `exports` are set only to narrow what is offered when there is no board. A circuit
  // with nothing but schematic elements gets the view "schematic" and the three lists; an empty
  // one gets no view at all. With a board, spreading `false` adds neither key.
  return {
    handle: { circuitJson, sheets: sheetIds },
    issues: [
      ...collectCircuitIssues(circuitJson),
      ...orphanPartIssues(circuitJson),
      ...leftOutSimulationIssues(circuitJson),
      ...unprintedLetterIssues(circuitJson, await loadAlphabet()),
      ...issues,
    ],
    ...(!hasBoard && {
      views: hasSchematic ? ['schematic'] : [],
      exports: ['bom', 'netlist', 'circuit'],
    }),
    ...(hasSchematic && { instances: { schematic: instances } }),
  };
}

/** The axes and the unit that all GLB pictures have. */
const displayConvention: GlbConvention = {
  coordinateSystem: 'y-up',
  unit: { length: 'meter' },
};

export async function render(
  { handle, view, instance, options, content }: KernelRenderRequest<TscircuitHandle>,
  _runtime: KernelRuntime,
  { online }: TscircuitContext,
): Promise<KernelRenderResult> {
  const { circuitJson, sheets } = handle;
  if (view === 'schematic') {
    const sheetId = instance === undefined ? undefined : sheets.get(instance);
    // Without this check, an unknown instance would reach `drawSchematic` with an undefined sheet
    // id, just as if no instance had been asked for.
    if (instance !== undefined && sheetId === undefined) {
      throw new Error(`Unknown schematic sheet instance: ${instance}`);
    }
    return { content: await drawSchematic(circuitJson, options as SchematicOptions, sheetId) };
  }
  if (view === 'pcb') return { content: await drawPcb(circuitJson, options as PcbOptions) };
  // Every view other than "schematic" and "pcb" ends here. The axes and unit are fixed, while the
  // board export takes them from its options.
  return circuitJsonToGlb(circuitJson, displayConvention, {
    ...(options as BoardViewOptions),
    includeEdges: content?.includeEdges === true,
    online,
  });
}

async function exportCircuit(
  { exportId, handle: { circuitJson }, options, content }: KernelExportRequest<TscircuitHandle>,
  _runtime: KernelRuntime,
  { online }: TscircuitContext,
): Promise<KernelExportResult> {
  // The handle carries no issues, so they are collected again from the circuit JSON, without the
  // further checks that `evaluate` makes.
  const issues = collectCircuitIssues(circuitJson);
  if (exportId === 'board') {
    const { finish, coordinateSystem, unit } = options as BoardExportOptions;
    const includeEdges = content?.includeEdges === true;
    const board = await circuitJsonToGlb(
      circuitJson,
      { coordinateSystem, unit },
      { finish, includeEdges, online },
    );
    const file = createExportFile('glb', 'model.glb', board.content);
    return { files: [file], issues: [...issues, ...board.issues] };
  }
  const list = await writeList(exportId, circuitJson);
  // A list whose text is empty is still an array and passes; only an id that `writeList` doesn't
  // know gives undefined.
  if (!list) {
    throw new Error(`Export '${JSON.stringify(exportId)}' is not supported by tscircuit.`);
  }
  const [name, extension, text] = list;
  const bytes = new TextEncoder().encode(text);
  return { files: [createExportFile(extension, `${name}.${extension}`, bytes)], issues };
}

/**
 * Gives the file's name, its extension and its text, so that "bom" becomes "bom.csv", or undefined
 * for an unknown id.
 */
async function writeList(
  exportId: string,
  circuitJson: CircuitJson,
): Promise<[name: string, extension: string, text: string] | undefined> {
  if (exportId === 'circuit') return ['circuit', 'json', JSON.stringify(circuitJson, null, 2)];
  if (exportId !== 'bom' && exportId !== 'netlist') return undefined;
  if (exportId === 'bom') return ['bom', 'csv', await writePartsList(circuitJson)];
  return ['netlist', 'txt', await writeNetlist(circuitJson)];
}
