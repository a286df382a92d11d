import type { LayoutNode } from './layout-record.ts';

/** The first layout: the files above the code, the model beside them, what changes it at the edge. */
export const defaultLayout: LayoutNode = {
  direction: 'row',
  children: [
    { tabs: [{ kind: 'panel', id: 'files' }], size: 0.38 },
    { tabs: [{ kind: 'model' }], size: 0.36 },
    {
      tabs: [
        { kind: 'panel', id: 'parameters' },
        { kind: 'panel', id: 'chat' },
      ],
      size: 0.26,
    },
  ],
};
