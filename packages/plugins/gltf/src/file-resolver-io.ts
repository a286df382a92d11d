import { PlatformIO } from '@gltf-transform/core';
import { fileNameOfUri } from '@zorlen/gltf';
import { prepareGltfIo } from '@zorlen/gltf/extensions';
import { asBuffer } from '@zorlen/core';

type Files = ReadonlyMap<string, Uint8Array>;

/** Reads and writes glTF documents whose files are at hand under their names. */
export class FileResolverIo extends PlatformIO {
  readonly #files: Files;

  constructor(files: Files) {
    super();
    this.#files = files;
  }

  protected override async readURI(uri: string, type: 'view'): Promise<Uint8Array<ArrayBuffer>>;
  protected override async readURI(uri: string, type: 'text'): Promise<string>;
  protected override async readURI(uri: string, type: 'view' | 'text') {
    const bytes = this.#files.get(uri) ?? this.#files.get(fileNameOfUri(uri));
    if (!bytes) throw new Error(`Missing glTF resource: ${uri}`);
    // The library reads 32-bit words in place, which have to lie at multiples of four bytes.
    return type === 'text' ? new TextDecoder().decode(bytes) : asBuffer(bytes);
  }

  protected override resolve(base: string, path: string): string {
    return base === '' || base === '.' ? path : `${base}/${path}`;
  }

  protected override dirname(uri: string): string {
    return uri.slice(0, Math.max(0, uri.lastIndexOf('/')));
  }
}

export function createFileResolverIo(files: Files): FileResolverIo {
  return prepareGltfIo(new FileResolverIo(files));
}
