import type { SpanTracer } from '@zorlen/runtime';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';
import type { OcctBuild } from './builds.ts';
import { addExtensions } from './extensions/add-extensions.ts';
import { mendDeletion } from './extensions/deletion.ts';
import type { OpenCascadeInstance } from './instance.ts';

export interface OcctStart extends OcctBuild {
  /** What the host compiled for the build's address, if anything. */
  readonly compiledModule?: WebAssembly.Module | undefined;
  readonly tracer?: SpanTracer;
  /** Take what the build writes, line by line. */
  onOutput(line: string): void;
  onError(line: string): void;
}

/** Starts a build, and completes it with the extensions that it lacks. */
export async function initOcct({
  wasmUrl,
  bindingsFactory,
  compiledModule,
  tracer,
  onOutput,
  onError,
}: OcctStart): Promise<OpenCascadeInstance> {
  const module = compiledModule ?? (await compileWasmStreaming(wasmUrl, tracer));
  let instance: WebAssembly.Instance | undefined;
  const bindings = await bindingsFactory({
    instantiateWasm(imports, done) {
      instance = new WebAssembly.Instance(module, imports);
      done(instance, module);
      return {};
    },
    print: onOutput,
    printErr: onError,
  });
  if (instance) mendDeletion(bindings, instance);
  return addExtensions(bindings);
}

/** Lets a multi-threaded build use its threads wherever a call leaves that open. */
export function activateOccParallelism(oc: OpenCascadeInstance): void {
  oc.BRepMesh_IncrementalMesh.SetParallelDefault(true);
  oc.BOPAlgo_Options.SetParallelMode(true);
}
