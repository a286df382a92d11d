// The parts of the library's USD loader, which has types only as a whole.
interface UsdSpec {
  readonly specType: number;
  readonly fields: Readonly<Record<string, unknown>>;
}

interface UsdLayer {
  readonly specsByPath: Record<string, UsdSpec>;
}

declare module 'three/addons/loaders/usd/USDAParser.js' {
  export class USDAParser {
    parseData(text: string): UsdLayer;
  }
}

declare module 'three/addons/loaders/usd/USDCParser.js' {
  export class USDCParser {
    parseData(bytes: ArrayBuffer): UsdLayer;
    /** Reads a value of the type that stands at the reader's place. */
    _readScalarValue(type: number): unknown;
    readonly reader: {
      readUint8(): number;
      readUint32(): number;
      readUint64(): number;
      readFloat64(): number;
    };
    readonly paths: readonly string[];
    readonly strings: readonly number[];
    readonly tokens: readonly string[];
  }
}

declare module 'three/addons/loaders/usd/USDComposer.js' {
  import type { Mesh } from 'three';

  type Attributes = Readonly<Record<string, unknown>>;

  export class USDComposer {
    /** Takes a reference to a file, such as "@lamp.usd@</Lamp>", and gives nothing if the file isn't there. */
    _resolveReference(reference: string, variants?: unknown): unknown;
    _buildMesh(path: string, spec: UsdSpec): Mesh;
    _getAttributes(path: string): Attributes;
    _getMaterialPath(path: string, fields: Attributes): string | null;
    _getGeomSubsets(path: string): { readonly indices: unknown; readonly materialPath: unknown }[];
    applyTransform(mesh: Mesh, fields: Attributes, attributes: Attributes): void;
  }
}
