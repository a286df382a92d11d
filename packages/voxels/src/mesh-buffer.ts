/** A part of a mesh. Its triangles name vertices of this chunk and of earlier ones, counted from the mesh's first. */
export interface MeshChunk {
  /** x, y and z of each vertex in millimetres. */
  readonly vertices: Float32Array;
  /** Three vertices for each triangle, counter-clockwise seen from outside. */
  readonly triangles: Uint32Array;
}

/** Takes one chunk after the other. The next one overwrites it, so copy what you keep. */
export type WriteMesh = (chunk: MeshChunk) => void;

const CHUNK_VERTICES = 32_768;
const CHUNK_TRIANGLES = 3 * CHUNK_VERTICES; // a surface has about two for each vertex

export class MeshBuffer {
  readonly #vertices = new Float32Array(3 * CHUNK_VERTICES);
  readonly #triangles = new Uint32Array(3 * CHUNK_TRIANGLES);
  #usedVertices = 0;
  #usedTriangles = 0;
  #write: WriteMesh = () => {};
  /** Totals of the mesh. */
  vertices = 0;
  triangles = 0;

  get bytes(): number {
    return this.#vertices.byteLength + this.#triangles.byteLength;
  }

  begin(write: WriteMesh): void {
    this.#write = write;
    this.#usedVertices = this.#usedTriangles = this.vertices = this.triangles = 0;
  }

  addVertex(x: number, y: number, z: number): void {
    const at = 3 * this.#usedVertices++;
    this.#vertices[at] = x;
    this.#vertices[at + 1] = y;
    this.#vertices[at + 2] = z;
    this.vertices++;
  }

  addTriangle(a: number, b: number, c: number): void {
    const at = 3 * this.#usedTriangles++;
    this.#triangles[at] = a;
    this.#triangles[at + 1] = b;
    this.#triangles[at + 2] = c;
    this.triangles++;
  }

  /** Hands on what is there unless so much more fits. */
  makeRoom(vertices: number, triangles: number): void {
    const fits =
      this.#usedVertices + vertices <= CHUNK_VERTICES &&
      this.#usedTriangles + triangles <= CHUNK_TRIANGLES;
    if (!fits) this.flush();
  }

  flush(): void {
    if (this.#usedVertices + this.#usedTriangles === 0) return;
    const chunk = {
      vertices: this.#vertices.subarray(0, 3 * this.#usedVertices),
      triangles: this.#triangles.subarray(0, 3 * this.#usedTriangles),
    };
    this.#usedVertices = this.#usedTriangles = 0;
    this.#write(chunk);
  }
}
