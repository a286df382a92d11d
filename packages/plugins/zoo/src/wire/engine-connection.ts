import type { ModelingCmd, OutputFormat3d } from '@kittycad/lib';
import type * as KclLibrary from '@kittycad/kcl-wasm-lib';
import type { TessellationRequest } from '@zorlen/runtime';

export type LibraryModule = typeof KclLibrary;
export type LibraryContext = KclLibrary.Context;

/** What the language library calls to have its commands carried out. Ranges and the map of ids come as JSON texts. */
export interface EngineManager {
  /** Gives the MessagePack bytes of the answer, or rejects with the text of a failure. */
  sendModelingCommandFromWasm(
    id: string,
    range: string,
    request: string,
    idToRange: string,
  ): Promise<Uint8Array>;
  /** The answer, if anybody waits for it, goes to the context's `sendResponse`. */
  fireModelingCommandFromWasm(id: string, range: string, request: string, idToRange: string): void;
  startNewSession(): Promise<void>;
}

/** An engine as the kernel uses it: one that runs here, or a service elsewhere. */
export interface EngineConnection {
  /** Opens the connection and makes the library's context for it. */
  initialize(): Promise<void>;
  /** Present once initialised. */
  readonly context: LibraryContext | undefined;
  readonly bridge?:
    | {
        /** Waits until the commands on their way are answered. */
        flushPending(): Promise<void>;
      }
    | undefined;
  /** Calls the handler when the open connection closes by itself. Gives what ends that. */
  onSessionClosed(handler: () => void): () => void;
  /** Refuses all commands with this message until it is called with nothing. */
  interrupt?(message: string | undefined): void;
  /** What the engine warns of in the program that it ran last. */
  readonly warnings?: readonly EngineWarning[];
  /** Asks the engine outside of a program. */
  query(command: ModelingCmd): Promise<object>;
  /** Writes files without the library, which would turn each byte into a number: of 1.5 MB, that takes 0.2 s. */
  exportScene(format: OutputFormat3d, settings: SceneSettings): Promise<SceneFile[]>;
  /** Whether `exportScene` heeds the tessellation. */
  readonly takesTessellation?: boolean;
  cleanup?(): Promise<void>;
}

/** Tells of something that was built, but maybe not as the person means it. */
export interface EngineWarning {
  readonly message: string;
  readonly sourceRange: CommandRange;
}

/** Where a program asks for a command: its first byte, the byte after its last, and the id of the module. */
export type CommandRange = readonly [start: number, end: number, moduleId: number];

/** What the command that exports has no fields for, so that the remote engine knows nothing of it. */
export interface SceneSettings {
  /** How finely round parts of a glTF file are meshed; as coarsely as a picture by default. */
  readonly tessellation?: TessellationRequest;
  /** The names that solids have in a STEP file, by their ids. */
  readonly solidNames?: ReadonlyMap<string, string>;
}

export interface SceneFile {
  readonly name: string;
  readonly contents: Uint8Array;
  /** The ids of solids whose triangles leave gaps or look inwards, where the engine tells. */
  readonly brokenSolids?: readonly string[];
}
