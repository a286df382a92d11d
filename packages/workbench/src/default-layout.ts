import type { LayoutNode } from './layout-record.ts';

const CODE_SHARE = 0.38;
const EDGE_SHARE = 0.26;
const CODE_PIXELS = 680; // 87 characters
const EDGE_PIXELS = 400;
// Shares stay when a large display is unplugged. Those of a wider window would leave too little for code and chat then.
const WIDEST_PIXELS = 1920;

/** The first layout: the files above the code, the model beside them, what changes it at the edge. */
export const defaultLayout = layoutOf(CODE_SHARE, EDGE_SHARE);

/** The first layout in a window of this width. What code and panels don't need of a wide one is the model's. */
export function defaultLayoutFor(windowWidth: number): LayoutNode {
  const width = Math.min(windowWidth, WIDEST_PIXELS);
  return layoutOf(
    Math.min(CODE_SHARE, CODE_PIXELS / width),
    Math.min(EDGE_SHARE, EDGE_PIXELS / width),
  );
}

function layoutOf(code: number, edge: number): LayoutNode {
  return {
    direction: 'row',
    children: [
      { tabs: [{ kind: 'panel', id: 'files' }], size: code },
      { tabs: [{ kind: 'model' }], size: 1 - code - edge },
      {
        tabs: [
          { kind: 'panel', id: 'parameters' },
          { kind: 'panel', id: 'chat' },
        ],
        size: edge,
      },
    ],
  };
}
