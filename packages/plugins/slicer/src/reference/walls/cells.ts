/** The square of a grid in which a place lies, as one number. */
export function cellAt(x: number, y: number, size: number): number {
  return Math.floor(x / size) + Math.floor(y / size) * COLUMNS;
}

/** More than any plate has. */
const COLUMNS = 1e6;

/** From a cell to itself and to those around it. */
export const NEIGHBOURS = [-1, 0, 1].flatMap((row) =>
  [-1, 0, 1].map((column) => row * COLUMNS + column),
);

export function middleOfCell(cell: number, size: number): [x: number, y: number] {
  const row = Math.round(cell / COLUMNS);
  return [(cell - row * COLUMNS + 0.5) * size, (row + 0.5) * size];
}
