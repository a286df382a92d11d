import {
  Box3,
  BufferAttribute,
  CustomBlending,
  LineSegments,
  Mesh,
  OneFactor,
  OneMinusSrcAlphaFactor,
  Vector3,
  type Line,
  type Material,
  type WebGLProgramParametersWithUniforms,
} from 'three';

/**
 * Lines that lie closer together grow paler, so that they never hide the colour of a part. All have the same width in
 * pixels, and from afar a wall of bricks would be black.
 */
const CLOSEST_PIXELS = 8;

export function prepareLines(lines: Line, material: Material, mayFade: () => boolean): void {
  markDensity(lines);
  lines.renderOrder = 1; // pale lines need what they lie on
  // A transparent material would keep parts from being joined. The canvas stays as opaque as it was.
  Object.assign(material, {
    blending: CustomBlending,
    blendSrcAlpha: OneFactor,
    blendDstAlpha: OneMinusSrcAlphaFactor,
  });
  const closest = { value: 0 }; // in metres, at a distance of 1
  material.onBeforeRender = ({ domElement }, _scene, { projectionMatrix }) => {
    const pixelsPerMetre = (projectionMatrix.elements[5]! * domElement.height) / 2;
    closest.value = mayFade() ? CLOSEST_PIXELS / pixelsPerMetre : 0;
  };
  material.onBeforeCompile = (shader) => {
    shader.uniforms['closest'] = closest;
    writeDepthAndFade(shader);
  };
}

/** Notes how long lines are for the area that they lie on. Those without a surface have nothing to hide. */
function markDensity(lines: Line): void {
  if (!(lines instanceof LineSegments)) return;
  const area = areaBeside(lines);
  if (area === 0) return;
  const { geometry, matrixWorld } = lines;
  const { count } = geometry.getAttribute('position');
  const density = lengthOf(lines) / area / matrixWorld.getMaxScaleOnAxis();
  geometry.setAttribute('density', new BufferAttribute(new Float32Array(count).fill(density), 1));
}

/** The area of the box around the surfaces of the same part. What can be seen through is drawn after its lines. */
function areaBeside({ parent }: LineSegments): number {
  const box = new Box3();
  for (const shape of parent?.children ?? []) {
    if (!(shape instanceof Mesh) || (shape.material as Material).transparent) continue;
    if (!shape.geometry.boundingBox) shape.geometry.computeBoundingBox();
    box.union(shape.geometry.boundingBox!);
  }
  const { x, y, z } = box.getSize(new Vector3());
  return 2 * (x * y + y * z + z * x);
}

function lengthOf({ geometry: { attributes, index } }: LineSegments): number {
  const positions = attributes['position']!;
  const count = index?.count ?? positions.count;
  const [start, end] = [new Vector3(), new Vector3()];
  let length = 0;
  for (let at = 0; at + 1 < count; at += 2) {
    start.fromBufferAttribute(positions, index ? index.getX(at) : at);
    end.fromBufferAttribute(positions, index ? index.getX(at + 1) : at + 1);
    length += start.distanceTo(end);
  }
  return length;
}

/**
 * Where several samples make a pixel, a line that is hardly longer than one gets depths far before and behind its ends, and
 * edges behind a wall show on it as dust. So the shader works out the depth itself.
 */
function writeDepthAndFade(shader: WebGLProgramParametersWithUniforms): void {
  const varyings = 'varying float vDensity;\nvarying vec2 vDepth;';
  shader.vertexShader = shader.vertexShader
    .replace('void main() {', `attribute float density;\n${varyings}\nvoid main() {`)
    .replace(/\}\s*$/, 'vDensity = density;\nvDepth = gl_Position.zw;\n}');
  shader.fragmentShader = shader.fragmentShader
    .replace('void main() {', `uniform float closest;\n${varyings}\nvoid main() {`)
    .replace(
      /\}\s*$/,
      /* glsl */ `
      gl_FragDepth = vDepth.x / vDepth.y * 0.5 + 0.5;
      gl_FragColor.a /= max(1.0, vDensity * closest / gl_FragCoord.w);
    }`,
    );
}
