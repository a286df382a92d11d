import { inspect } from 'node:util';
import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * Lets `console.log` tell how large shapes and drawings are, as for a cut list, and where points and planes lie. Otherwise
 * it would print the insides of OpenCascade.
 */
export function logSizes({ Drawing, Plane, WrappingObj }: ReplicadLibrary): void {
  for (const { prototype } of [Drawing, WrappingObj]) {
    Object.assign(prototype, {
      [inspect.custom](this: object) {
        const { name } = this.constructor;
        try {
          const measured = 'boundingBox' in this ? this.boundingBox : this;
          const sizes = members.flatMap((member) => {
            const size = (measured as Partial<Record<string, number>>)[member];
            return Number.isFinite(size) ? `${member}: ${Number(size!.toFixed(3))}` : [];
          });
          return sizes.length === 0 ? name : `${name} { ${sizes.join(', ')} }`;
        } catch {
          return name; // it is empty or used up
        }
      },
    });
  }
  Object.assign(Plane.prototype, {
    [inspect.custom](this: typeof Plane.prototype) {
      return `Plane { origin: ${inspect(this.origin)}, normal: ${inspect(this.zDir)} }`;
    },
  });
}

const members = ['width', 'height', 'depth', 'x', 'y', 'z'] as const;
