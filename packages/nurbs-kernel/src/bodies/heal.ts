import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from './body.ts';
import { enclose, sew } from './sew.ts';

export function heal(oc: OpenCascadeInstance, body: Body): Body {
  using stack = new DisposableStack();
  const sewn = stack.adopt(sew(oc, body).body, (made) => made.release());
  return enclose(oc, sewn);
}
