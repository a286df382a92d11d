// Stands in for the font library's own types (see `paths` in tsconfig.json): those name the DOM, and a
// page's types must not reach code that runs in Node.js. replicad hands its fonts on without reading them.
export interface Font {
  readonly unitsPerEm: number;
}
declare const opentype: { Font: new () => Font };
export default opentype;
