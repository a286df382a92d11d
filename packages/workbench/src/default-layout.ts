import type { LayoutNode } from './layout-record.ts';

/** The first layout: the files above the code, the model beside them, what changes it at the edge. */
export const defaultLayout: LayoutNode = {
  direction: 'row',
  children: [
    { tabs: [{ kind: 'panel', id: 'files' }], size: 0.31 },
    { tabs: [{ kind: 'model' }], size: 0.43 },
    {
      tabs: [
        { kind: 'panel', id: 'parameters' },
        { kind: 'panel', id: 'chat' },
      ],
      size: 0.26,
    },
  ],
};
