import type { SpanTracer } from '@zorlen/runtime';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';
import type { OcctBuild } from './builds.ts';
import { addExtensions } from './extensions/add-extensions.ts';
import { mendDeletion } from './extensions/deletion.ts';
import type { InstanceOptions, OpenCascadeInstance } from './instance.ts';

export interface OcctStart extends OcctBuild {
  /** What the host compiled for the build's address, if anything. */
  readonly compiledModule?: WebAssembly.Module | undefined;
  /** The caller's own way of making the instance, which then needs no module here. */
  readonly instantiateWasm?: InstanceOptions['instantiateWasm'] | undefined;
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
  instantiateWasm,
  tracer,
  onOutput,
  onError,
}: OcctStart): Promise<OpenCascadeInstance> {
  const module =
    compiledModule ?? (instantiateWasm ? undefined : await compileWasmStreaming(wasmUrl, tracer));
  let instance: WebAssembly.Instance | undefined;
  const bindings = await bindingsFactory({
    instantiateWasm(imports, done) {
      const take = (made: WebAssembly.Instance, itsModule: WebAssembly.Module) => {
        instance = made;
        done(made, itsModule);
      };
      if (module) take(new WebAssembly.Instance(module, imports), module);
      else instantiateWasm?.(imports, take);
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
