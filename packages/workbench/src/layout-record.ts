import { z } from 'zod';
import { createRecordCodec } from './record-codec.ts';

export const layoutTabSchema = z.discriminatedUnion('kind', [
  /** The text of a file. */
  z.looseObject({ kind: z.literal('file'), path: z.string() }),
  /** The picture of a model: of the one at the path, or of whichever the person has chosen last. */
  z.looseObject({ kind: z.literal('model'), path: z.string().optional() }),
  /** A saved view. */
  z.looseObject({ kind: z.literal('view'), id: z.string() }),
  /** Another part of the window, such as the parameters. */
  z.looseObject({ kind: z.literal('panel'), id: z.string() }),
]);
export type LayoutTab = z.infer<typeof layoutTabSchema>;

/** Tabs in one place, of which one is seen. */
export interface TabGroup {
  readonly tabs: readonly LayoutTab[];
  /** The index of the tab that is seen. */
  readonly active?: number | undefined;
  /** The group's share of the split that it stands in, from 0 to 1. */
  readonly size?: number | undefined;
}

/** Places side by side, or one above the other. */
export interface LayoutSplit {
  readonly direction: 'row' | 'column';
  readonly children: readonly LayoutNode[];
  readonly size?: number | undefined;
}

export type LayoutNode = TabGroup | LayoutSplit;

const size = z.number().min(0).max(1).optional();

const layoutNodeSchema: z.ZodType<LayoutNode> = z.lazy(() =>
  z.union([
    z.object({
      direction: z.enum(['row', 'column']),
      children: z.array(layoutNodeSchema).min(1),
      size,
    }),
    z.object({ tabs: z.array(layoutTabSchema), active: z.int().min(0).optional(), size }),
  ]),
);

export const workbenchLayoutSchema = z.object({ version: z.literal(1), root: layoutNodeSchema });

/** How the tabs of a project's window are arranged. */
export type WorkbenchLayout = z.infer<typeof workbenchLayoutSchema>;

export const workbenchLayoutCodec = createRecordCodec<WorkbenchLayout>({
  name: 'workbench layout',
  schema: workbenchLayoutSchema,
});
