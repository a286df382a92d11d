import type { TopAbs_ShapeEnum, TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import type { BooleanKind } from './contradictions.ts';
import { combineDivided } from './divided-threads.ts';
import { areFlat } from './flat-solids.ts';
import { noteVolume } from './known-volumes.ts';
import { measureArea, measureVolume } from './measures.ts';
import { testPossibility, type Possibility } from './possible-results.ts';
import {
  inSuccession,
  putTogether,
  runBoolean,
  type BooleanSettings,
  type BooleanStep,
} from './steps.ts';

export interface CombinedSolids extends Disposable {
  readonly shape: TopoDS_Shape;
  /** Whether faces or edges that continue each other were joined. */
  readonly isSimplified: boolean;
  /** What a face or an edge of the solids has become. Gives nothing for one that is gone or unchanged. */
  imagesOf(part: TopoDS_Shape): readonly TopoDS_Shape[];
}

export interface CombinationSettings extends Pick<BooleanSettings, 'glue'> {
  /** Joins faces and edges that continue each other. */
  readonly simplify?: boolean;
  /** Fails where the first attempt does, for those who have another way. */
  readonly onlyOnce?: boolean | undefined;
  /** Fails where it takes long to tell whether the first attempt is right. */
  readonly onlyIfCertain?: boolean;
}

/**
 * Joins solids, cuts tools out of one, or gives what a solid has in common with a single tool. OpenCascade may take solids
 * that cross for such that don't. Then other ways are tried, and if none helps, this fails.
 */
export function combineSolids(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tools: readonly TopoDS_Shape[],
  settings: CombinationSettings = {},
): CombinedSolids {
  const thick = tools.filter((tool) => !areFlat(oc, tool)); // with flat ones, OpenCascade loses half of the part
  const result: RightResult =
    thick.length > 0
      ? findRightResult(
          oc,
          kind,
          kind === 'fuse' ? withoutLines(oc, part) : part,
          thick.map((tool) => withoutLines(oc, tool)),
          settings,
        )
      : putTogether(oc, kind === 'common' ? [] : [part]);
  const { shape, imagesOf, [Symbol.dispose]: dispose } = result;
  if (!settings.simplify && !result.isDivided) {
    if (result.volume !== undefined) noteVolume(oc, shape, result.volume);
    return { shape, isSimplified: false, imagesOf, [Symbol.dispose]: dispose };
  }
  using built = shape;
  const simplified = result.simplify();
  const isSimplified = !simplified.IsSame(built);
  if (result.volume !== undefined) noteVolume(oc, simplified, result.volume);
  return { shape: simplified, isSimplified, imagesOf, [Symbol.dispose]: dispose };
}

/** STEP files can have sketches beside their solids. OpenCascade joins nothing with these, and cuts nothing by them. */
function withoutLines(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  const has = (kind: TopAbs_ShapeEnum, owner?: TopAbs_ShapeEnum) =>
    exploreShapes(oc, shape, kind, owner).some(() => true);
  const isSolid = has('TopAbs_SOLID') && !has('TopAbs_FACE', 'TopAbs_SOLID');
  return isSolid && has('TopAbs_VERTEX', 'TopAbs_FACE') ? putTogether(oc, [shape]).shape : shape;
}

type RightResult = BooleanStep & Pick<Possibility, 'volume'>;

function findRightResult(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tools: readonly TopoDS_Shape[],
  { glue, onlyOnce, onlyIfCertain }: CombinationSettings,
): RightResult {
  const first = runBoolean(oc, kind, part, tools, { glue });
  const { isPossible: isFirstPossible, volume } = testPossibility(
    oc,
    { kind, part, tools },
    first.shape,
    first.isCertain,
  );
  if (first.isCertain && isFirstPossible) return { ...first, volume };
  const [tool, ...others] = tools;
  const isOnly = tool && others.length === 0 && !onlyOnce;
  const check = (step: BooleanStep | undefined) => {
    if (!step || testPossibility(oc, { kind, part, tools }, step.shape).isPossible) return step;
    step[Symbol.dispose]();
    return undefined;
  };
  const result =
    (isOnly && !isFirstPossible && leaveApart(oc, kind, part, tool)) ||
    (isOnly && check(combineDivided(oc, kind, part, tool, 0))) || // quicker than to ask whether it is necessary
    (isFirstPossible && !onlyIfCertain && first.isRight() && first) ||
    (isOnly && check(combineDivided(oc, kind, part, tool, OTHER_ANGLE))) ||
    (isOnly && check(combineFuzzily(oc, kind, part, tool))) ||
    (isOnly && !isFirstPossible && check(combineWithRest(oc, kind, part, tool))) ||
    (!isOnly && !onlyOnce && combineOneByOne(oc, kind, part, tools));
  if (result !== first) first[Symbol.dispose]();
  if (result) return result;
  throw new Error(
    `OpenCascade can't ${verbs[kind]} rightly. Move one of them a little, or combine them in smaller steps.`,
  );
}

const verbs = {
  fuse: 'join these solids',
  cut: 'cut these solids out of each other',
  common: 'intersect these solids',
} as const;

const OTHER_ANGLE = 0.7; // radians

function combineOneByOne(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tools: readonly TopoDS_Shape[],
): BooleanStep {
  const steps: BooleanStep[] = [];
  for (const tool of tools) {
    steps.push(findRightResult(oc, kind, steps.at(-1)?.shape ?? part, [tool], {}));
  }
  return inSuccession(steps);
}

/** Solids that have no volume in common stay as they are, also in a union. */
function leaveApart(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tool: TopoDS_Shape,
): BooleanStep | undefined {
  using common = runBoolean(oc, 'common', part, [tool]);
  if (!common.isRight()) return undefined;
  const volumeOf = (shape: TopoDS_Shape) => measureVolume(oc, shape).size;
  const smaller = Math.min(volumeOf(part), volumeOf(tool));
  if (volumeOf(common.shape) > 1e-6 * smaller) return undefined;
  const left = { fuse: [part, tool], cut: [part], common: [] }[kind];
  return putTogether(oc, left);
}

/** Joins to the part only what of the tool lies outside of it, or cuts out only what lies inside. */
function combineWithRest(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tool: TopoDS_Shape,
): BooleanStep | undefined {
  if (kind === 'common') return undefined;
  const rest = runBoolean(oc, kind === 'fuse' ? 'cut' : 'common', tool, [part]);
  const last = runBoolean(oc, kind, part, [rest.shape]);
  const both = inSuccession([rest, last]);
  if (!both.isRight()) {
    both[Symbol.dispose]();
    return undefined;
  }
  const imagesOf = (one: TopoDS_Shape) => {
    const images = last.imagesOf(one); // what the part has become is told by the last step alone
    return images.length > 0 ? images : both.imagesOf(one);
  };
  return { ...both, imagesOf };
}

/** In millimetres. They help where a plane almost follows a curved face, and make some other results wrong. */
const FUZZY_VALUES = [1e-5, 1e-4, 1e-3];

function combineFuzzily(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tool: TopoDS_Shape,
): BooleanStep | undefined {
  for (const fuzzyValue of FUZZY_VALUES) {
    const result = runBoolean(oc, kind, part, [tool], { fuzzyValue });
    if (result.isRight() && addsUp(oc, kind, part, tool, result.shape, fuzzyValue)) return result;
    result[Symbol.dispose]();
  }
  return undefined;
}

/** Whether what is left of a part and what it has in common with the tool are the part. */
function addsUp(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tool: TopoDS_Shape,
  result: TopoDS_Shape,
  fuzzyValue: number,
): boolean {
  using other = runBoolean(oc, kind === 'common' ? 'cut' : 'common', part, [tool], { fuzzyValue });
  const volumeOf = (shape: TopoDS_Shape) => measureVolume(oc, shape).size;
  const sum = volumeOf(part) + (kind === 'fuse' ? volumeOf(tool) : 0);
  const area = Math.min(measureArea(oc, part).size, measureArea(oc, tool).size);
  const tolerance = 2 * fuzzyValue * area + 1e-7 * sum;
  return Math.abs(volumeOf(result) + volumeOf(other.shape) - sum) < tolerance;
}
