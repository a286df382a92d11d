import { extname } from 'node:path';
import { fileNameOf, isNotFoundError, messageOf } from '@zorlen/core';
import type { KernelRuntime, ModelFiles } from '@zorlen/runtime';
import { FilesWantedError, projectPathOf } from '@zorlen/runtime/kernel-services';
import type { ManifoldLibrary } from './library.ts';

/** What a run may import, what it missed, and what it is told of the files. */
export interface FilesOfRun {
  readonly entryPath: string;
  readonly known: ModelFiles;
  readonly wanted: Set<string>;
  readonly warnings: Set<string>;
}

type RunServices = Pick<KernelRuntime, 'execute' | 'readModelFiles'>;

/** Runs a model that may import files of its project. One that asks for others fails, and runs again with them. */
export async function withProjectFiles<Services extends RunServices, Result>(
  entryPath: string,
  runtime: Services,
  library: ManifoldLibrary,
  run: (runtime: Services, files: FilesOfRun) => Promise<Result>,
): Promise<Result> {
  const known = await runtime.readModelFiles(entryPath);
  const files = { entryPath, known, wanted: new Set<string>(), warnings: new Set<string>() };
  library.files.current = files;
  // A module that has run before may hold what it imported then.
  const execute: KernelRuntime['execute'] = (code, options) =>
    runtime.execute(code, known.size > 0 ? { fresh: true } : options);
  const running = run({ ...runtime, execute }, files);
  await running.catch(() => undefined);
  library.files.current = undefined;
  if (files.wanted.size > 0) throw new FilesWantedError([...files.wanted]);
  return running;
}

/** The library's functions that import models, which would look for the files on the disk. */
export function createImporters(library: Importing) {
  const { scene, files } = library;
  const fromProject =
    <Imported>(
      load: (source: Source, options: ImportOptions, path?: string) => Promise<Imported>,
    ) =>
    async (source: Source, options: ImportOptions = {}): Promise<Imported> => {
      const path = isAddress(source) && files.current && pathOf(source, files.current);
      if (!path) return load(source, options);
      const content = new Blob([readFile(path, files.current!)]);
      const mimetype = extname(path).slice(1).toLowerCase(); // it takes either
      try {
        return await load(content, { mimetype, ...options }, path);
      } catch (error) {
        throw new Error(messageOf(error).replaceAll(String(content), path), { cause: error });
      }
    };
  const importModel = fromProject(scene.importModel);
  return {
    importManifold: fromProject(async (source, options, path) => {
      const { warnings } = files.current ?? {};
      const solid = await scene.importManifold(source, options);
      if (path === undefined) return solid; // an address would be asked twice
      const open = await openPartsOf(source, options, library);
      if (open.length > 0) {
        const names = open.slice(0, MOST_NAMES).join(', ');
        const more = open.length > MOST_NAMES ? ` and ${open.length - MOST_NAMES} more` : '';
        warnings?.add(
          `"${path}" has parts that aren't closed. They are left out: ${names}${more}.`,
        );
      }
      return solid;
    }),
    async importModel(source: Source, options?: ImportOptions) {
      const node = await importModel(source, options);
      if (isAddress(source)) node.name ??= fileNameOf(String(source));
      return node;
    },
  };
}

const MOST_NAMES = 5;

type Importing = Pick<ManifoldLibrary, 'scene' | 'files' | 'gltfDocToManifold'>;

/** The library joins the closed parts of a file, and says nothing of the others. */
async function openPartsOf(
  source: Source,
  options: ImportOptions,
  { scene, gltfDocToManifold }: Importing,
): Promise<string[]> {
  const { document } = await scene.importModel(source, options);
  if (!document) return [];
  const parts = new Map(
    document
      .getRoot()
      .listNodes()
      .flatMap((node) => {
        const mesh = node.getMesh();
        const isSurface = mesh?.listPrimitives().some((part) => part.getMode() === TRIANGLES);
        return isSurface ? [[mesh, node.getName() || mesh!.getName()] as const] : [];
      }),
  );
  if (parts.size < 2) return []; // it would have failed
  return [...parts].flatMap(([mesh, name]) => {
    try {
      gltfDocToManifold(document, document.createNode().setMesh(mesh!), options?.tolerance);
      return [];
    } catch {
      return [name ? `"${name}"` : 'one without a name'];
    }
  });
}

const TRIANGLES = 4; // as glTF numbers what a mesh is made of

type Source = Parameters<ManifoldLibrary['scene']['importModel']>[0];
type ImportOptions = Parameters<ManifoldLibrary['scene']['importManifold']>[1];

function isAddress(source: Source): source is string | URL {
  return typeof source === 'string' || source instanceof URL;
}

function pathOf(address: string | URL, { entryPath }: FilesOfRun): string | undefined {
  try {
    return projectPathOf(address, entryPath);
  } catch (error) {
    throw new Error(`"${address}" isn't in the project, and models reach no other files.`, {
      cause: error,
    });
  }
}

function readFile(path: string, { known, wanted }: FilesOfRun): Uint8Array<ArrayBuffer> {
  const content = known.get(path);
  if (content === undefined) {
    wanted.add(path);
    throw new Error(`"${path}" is being read.`);
  }
  if (isNotFoundError(content)) throw new Error(`The file "${path}" isn't in the project.`);
  if (content instanceof Error) throw content;
  return content as Uint8Array<ArrayBuffer>;
}
