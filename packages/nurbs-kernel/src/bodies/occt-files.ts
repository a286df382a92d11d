import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { messageOf } from '@zorlen/core';
import type { BrepId } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { describeException } from '../runtime/exceptions.ts';
import { invalidInput } from '../runtime/failures.ts';
import { type Body, createBody } from './body.ts';
import { heal } from './heal.ts';
import { compoundOf, isSound, shellOf } from './native-shapes.ts';
import { completeShapeText } from './text/complete-text.ts';

/** OpenCascade's own text files, as its other programs write and read them. */
export interface OcctFileCalls {
  /** New bodies, those without faces included, notes on what was left out, and notes on faults. */
  occt_read(
    contents: Uint8Array | string,
    heal: boolean,
    check: boolean,
  ): {
    readonly bodies: readonly BrepId[];
    readonly skipped: readonly string[];
    readonly warnings: readonly string[];
  };
  occt_text(breps: readonly BrepId[]): string;
}

export function occtFileCalls({ oc, bodies }: Kernel): OcctFileCalls {
  return {
    occt_read(contents, heals, checks) {
      const text = completeShapeText(textOf(contents));
      using whole = oc.BRepToolsWrapper.Read(text);
      if (whole.IsNull()) throw invalidInput('the BREP text holds no shape');
      oc.BRepTools.Clean(whole, true);
      const read: Body[] = [];
      const skipped: string[] = [];
      const warnings: string[] = [];
      for (const { kind, shape } of piecesOf(oc, whole)) {
        const label = `${kind} ${read.length + skipped.length + 1} of the file`;
        let body = createBody(oc, shape);
        try {
          void body.data; // fails where curves or surfaces are missing or can't be used
          if (heals) {
            const before = body;
            body = heal(oc, before);
            before.release();
          }
          if (checks && !isSound(oc, body.shape)) {
            const advice = heals ? '' : '; heal: true repairs what can be repaired';
            warnings.push(`${label} has faults, so modeling with it may fail${advice}`);
          }
          read.push(body);
        } catch (error) {
          body.release();
          if (isTrap(error)) throw error;
          skipped.push(`${label} can't be read: ${reasonOf(oc, error)}`);
        }
      }
      return { bodies: read.map(bodies.add), skipped, warnings };
    },
    occt_text(ids) {
      using stack = new DisposableStack();
      const owned = (shape: TopoDS_Shape) => stack.adopt(shape, (made) => made.delete());
      const shapes = ids.map((id) => owned(plainShapeOf(oc, bodies.get(id))));
      const whole = shapes.length === 1 ? shapes[0]! : owned(compoundOf(oc, shapes));
      oc.BRepTools.Clean(whole, true);
      // Without meshes, the text is the one that every version of OpenCascade reads.
      return oc.BRepToolsWrapper.Write(whole).replace(/CASCADE Topology V3.*/, firstHeader);
    },
  };
}

const firstHeader = 'CASCADE Topology V1, (c) Matra-Datavision';

function textOf(contents: Uint8Array | string): string {
  const text = typeof contents === 'string' ? contents : new TextDecoder().decode(contents);
  if (/^\s*Open CASCADE Topology/.test(text.slice(0, 100))) {
    throw invalidInput('this is a binary BREP file; save it as text');
  }
  return text;
}

/** What a file holds: solids, sheets, the faces that lie loose beside each other, and the edges that belong to no face. */
function piecesOf(oc: OpenCascadeInstance, whole: TopoDS_Shape) {
  const kinds = oc.TopAbs_ShapeEnum;
  const found = (kind: keyof typeof kinds, within: keyof typeof kinds) => {
    using explorer = new oc.TopExp_Explorer(whole, kinds[kind], kinds[within]);
    const shapes: TopoDS_Shape[] = [];
    for (; explorer.More(); explorer.Next()) shapes.push(explorer.Current());
    return shapes;
  };
  /** Whole shapes must have no place of their own. */
  const joined = (shapes: readonly TopoDS_Shape[]) => {
    const compound = compoundOf(oc, shapes);
    for (const shape of shapes) shape.delete();
    return compound;
  };
  const each = (kind: string, shapes: readonly TopoDS_Shape[]) =>
    shapes.map((shape) => ({ kind, shape: joined([shape]) }));
  const faces = found('TopAbs_FACE', 'TopAbs_SHELL');
  const edges = found('TopAbs_EDGE', 'TopAbs_FACE');
  const points = found('TopAbs_VERTEX', 'TopAbs_EDGE');
  return [
    ...each('solid', found('TopAbs_COMPSOLID', 'TopAbs_SHAPE')),
    ...each('solid', found('TopAbs_SOLID', 'TopAbs_COMPSOLID')),
    ...each('sheet', found('TopAbs_SHELL', 'TopAbs_SOLID')),
    ...(faces.length > 0 ? [{ kind: 'sheet', shape: joined(faces) }] : []),
    ...(edges.length + points.length > 0
      ? [{ kind: 'wire frame', shape: joined([...edges, ...points]) }]
      : []),
  ];
}

/** OpenCascade itself broke down, so nothing else can be read either. */
const isTrap = (error: unknown) => error instanceof Error && error.name === 'RuntimeError';

function reasonOf(oc: OpenCascadeInstance, error: unknown): string {
  if (error instanceof TypeError) return 'it has faces that consist of triangles only';
  const [, text] = describeException(oc, error) ?? ['', messageOf(error)];
  return text.replace(/^SM_ERR_\w+: /, '');
}

/** A solid or a shell as such, which other programs tell from a group. Readers take loose faces apart. */
function plainShapeOf(oc: OpenCascadeInstance, body: Body): TopoDS_Shape {
  const { prototype, data } = body;
  const { nativeFaces, nativeSolids } = prototype;
  const group = () => body.shape.Oriented(body.shape.Orientation());
  if (nativeSolids.length === 1 && data.shells.every(({ solid }) => solid === 0)) {
    return body.placeItem(nativeSolids[0]!);
  }
  if (nativeSolids.length > 0 || data.faces.length === 0) return group();
  using sheet = shellOf(
    oc,
    data.faces.map((_, face) => nativeFaces.FindKey(face + 1)),
  );
  return isSound(oc, sheet) ? body.placeItem(sheet) : group();
}
