/*
 * Starts the WebAssembly libraries and joins the calls of all groups into one flat object that
 * works on shared tables of objects. Modelling calls go through a wrapper that first checks for an
 * abort and notes failures in a trace, which the runtime calls are given too. Names carry the
 * grouping: calls of the groups for deforming and for the runtime get a prefix with two
 * underscores, and members of enumerations become plain numbers under names with one. The
 * libraries have to be up before any call is put together, since the groups take them as
 * arguments.
 */
import { basename } from 'node:path';
import { builtInOcctBuild, initOcct, type OpenCascadeInstance } from '@zorlen/opencascade';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import { messageOf } from '@zorlen/core';
import { bodyCalls } from './bodies/calls.ts';
import { checkCalls } from './bodies/check.ts';
import { distanceCalls } from './bodies/distance.ts';
import { edgeAngleCalls } from './bodies/edge-angles.ts';
import { faceCalls } from './bodies/face-calls.ts';
import { fileCalls } from './bodies/file-calls.ts';
import { recordCalls } from './bodies/from-record.ts';
import { occtFileCalls } from './bodies/occt-files.ts';
import { locateCalls } from './bodies/locate.ts';
import { measureCalls } from './bodies/measure.ts';
import { toleranceCalls } from './bodies/tolerances.ts';
import { topologyCalls } from './bodies/topology.ts';
import { type KernelModuleOptions, type RawCalls, type RawModule } from './contract.ts';
import { enumerations } from './records.ts';
import { curveCalls } from './curves/calls.ts';
import { meshCalls } from './meshes/calls.ts';
import { startSimplifier } from './meshes/decimate.ts';
import { startManifold } from './meshes/manifold.ts';
import { rayCalls } from './meshes/rays.ts';
import { meshWorkCalls } from './meshes/work-calls.ts';
import { createTables, type Kernel } from './objects.ts';
import { booleanCalls } from './operations/booleans.ts';
import { seamCalls } from './operations/dissolve-edges.ts';
import { circleCalls } from './operations/exact-circles.ts';
import { defeatureCalls } from './operations/defeature.ts';
import { faceEditCalls } from './operations/face-edits.ts';
import { extensionCalls } from './operations/extend-face.ts';
import { faceBumpCalls } from './operations/face-bumps.ts';
import { fitCalls } from './operations/fit-surface.ts';
import { offsetCalls } from './operations/offsets.ts';
import { drawingCalls } from './operations/hidden-lines.ts';
import { pathSweepCalls } from './operations/path-sweeps.ts';
import { primitiveCalls } from './operations/primitives.ts';
import { roundCalls } from './operations/rounds.ts';
import { sectionCalls } from './operations/section.ts';
import { projectionCalls } from './operations/project.ts';
import { sheetFilletCalls } from './operations/sheet-fillet.ts';
import { sheetEditCalls } from './operations/sheet-edits.ts';
import { sheetCalls } from './operations/sheets.ts';
import { skinCalls } from './operations/skin.ts';
import { sliceCalls } from './operations/slice.ts';
import { deformCalls } from './operations/space-maps.ts';
import { swingCalls } from './operations/swing.ts';
import { sweepCalls } from './operations/sweeps.ts';
import { trimCalls } from './operations/trim.ts';
import { surfaceCalls } from './surfaces/calls.ts';
import { usdCalls } from './usd/calls.ts';
import {
  createRuntimeCalls,
  createRuntimeGroup,
  type RuntimeCalls,
  type TraceEntry,
} from './runtime/calls.ts';
import { createMemoryFiles } from './runtime/files.ts';

/** Starts OpenCascade and puts the kernel's calls together. */
export async function createKernelModule(options: KernelModuleOptions = {}): Promise<RawModule> {
  // The three start side by side, and if one of them fails, the whole module fails with its error.
  const [oc, manifold, simplifier] = await Promise.all([
    startOcct(options),
    startManifold(),
    startSimplifier(),
  ]);
  // All five tables come from one maker and so share one counter. If the first body is 1, a curve
  // made next is 2, and looking up 2 among the bodies throws rather than finding a wrong object.
  const createTable = createTables();
  const kernel: Kernel = {
    oc,
    bodies: createTable('body'),
    curves: createTable('curve'),
    surfaces: createTable('surface'),
    polys: createTable('mesh'),
  };
  // This one array is filled by the wrappers and handed to the runtime calls, so it has to be
  // changed in place and not replaced.
  const trace: TraceEntry[] = [];
  const files = createMemoryFiles();
  const calls: Omit<RawCalls, keyof RuntimeCalls> = {
    ...curveCalls(kernel),
    ...surfaceCalls(kernel),
    ...faceCalls(kernel),
    ...topologyCalls(kernel),
    ...edgeAngleCalls(kernel),
    ...locateCalls(kernel),
    ...distanceCalls(kernel),
    ...checkCalls(kernel),
    ...toleranceCalls(kernel),
    ...measureCalls(kernel),
    ...bodyCalls(kernel),
    ...fileCalls(kernel, files),
    ...recordCalls(kernel),
    ...occtFileCalls(kernel),
    ...usdCalls(kernel),
    ...primitiveCalls(kernel),
    ...booleanCalls(kernel),
    ...sliceCalls(kernel),
    ...sectionCalls(kernel),
    ...sheetCalls(kernel),
    ...fitCalls(kernel),
    ...faceBumpCalls(kernel),
    ...sheetEditCalls(kernel),
    ...swingCalls(kernel),
    ...sheetFilletCalls(kernel),
    ...trimCalls(kernel),
    ...projectionCalls(kernel),
    ...drawingCalls(kernel),
    ...extensionCalls(kernel),
    ...roundCalls(kernel),
    ...faceEditCalls(kernel),
    ...defeatureCalls(kernel),
    ...circleCalls(kernel),
    ...seamCalls(kernel),
    ...offsetCalls(kernel),
    ...sweepCalls(kernel),
    ...skinCalls(kernel),
    ...pathSweepCalls(kernel),
    ...meshCalls(kernel, manifold),
    ...meshWorkCalls(kernel, manifold, simplifier),
    ...rayCalls(kernel),
  };
  // The wrapper calls each function detached from its table, so a call must not rely on `this`.
  const withTrace = (table: object) =>
    Object.fromEntries(
      Object.entries(table).map(([name, call]) => [name, traced(name, call as AnyCall, trace)]),
    );
  // Deforming calls are wrapped before they get their prefix, so the trace shows their bare names.
  // The runtime calls aren't wrapped: they skip the abort check made here, and their failures
  // don't enter the trace. In a spread the later entry wins, so a name that came twice would
  // silently hide the earlier call.
  return {
    ...withTrace(calls),
    ...inGroup('deform', withTrace(deformCalls(kernel))),
    ...createRuntimeCalls(trace),
    ...inGroup('runtime', createRuntimeGroup(oc)),
    ...Object.fromEntries(
      Object.entries(enumerations).flatMap(([group, members]) =>
        Object.entries(members).map(([member, number]) => [`${group}_${member}`, number]),
      ),
    ),
    FS: files,
  };
}

const ignore = () => undefined;

function startOcct({
  locateFile,
  instantiateWasm,
}: KernelModuleOptions): Promise<OpenCascadeInstance> {
  const build = builtInOcctBuild('single');
  // The caller's `locateFile` is asked with the bare file name, without its folder. If there is
  // none, or it gives null or undefined, the build's own place is used.
  const wasmUrl = locateFile?.(basename(build.wasmUrl)) ?? build.wasmUrl;
  return initOcct({
    ...build,
    wasmUrl,
    instantiateWasm:
      instantiateWasm && ((imports, done) => instantiateWasm(imports, done) as object),
    onOutput: ignore,
    onError: ignore,
  });
}

type AnyCall = (...values: unknown[]) => unknown;

/** Bounds the memory of a model that fails in a loop outside of any step. */
const MAX_TRACE_ENTRIES = 100;

/** Each call first ends when the model was edited, so that a running model stops between two steps. */
function traced(name: string, call: AnyCall, trace: TraceEntry[]): AnyCall {
  const isDeletion = name.startsWith('delete_'); // a stopped model must still free what it made
  return (...values) => {
    // Stands outside the `try`, so that an abort reaches the caller without taking up an entry of
    // the trace.
    if (!isDeletion) checkAbort();
    try {
      // Nothing is awaited here, so the trace gets what a call throws at once, but not the later
      // rejection of a promise.
      return call(...values);
    } catch (error) {
      // The first 100 failures are kept and later ones dropped. The error itself goes on unchanged
      // either way.
      if (trace.length < MAX_TRACE_ENTRIES) trace.push({ call: name, message: messageOf(error) });
      throw error;
    }
  };
}

function inGroup(group: string, calls: object): RawModule {
  return Object.fromEntries(
    Object.entries(calls).map(([name, call]) => [`${group}__${name}`, call as unknown]),
  );
}
