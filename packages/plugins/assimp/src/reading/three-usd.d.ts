// The parts of the library's USD loader, which has types only as a whole.
declare module 'three/addons/loaders/usd/USDAParser.js' {
  import type { UsdLayer } from 'three/addons/loaders/usd/USDComposer.js';

  export class USDAParser {
    parseData(text: string): UsdLayer;
  }
}

declare module 'three/addons/loaders/usd/USDCParser.js' {
  import type { UsdLayer } from 'three/addons/loaders/usd/USDComposer.js';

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
  import type { Mesh, Object3D } from 'three';

  export interface UsdSpec {
    readonly specType: number;
    readonly fields: Readonly<Record<string, unknown>>;
  }

  export interface UsdLayer {
    readonly specsByPath: Record<string, UsdSpec>;
  }

  type Attributes = Readonly<Record<string, unknown>>;

  export class USDComposer {
    /** Takes a reference to a file, such as "@lamp.usd@</Lamp>", and gives nothing if the file isn't there. */
    _resolveReference(reference: string, variants?: unknown): unknown;
    _buildMesh(path: string, spec: UsdSpec): Mesh;
    _getAttributes(path: string): Attributes;
    _getMaterialPath(path: string, fields: Attributes): string | null;
    _getGeomSubsets(path: string): { readonly indices: unknown; readonly materialPath: unknown }[];
    applyTransform(object: Object3D, fields: Attributes, attributes?: Attributes): void;
  }
}
