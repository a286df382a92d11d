import { normalize, type Vector } from '@zorlen/kinematics/vectors';
import { renderImageHeadlampAimRadius, type RenderImageSettings } from '@zorlen/runtime';
import type { Scene } from './scene.ts';
import type { SeenPoints, Sight } from './sight.ts';
import { createNormalAt } from './surface-normals.ts';
import { createTones } from './tones.ts';

/** Gives the colour of a triangle at a sample, as 0xBBGGRR. `openness` is the part of the ambient light that reaches it. */
export type Shade = (triangle: number, x: number, y: number, openness: number) => number;

const SHINE = 0.05; // of the lamp's light, where a surface reflects it towards the eye

export function createShade(
  { surfaces, materials }: Pick<Scene, 'surfaces' | 'materials'>,
  points: SeenPoints,
  { right, up, direction, isPerspective }: Sight,
  { lighting, toneMapping }: Pick<RenderImageSettings, 'lighting' | 'toneMapping'>,
): Shade {
  const { headlamp, ambient, environment, exposure } = lighting;
  const toSample = createTones({ toneMapping, exposure });
  const normalAt = createNormalAt(surfaces, points, isPerspective);
  const normal = new Float64Array(3);
  const colors = Float32Array.from(materials.flatMap(({ color }) => color));
  const lampLight = headlamp.intensity / Math.PI; // matt surfaces send it everywhere
  const toLamp = normalize(
    sumOf(
      [right, headlamp.rightOffset],
      [up, headlamp.upOffset],
      [direction, renderImageHeadlampAimRadius],
    ),
  );
  const halfway = normalize(sumOf([toLamp, 1], [direction, 1]));
  const along = ([x, y, z]: Vector) => normal[0]! * x + normal[1]! * y + normal[2]! * z;

  return (triangle, x, y, openness) => {
    normalAt(normal, triangle, x, y);
    const surroundings = environment.intensity * (0.7 + 0.3 * along(up)); // brighter above than below
    const gleam = lampLight * Math.max(0, along(halfway)) ** 60;
    const { metalness, roughness } = materials[surfaces.materials[triangle]!]!;
    let direct = lampLight * Math.max(0, along(toLamp));
    const polish = metalness * (1 - roughness);
    if (polish > 0) {
      // Polished metals show what they mirror: the lamp, and the same room as in the window.
      const wall = Math.sin(2 * along(direction) * (5 * along(right) + 3 * along(up)));
      direct += polish * (0.65 + 0.35 * wall + gleam - direct);
    }
    const light = (ambient + surroundings) * openness + direct;
    const shine = SHINE * gleam;
    const color = surfaces.materials[triangle]! * 3;
    const red = toSample(colors[color]! * light + shine);
    const green = toSample(colors[color + 1]! * light + shine);
    const blue = toSample(colors[color + 2]! * light + shine);
    return red | (green << 8) | (blue << 16);
  };
}

function sumOf(...parts: readonly (readonly [vector: Vector, factor: number])[]): Vector {
  const component = (axis: 0 | 1 | 2) =>
    parts.reduce((sum, [vector, factor]) => sum + vector[axis] * factor, 0);
  return [component(0), component(1), component(2)];
}
