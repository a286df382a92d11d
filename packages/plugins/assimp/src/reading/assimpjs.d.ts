// The library brings no types of its own.
declare module 'assimpjs' {
  interface Assimp {
    /** The last two tell whether a file that the model refers to is there, and give it. */
    ConvertFile(
      name: string,
      format: 'glb2' | 'assjson',
      content: Uint8Array,
      exists: (name: string) => boolean,
      load: (name: string) => Uint8Array,
    ): {
      IsSuccess(): boolean;
      GetFile(index: number): { GetContent(): Uint8Array };
    };
  }
  export default function loadAssimp(options: {
    print(line: string): void;
    printErr(line: string): void;
  }): Promise<Assimp>;
}
