export interface ImportedFile {
  readonly name: string;
  readonly bytes: Uint8Array;
}

export interface ImportLoaderOptions {
  /** The file extension that the loader reads, in lower case. */
  readonly format: string;
}

/** The base of what turns the files of a format into a GLB. */
export abstract class ImportLoader<Parsed, Options extends ImportLoaderOptions> {
  options!: Options;

  initialize(options: Options): this {
    this.options = options;
    return this;
  }

  async load(files: readonly ImportedFile[]): Promise<Uint8Array> {
    return this.mapToGlb(await this.parse(files, this.options), this.options);
  }

  /** The file that the others belong to. */
  findPrimaryFile<File extends ImportedFile>(files: readonly File[]): File {
    const { format } = this.options;
    const file = files.find(({ name }) => name.toLowerCase().endsWith(`.${format}`));
    if (!file) throw new Error(`No .${format.toUpperCase()} file found in file set`);
    return file;
  }

  protected abstract parse(
    files: readonly ImportedFile[],
    options: Options,
  ): Parsed | Promise<Parsed>;

  protected abstract mapToGlb(parsed: Parsed, options: Options): Uint8Array | Promise<Uint8Array>;
}
